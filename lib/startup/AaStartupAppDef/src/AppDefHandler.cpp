/*
 * Reads an application definition file into a queue and starts the entries in file order.
 * AaStartupFromFile parses the whole file first, so one bad line means that nothing is started.
 * For each entry, the handler starts the program and, if a tag is given, waits for it before it
 * goes on. A failed start is only reported, but a tag that stays unset leads to
 * resetMcuOrSetNodeStatus and drops the rest of the queue.
 */
#include "AaConfigRad.h"
#include "AaFeaturePrint.h"
#include "AaFile.h"
#include "AaNativePath.h"
#include "AaStartup.h"
#include "AaStartupAppDef.h"
#include "Utilities.h"
#include <cerrno>
#include <cstdlib>
#include <filesystem>

namespace AaStartup::AppDef {

namespace {
constexpr char source[] = "AaStartup/src/appdef/AppDefHandler";
constexpr size_t lineSize = 1628;
constexpr u32 radWaitTime = aaRadKey("AppDefWaitTime");
constexpr u32 pollMs = 50;

// Removes one outer pair of quotes, so "-v 3" loses its quotes and "" becomes empty. The size
// check keeps a lone quote, which is both first and last character, as it is.
std::string withoutQuotes(const std::string& text)
{
    const bool quoted = text.size() >= 2 && text.front() == '"' && text.back() == '"';
    return quoted ? text.substr(1, text.size() - 2) : text;
}

// The function name is written out because __func__ would give the name of this helper.
void reportNotStarted(const AaFeaturePrint& print, const AppDefEntry& entry, u32 result)
{
    const char* const name = entry.getName().c_str();
    const char* const executable = entry.getExecutable().c_str();
    if (entry.getSupervision() == 1)
        reportStartup(source, __LINE__, "Supervised application %s (%s) not started! EAaProEuRetVal = %d",
                      name, executable, result);
    else if (entry.getSupervision() == 2)
        reportStartup(source, __LINE__, "Critical application %s (%s) not started! EAaProEuRetVal = %d", name,
                      executable, result);
    else
        print.wrn("%s: Unsupervised application %s (%s) not started! EAaProEuRetVal = %d",
                  "startApplications", name, executable, result);
}
} // namespace

AppDefHandler::AppDefHandler(const std::string& fileName, u32 featureId)
    : fileName_(fileName), featureId_(featureId)
{
}
AppDefHandler::~AppDefHandler() = default;

bool AppDefHandler::parseAppDefFile()
{
    const AaFeaturePrint print{featureId_};
    print.dbg("%s: Using application executable defintion file '%s'", __func__, fileName_.c_str());
    // This reason is logged if the path is a FIFO, because then no open sets another one.
    int error = EINVAL;
    SAaFileStream* file = nullptr;
    std::error_code unknown;
    // With the error_code argument a missing file does not throw; it counts as no FIFO, and the
    // open below gives the real reason.
    if (!std::filesystem::is_fifo(aaNativePath(fileName_), unknown)) // opening a FIFO would block the start
        file = AaFileOpenErrno(fileName_.c_str(), "r", &error);
    if (!file) {
        print.err("%s: Failed to open application definition file '%s', reason %d", __func__,
                  fileName_.c_str(), error);
        return false;
    }
    bool good = true;
    char line[lineSize];
    // The line is handled before "more" is tested, so a last line without a line end still counts.
    // The first bad line ends the loop; entries queued before it stay in the queue, but
    // AaStartupFromFile does not start them.
    for (bool more = true; good && more;) {
        more = AaFileReadLine(line, sizeof line, file); // false for a last line without a line end
        if (line[0] == '#') {
            print.dbg("%s: Comment line found: '%s'", __func__, line);
        } else if (line[0] && line[0] != '\n' && line[0] != '\r') {
            print.inf("%s: Config line found: '%s'", __func__, line);
            good = parseAppDefLine(line);
            if (!good)
                print.wrn("%s: Line parsing failed: '%s'", __func__, line);
        }
    }
    AaFileClose(file);
    return good;
}

bool AppDefHandler::parseAppDefLine(const char* line)
{
    if (!line)
        return false;
    std::string text(line);
    // If the line holds only blanks, the search returns npos, and npos + 1 wraps to 0, so the
    // whole text is erased.
    text.erase(text.find_last_not_of(" \n\r\t") + 1);
    if (text.empty())
        return false;
    std::vector<std::string> fields;
    tokenize(fields, text, ";");
    if (fields.size() < 4 || fields.size() > 6) {
        reportStartup(
            source, __LINE__,
            "Parse AppDef line failed. Invalid number of paramters. Actual: %d, expected 4 up to 6.",
            int(fields.size()));
        return false;
    }
    // Missing fields become empty strings. A line with four fields thus gets supervision 0,
    // because atoi of an empty string is 0, and no tag to wait for.
    fields.resize(6);
    entries_.push(std::make_unique<AppDefEntry>(fields[0], fields[1], withoutQuotes(fields[2]),
                                                u32(atoi(fields[3].c_str())), u32(atoi(fields[4].c_str())),
                                                fields[5], featureId_));
    return true;
}

// The queue is empty after every return, so a second call without new parsing starts nothing.
bool AppDefHandler::startApplications()
{
    const AaFeaturePrint print{featureId_};
    if (entries_.empty())
        print.wrn("%s: AppDef file is empty", __func__);
    for (; !entries_.empty(); entries_.pop()) {
        if (AaProCeShutdownInProgressGet()) { // the stop would not end an application that starts now
            entries_ = {};
            return false;
        }
        AppDefEntry& entry = *entries_.front();
        // An entry without a program is skipped; continue still runs the loop's pop.
        if (entry.getExecutable().empty())
            continue;
        // A failed start does not end the loop. If the entry has a tag, it is still awaited and
        // decides whether the rest may start.
        if (const u32 result = entry.start())
            reportNotStarted(print, entry, result);
        if (!entry.getSynchronizationTag().empty() &&
            !entry.waitForConfigTag(AaConfigRadGetValue(radWaitTime), pollMs)) {
            resetMcuOrSetNodeStatus(featureId_);
            entries_ = {};
            return false;
        }
    }
    return true;
}

} // namespace AaStartup::AppDef

// Returns 1 if the file was parsed and its entries were worked through, even if it had none, and
// otherwise 0. The handler is destroyed on return while sentinels may still run, which works
// because they hold copies.
u32 AaStartupFromFile(const char* fileName)
{
    constexpr AaFeaturePrint print{aaRadKey("AaStartup")};
    if (!fileName) {
        print.err("%s: file name is NULL", __func__);
        return 0;
    }
    print.inf("%s: filename = %s", __func__, fileName);
    AaStartup::AppDef::AppDefHandler handler(fileName, print.featureId);
    const bool started = handler.parseAppDefFile() && handler.startApplications();
    print.inf("%s: filename = %s, result = %d", __func__, fileName, started);
    return started;
}
