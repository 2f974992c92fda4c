/*
 * Builds the log environment of one node inside a folder and hands the stored log lines to tests.
 * The constructor publishes the folder through the environment, sets the tags, starts the file
 * library and then the log service, and returns after the service's threads have had time to print
 * their last start-up lines. A child process repeats only the tag, file and application part
 * through joinSyslogNode(), which finds the folder in that environment variable, so a node must
 * have been constructed before.
 */
#include "SyslogNode.h"
#include "AaFile.h"
#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <set>

static u32 radValues[4];

static void prepare(const std::string& folder)
{
    // The index in this list is the low half of a parameter's key: "Feature" at index 1 of domain
    // 0x23 is TEST_FEATURE, 0x230001.
    static const char* names[] = {"Nothing", "Feature", "Other", nullptr};
    AaConfigTagSetString("sys.fs.rpram.path", (folder + "/").c_str());
    AaConfigTagSetString("sys.fs.temp.path", (folder + "/ram/").c_str());
    AaConfigTagSetString("sys.fs.persistent.path", (folder + "/rom/").c_str());
    AaConfigTagSetString("sys.fs.stb.path", (folder + "/stb/").c_str());
    AaConfigTagSetString("sys.ce.name", "UNIT1");
    AaConfigRadSetMaxDomainCount(105);
    AaConfigRadSetDomain(0x23, "EXTLOG", radValues, 4, names);
}

SyslogNode::SyslogNode(const std::string& parentsFolder) : folder(parentsFolder)
{
    if (folder.empty())
        folder = name_.emplace().folder();
    setenv("SYSLOG_TEST_FOLDER", folder.c_str(), 1);
    setenv("QOX_EARLY_LOGFILE", (folder + "/early.log").c_str(), 1);
    setenv("QOX_SHUTDOWN_LOGFILE", (folder + "/shutdown.log").c_str(), 1);
    for (const char* volume : {"/ram", "/rom", "/stb"})
        std::filesystem::create_directories(folder + volume);
    prepare(folder);
    AaFileCeStartup();
    AaFileEeStartup();
    AaConfigTagSetU32("qox.service.aasyslog.buffersize", 0x2000000);
    std::filesystem::create_directories(folder + "/aasyslog"); // the service does this only once in a process
    AaSysLogInitCe();
    // Until the service's threads print nothing more, because SysCom never starts here. Each of these lines
    // is the last one of a thread.
    std::set<std::string> last{"waiting for AaSysCom", "Remaining pm steps: 1", "Remaining pm steps: 0"};
    EXPECT_TRUE(waitFor([&] {
        // drain() removes what it reads, so a text found in one poll is gone in the next. The set
        // carries the progress from poll to poll.
        for (const std::string& line : drain())
            std::erase_if(last, [&](const std::string& text) { return line.find(text) != line.npos; });
        return last.empty();
    }));
}

SyslogNode::~SyslogNode()
{
    AaSysLogUninitEe();
}

CSyslogStorage& SyslogNode::storage(u32 domain)
{
    return AaSysLogGetLogDomainBuffer(domain)->storage;
}

std::vector<std::string> SyslogNode::drain(u32 domain)
{
    SAaSysLogBuffer* buffer = AaSysLogGetLogDomainBuffer(domain);
    std::vector<std::string> lines;
    char line[printLengthMax];
    SyslogTaker taker(&buffer->storage);
    for (SyslogObjectView print; taker.peek(print); taker.remove()) {
        u32 length = buffer->print.formatThePrint(line, print);
        lines.emplace_back(line, length - 3);
    }
    return lines;
}

void joinSyslogNode()
{
    prepare(getenv("SYSLOG_TEST_FOLDER"));
    AaFileEeStartup();
    AaSysLogInitEe();
}

void setRad(u32 value)
{
    AaConfigRadSetValue(TEST_FEATURE, value);
}

std::string textOf(const std::string& line)
{
    // The slash is searched only behind "> ", so one further left doesn't count: "...>
    // INF/EXTLOG/Feature, 1 2" gives "EXTLOG/Feature, 1 2". A line without both marks comes back
    // whole.
    size_t end = line.find("> ");
    size_t severity = line.find('/', end);
    return end == std::string::npos || severity == std::string::npos ? line : line.substr(severity + 1);
}
