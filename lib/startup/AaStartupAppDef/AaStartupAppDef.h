/* Starts the applications of a node. The application definition file has one line for each application, in
   the order of their start:

       name;program;"arguments";priority;supervision;tag

   - program: the whole path. The debug shell knows the application by its file name. Its output goes to the
     Linux system log, as BTS_SW.
   - priority: has no effect.
   - supervision: 0 none; 1 the application's end is reported; 2 its end reboots the board, as soon as a core
     dump is complete or the seconds in R&D parameter 0x3F000B (60) are over. No application is restarted.
   - tag: the next application starts when this tag is set. If that takes longer than the milliseconds in R&D
     parameter 0x3F0007 (three minutes), no more applications are started and the board reboots.

   The last two fields may be missing. A line that begins with "#" is a comment. */
#ifndef AA_STARTUP_APP_DEF_H
#define AA_STARTUP_APP_DEF_H

#include "AaPro.h"

#ifdef __cplusplus
#include <memory>
#include <queue>
#include <semaphore.h>
#include <string>

namespace AaStartup::AppDef {

/* One application. An EU, the sentinel, runs the program and reports its end. It may outlive this object. */
class AA_CLASS AppDefEntry {
public:
    AppDefEntry(const std::string& name, const std::string& executable, const std::string& arguments,
                u32 priority, u32 supervision, const std::string& synchronisationTag, u32 printFlag);
    virtual ~AppDefEntry();
    AppDefEntry(const AppDefEntry&) = delete;
    AppDefEntry& operator=(const AppDefEntry&) = delete;

    /* Starts the sentinel. Returns an EAaProEuRetVal, or 7 if the application was started before. */
    u32 start();
    bool waitForConfigTag(u32 waitMs, u32 pollMs);

    const std::string& getName() const { return name_; }
    const std::string& getExecutable() const { return executable_; }
    const std::string& getArguments() const { return arguments_; }
    u32 getPriority() const { return priority_; }
    u32 getSupervision() const { return supervision_; }
    const std::string& getSynchronizationTag() const { return synchronisationTag_; }
    TAaProEuId getEuId() const { return euId_; }
    u32 getPrintFlag() const { return printFlag_; }
    void setSupervision(u32 supervision) { supervision_ = supervision; }
    void setSynchronizationTag(const std::string& tag) { synchronisationTag_ = tag; }

    /* Runs in the sentinel. The arguments are copies, because this object may be destroyed after start. */
    virtual u32 run(std::string name, std::string executable, std::string arguments, u32 supervision,
                    u32 printFlag);

private:
    std::string name_, executable_, arguments_;
    u32 priority_, supervision_;
    std::string synchronisationTag_;
    TAaProEuId euId_ = 0;
    sem_t begun_;
    bool started_ = false;
    u32 printFlag_;
};

class AA_CLASS AppDefHandler {
public:
    AppDefHandler(const std::string& fileName, u32 featureId);
    virtual ~AppDefHandler();

    virtual bool parseAppDefFile();
    /* Returns false if a tag was not set in time, or if the node stops. Then the rest is not started. */
    virtual bool startApplications();
    virtual bool parseAppDefLine(const char* line);

private:
    std::string fileName_;
    u32 featureId_;
    std::queue<std::unique_ptr<AppDefEntry>> entries_;
};

/* A program without arguments. If its path contains "/HWRStartupExe", it starts the board's hardware:
   startExecutable then waits for the tag "sys.teska.online", and ends the daemon if the tag is not set in
   time. */
class AA_CLASS Executable : public AppDefEntry {
public:
    Executable(const std::string& name, const std::string& executable);
    bool startExecutable();

protected:
    virtual bool waitForTeskaOnlineTag();
    virtual u32 getFirmwareUpdateWaitTime();

private:
    bool waitForOnlineTag_;
};

} // namespace AaStartup::AppDef
#endif

#endif
