/*
 * Makes zones local and finds their next change, mostly through zic, zdump and links in the file
 * system. For a fixed offset, a small source file is written to /ram and compiled by zic into the
 * zone folder, after which the link can be pointed at it; a named zone needs only the link. For
 * changes, the text that listChanges gets from zdump goes to nextChange, which picks one UTC time
 * from it. The functions keep nothing in memory between calls.
 */
#include "ZoneFiles.h"
#include "AaFormat.h"
#include "AaNativePath.h"
#include "AaPro.h"
#include "AaRunProgram.h"
#include "AaSafeFile.h"
#include "AaSysTimePrint.h"
#include "AaSysTimeShared.h"
#include <algorithm>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <unistd.h>

namespace zone {
namespace {

constexpr char zoneFolder[] = "/usr/share/zoneinfo/";
constexpr char localZone[] = "/etc/localtime";
constexpr char sourceFile[] = "/ram/tmpTimezoneFile";
constexpr char compiler[] = "/usr/sbin/zic";
constexpr int zdumpPatienceMs = 20000;

bool writeSource(i32 offset, const char* function)
{
    // The sign is split off so that hours and minutes are both positive: -90 becomes '-', 1 and
    // 30. Here east is '+', unlike in TZ.
    const char sign = offset > 0 ? '+' : '-';
    const i32 hours = std::abs(offset) / 60, minutes = std::abs(offset) % 60;
    // The rule saves 0 in all years, so the zone has no daylight-saving time. For 330, the zone
    // line has +5:30 and the abbreviation UTC+5.
    const std::string text = aaFormat("Rule  QOXRule  minimum maximum  - Jan 1  00:00  0  S\n"
                                      "Zone  QOXZone  %c%i:%i  QOXRule  UTC%c%i\n",
                                      sign, hours, minutes, sign, hours);
    SAaFileStream* file = AaFileOpen(sourceFile, "w");
    if (!file) {
        print.wrn("%s: Could not open file", function);
        return false;
    }
    // The file is closed even after a failed write, and before zic reads it.
    const bool written = AaFileWrite(text.data(), 1, text.size(), file) == text.size();
    const bool closed = AaFileClose(file) == 0;
    if (!written)
        print.wrn("%s: Error writing to timezone file", function);
    else if (!closed)
        print.wrn("%s: Could not close file", function);
    return written && closed;
}

// Parses "Europe/Helsinki  Sun Mar 29 00:59:59 2026 UT = Sun Mar 29 02:59:59 2026 EET isdst=0 gmtoff=7200"
std::optional<SAaTime> parseChange(const std::string& line)
{
    constexpr auto* function = "AaSysTime_processZdumpOutputLine";
    constexpr std::string_view months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                           "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    print.inf("%s: Processing zdump output line:[%s]", function, line.c_str());
    SAaTime t = {};
    char name[4] = {};
    // Skipped fields don't count, so a full line yields 6: the example gives Mar, 29, 0, 59, 59
    // and 2026. The local time after "UT" is not read.
    const int fields = sscanf(line.c_str(), "%*s %*s %3s %u %u:%u:%u %u", name, &t.day, &t.hour, &t.minute,
                              &t.second, &t.year);
    const auto month = std::ranges::find(months, name);
    if (fields != 6 || month == std::end(months)) {
        print.wrn("%s: Can't process zdump output.", function);
        return {};
    }
    t.month = u32(month - months) + 1;
    print.inf("%s: Extracted date (UTC): %d-%d-%d %d:%d:%d", function, t.year, t.month, t.day, t.hour,
              t.minute, t.second);
    return t;
}

} // namespace

bool isKnown(const std::string& name)
{
    constexpr auto* legal = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789_+-/";
    // "localtime" links back to /etc/localtime.
    std::error_code unread;
    // The name becomes part of a path and an argument of zdump, so it may not look absolute or
    // like an option. Without dots, it can't climb out of the folder. A mere folder such as
    // "Europe" is refused too.
    return !name.empty() && name[0] != '/' && name[0] != '-' && name.find_first_not_of(legal) == name.npos &&
           name != "localtime" && std::filesystem::is_regular_file(zoneFolder + name, unread);
}

bool AaSysTime_createTimezoneFile(i32 offsetMinutes)
{
    if (access(compiler, F_OK) != 0) {
        print.wrn("%s: /usr/sbin/zic does not exist, timezone setting will be valid only locally", __func__);
        return false;
    }
    if (!writeSource(offsetMinutes, __func__))
        return false;
    const std::string source = aaNativePath(sourceFile);
    if (source.empty()) {
        print.wrn("%s: Failed getting absolute path!", __func__);
        return false;
    }
    u32 status = 0;
    // Either the call itself or the status it reports can show the failure.
    if (AaProCmdExec(compiler, aaFormat("-d %s %s", zoneFolder, source.c_str()).c_str(), 0, &status) ||
        status) {
        print.wrn(
            "%s: EAaProEuRetVal_NoError: Invalid parameter given to AaProCmdExec or zic command not found",
            __func__);
        return false;
    }
    return true;
}

// Renames a new link, so that /etc/localtime always exists.
bool AaSysTime_linkTimezoneFile(const char* name)
{
    // The process ID keeps processes apart, but threads of one process share this name, so callers
    // must take turns; those in SetZone.cpp hold their mutex. The same folder lets rename replace
    // the old link in one step.
    const std::string link = aaFormat("%s.%d", localZone, getpid());
    // A link left by an earlier process with this ID would make symlink fail.
    if (unlink(link.c_str()) != 0 && errno != ENOENT)
        print.inf("%s: unlink command failed (%s)", __func__, strerror(errno));
    if (symlink((std::string(zoneFolder) + name).c_str(), link.c_str()) == 0 &&
        rename(link.c_str(), localZone) == 0)
        return true;
    print.wrn("%s: symlink command failed (%s)", __func__, strerror(errno));
    unlink(link.c_str());
    return false;
}

// The last line of the file is the rule for the future, such as EET-2EEST,M3.5.0/3,M10.5.0/4 or <+0530>-5:30.
// It counts westwards.
std::optional<i32> standardOffset()
{
    std::string file;
    // Only files from version 2 on end with a rule between two newlines.
    if (aaSafeFileRead(localZone, file) != 0 || !file.starts_with("TZif") || file.back() != '\n')
        return {};
    file.pop_back();
    const char* rule = file.c_str() + file.rfind('\n') + 1;
    // An abbreviation in <> may itself contain signs and digits, so it is skipped as a whole.
    rule += *rule == '<' ? strcspn(rule, ">") + 1 : strcspn(rule, "+-0123456789");
    const bool isEast = *rule == '-';
    rule += isEast || *rule == '+';
    i32 hours = 0, minutes = 0;
    // Minutes stay 0 if there is no colon: "2EEST" after a '-' gives 120, and "5:30" gives 330.
    // The sign was skipped before, so it applies to both parts.
    if (sscanf(rule, "%d:%d", &hours, &minutes) < 1)
        return {};
    return (hours * 60 + minutes) * (isEast ? 1 : -1);
}

std::optional<std::string> listChanges(const char* name, const char* function)
{
    SAaTime now;
    if (AaSysTimeGetOsTime(&now) != EAaSysTimeRetVal_NoError) {
        print.wrn("%s: Failed to get current time", function);
        return {};
    }
    const char* zdump = access("/usr/sbin/zdump", X_OK) == 0 ? "/usr/sbin/zdump" : "/usr/bin/zdump";
    std::string lines;
    // The upper year is a cutoff near its start, so 2026,2028 covers 2026 and 2027. After the
    // autumn change, next spring's is thus still listed. Empty output is a success: the zone has
    // no changes.
    if (aaProgramRun({zdump, "-V", "-c", aaFormat("%u,%u", now.year, now.year + 2), name}, &lines,
                     zdumpPatienceMs) != 0) {
        print.wrn("%s: Failed to execute zdump", function);
        return {};
    }
    return lines;
}

std::optional<SAaTime> nextChange(const std::string& changes)
{
    constexpr auto* function = "AaSysTime_updateDstChangeTime";
    const i64 now = i64(AaSysTimeGetOsTimeInMicroseconds() / 1000000);
    std::istringstream lines(changes);
    bool isBefore = true; // each change has two lines: the last second before it, and the first after it
    for (std::string line; std::getline(lines, line); isBefore = !isBefore) {
        const std::optional<SAaTime> t = parseChange(line);
        if (!t) {
            print.wrn("%s: Failed to process zdump output", function);
            return {};
        }
        // At 01:00:00, just after a change, the line for 00:59:59 is past, and the one for
        // 01:00:00 is skipped only because of isBefore. Otherwise the change that just happened
        // would be returned as the next.
        if (isBefore && aaUnixSeconds(*t) >= now)
            return t;
        print.inf("%s: Skipping date (UTC): %d-%d-%d %d:%d:%d", function, t->year, t->month, t->day, t->hour,
                  t->minute, t->second);
    }
    print.wrn("%s: Failed to update DstChangeTime", function);
    return {};
}

} // namespace zone
