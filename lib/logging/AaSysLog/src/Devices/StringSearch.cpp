/*
 * Checks the lines of each block of prints for one client's text and sends the client a message at
 * the first new line that holds it. write drives all of this: it first lets isQuiet decide whether
 * a pause is still running, then tests the lines with isNew. A hit sets foundAt_, which starts the
 * pause, and the first write after the filtering time ends it.
 */
#include "StringSearch.h"
#include "AaClock.h"
#include "AaMessage.h"
#include "AaSysComPacing.h"
#include "AaSysLogMsg.h"
#include "Lines/CSyslogPrint.h"
#include "Lines/SyslogLines.h"
#include "SelfPrint.h"
#include <chrono>

namespace aaSysLog::devices {

std::string convertStringToNotFindableForm(std::string_view text)
{
    // For example, ERR becomes "E R R" with the quotes. An empty text gives just the two quotes.
    std::string spaced;
    for (const char c : text)
        (spaced += spaced.empty() ? "" : " ") += c;
    return '"' + spaced + '"';
}

StringSearch::StringSearch(std::string substring, u32 filteringSeconds, u32 ownAddress, u32 clientAddress,
                           u32 requestId)
    : Device(everyDomain), substring_(std::move(substring)), filteringSeconds_(filteringSeconds),
      ownAddress_(ownAddress), clientAddress_(clientAddress), requestId_(requestId),
      createdUs_(aaNow(CLOCK_REALTIME) / 1000)
{
    setName("StringSearch",
            "name=StringSearch variant=%u type=%u domain=%u pattern=%s filteringTime=%u mySicAddr=0x%X "
            "clientSicAddr=0x%X clientId=%u",
            getVariant(), getType(), getLogDomain(), convertStringToNotFindableForm(substring_).c_str(),
            filteringSeconds, ownAddress, clientAddress, requestId);
}

bool StringSearch::isQuiet()
{
    // The division drops fractions and the comparison is strict, so a filtering time of 10 ends
    // once 11 full seconds have passed.
    if (foundAt_ && (aaNow() - *foundAt_) / aaSecond > filteringSeconds_) {
        foundAt_.reset();
        selfPrint(Inf, "%s Filtering time=%u reached. Enabling string search.", "write", filteringSeconds_);
    }
    return foundAt_.has_value();
}

// True if the line was printed after the registration, or by a node whose clock is not set.
bool StringSearch::isNew(const std::string& line) const
{
    using namespace std::chrono;
    constexpr sys_days clockIsSet = 2015y / April / 1;
    const SAaSysLogTime t = aaSyslogTimeOfLine(line.c_str());
    // sys_days counts from 1970 in UTC, as CLOCK_REALTIME does, so the sum can be compared with
    // createdUs_ directly.
    const auto printed = sys_days(year(t.year) / t.month / t.day) + hours(t.hour) + minutes(t.minute) +
                         seconds(t.second) + microseconds(t.microsecond);
    return printed < clockIsSet || printed.time_since_epoch() > microseconds(createdUs_);
}

EWriteResult StringSearch::write(const char* data, u32 length)
{
    if (aaNow(CLOCK_REALTIME) / 1000 < createdUs_)
        createdUs_ = 0; // the clock was set back: new lines would look old
    // Blocks skipped here are not searched later. The result is still Ok, so the caller sees no
    // error.
    if (isQuiet() || !aaSysComKeepsUp(clientAddress_))
        return EWriteResult_Ok;
    SyslogLines lines(data, length);
    for (std::string_view line; lines.next(line);) {
        // The cheap text search comes first, so only matching lines are copied into the
        // NUL-terminated string that isNew needs.
        if (line.find(substring_) == line.npos || !isNew(std::string(line)))
            continue;
        selfPrint(
            Inf,
            "%s Found string pattern=%s. Sending AASYSLOG_SUBSTRING_SEARCH_FOUND_IND_MSG to=0x%X clientId=%u",
            __func__, convertStringToNotFindableForm(substring_).c_str(), clientAddress_, requestId_);
        selfPrint(Inf, "%s user string=%.*s", __func__, int(line.size()), line.data());
        AaMessage::with(AASYSLOG_SUBSTRING_SEARCH_FOUND_IND_MSG, requestId_, clientAddress_)
            .send(ownAddress_);
        foundAt_ = aaNow();
        // One message per block is enough, as the pause has begun.
        break;
    }
    return EWriteResult_Ok;
}

} // namespace aaSysLog::devices
