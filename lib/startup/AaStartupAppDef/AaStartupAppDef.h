/* Starting the applications of a node. The application definition file has one application a line, started in
   this order:

       name;program;"arguments";priority;supervision;tag

   program: its whole path; the debug shell knows the application by its file name. What it prints goes to the
   Linux system log, as BTS_SW. priority: without effect. supervision: 0 none, 1 its end is reported, 2 its
   end reboots the board, once a core dump is complete or the seconds of R&D parameter 0x3F000B (60) are over;
   no application is started again alone. tag: the next application waits until it is set; when that takes
   more than the milliseconds of R&D parameter 0x3F0007 (three minutes), it and all later ones are not
   started. The last two fields may be left out; a line that begins with "#" is a comment. */
#ifndef AA_STARTUP_APP_DEF_H
#define AA_STARTUP_APP_DEF_H

#include "AaPro.h"

#ifdef __cplusplus
#include <memory>
#include <queue>
#include <semaphore.h>
#include <string>

namespace AaStartup::AppDef {

/* One application. A sentinel EU runs its program and reports its end; it outlives this object. */
class AA_CLASS AppDefEntry {
public:
    AppDefEntry(const std::string& name, const std::string& executable, const std::string& arguments,
                u32 priority, u32 supervision, const std::string& synchronisationTag, u32 printFlag);
    virtual ~AppDefEntry();
    AppDefEntry(const AppDefEntry&) = delete;
    AppDefEntry& operator=(const AppDefEntry&) = delete;

    /* The result of the sentinel's creation, 7 when it was started before. */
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

    /* In the sentinel. This object may be gone once run has told that it began. */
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
    /* False when a tag did not come in time: the rest is not started. */
    virtual bool startApplications();
    virtual bool parseAppDefLine(const char* line);

private:
    std::string fileName_;
    u32 featureId_;
    std::queue<std::unique_ptr<AppDefEntry>> entries_;
};

/* The program that brings up the board's hardware: the daemon waits for its tag "sys.teska.online" and ends
   without it. */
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
