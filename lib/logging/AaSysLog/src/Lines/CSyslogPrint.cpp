/*
 * Turns prints into text lines and reads stored records and line times back.
 * SyslogObjectView::parse splits a record into its parts, and formatThePrint chains them through a
 * LineWriter, which stops at a limit three bytes below the maximum so that the line end fits. The
 * limited and system variants use the same writer with other parts, while early prints go through
 * snprintf.
 */
#include "CSyslogPrint.h"
#include "AaSysLog.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

// Writes characters up to a limit and remembers whether any were cut off. Numbers are formatted by hand,
// because millions of lines are made.
class LineWriter {
public:
    LineWriter(char* line, u32 limit) : line_(line), limit_(limit) {}

    LineWriter& add(char c)
    {
        if (length_ < limit_)
            line_[length_++] = c;
        else
            cut_ = true;
        return *this;
    }
    LineWriter& add(const char* text, u32 length)
    {
        // length_ never exceeds limit_, so the subtraction cannot wrap. With limit 10 and length
        // 8, a text of 5 adds 2 characters and sets cut_.
        u32 taken = std::min(length, limit_ - length_);
        memcpy(line_ + length_, text, taken);
        length_ += taken;
        cut_ |= taken < length;
        return *this;
    }
    // The stored names may fill their field without a NUL, so the search stops at the field's
    // size.
    LineWriter& field(const char* text, u32 size) { return add(text, u32(strnlen(text, size))); }
    LineWriter& decimal(u32 value, u32 digits)
    {
        char number[10];
        u32 at = sizeof number;
        // Digits are made from the lowest upwards, at the end of the array. The loop runs at least
        // once, so 0 gives a digit, and goes on with zeros until the minimum is reached: 7 with
        // two digits becomes "07".
        do {
            number[--at] = char('0' + value % 10);
            value /= 10;
        } while (value != 0 || sizeof number - at < digits);
        return add(number + at, u32(sizeof number - at));
    }
    LineWriter& hexadecimal(u32 value, const char* characters, u32 digits)
    {
        char number[8];
        u32 at = sizeof number;
        do {
            number[--at] = characters[value & 15];
            value >>= 4;
        } while (value != 0 || sizeof number - at < digits);
        return add(number + at, u32(sizeof number - at));
    }
    LineWriter& time(const SAaSysLogTime& t)
    {
        add('<').decimal(t.year, 4).add('-').decimal(t.month, 2).add('-').decimal(t.day, 2);
        add('T').decimal(t.hour, 2).add(':').decimal(t.minute, 2).add(':').decimal(t.second, 2);
        return add('.').decimal(t.microsecond, 6).add("Z> ", 3);
    }
    // Writes everything before the severity. eeName and threadName may be NULL.
    LineWriter& head(u8 number, const char* unitId, u32 domainId, const char* eeName,
                     const SAaSysLogTime& when, u32 threadId, const char* threadName, u32 threadNameLength)
    {
        hexadecimal(number, "0123456789abcdef", 2).add(' ').field(unitId, sizeof CSyslogPrint::unitId);
        add('-').add(getDomainChar(domainId)).add('-');
        if (eeName)
            field(eeName, sizeof SSyslogStorageObject_5::eeName).add(' ');
        time(when).hexadecimal(threadId, "0123456789ABCDEF", 1);
        if (threadName)
            add('-').add(threadName, threadNameLength);
        return add(' ');
    }
    LineWriter& severity(u32 value) { return add(getSeverityString(value), 3).add('/'); }

    // Ends the line in the three bytes after the limit. If marked is set, a cut line ends in ".^.".
    u32 end(bool marked)
    {
        // A cut line has reached the limit, so the mark replaces its last three characters.
        if (cut_ && marked)
            memcpy(line_ + limit_ - 3, ".^.", 3);
        memcpy(line_ + length_, "\r\n", 3);
        return length_ + 3;
    }

private:
    char* line_;
    u32 limit_;
    u32 length_ = 0;
    bool cut_ = false;
};

u32 hexadecimalDigits(u32 value)
{
    // Rounds the number of used bits up to whole hexadecimal digits: 0x1A2B has 19 leading zeros,
    // and (35 - 19) / 4 is 4. Zero is handled apart because __builtin_clz is undefined for it.
    return value ? u32(35 - __builtin_clz(value)) / 4 : 1;
}

} // namespace

const char* getSeverityString(u32 severity)
{
    static const char names[][4] = {"?V?", "DBG", "INF", "WRN", "ERR", "VIP"};
    return names[severity <= 5 ? severity : 0];
}

const char* getSystemSeverityString(u32 severity)
{
    return severity == 0 ? "SYSTEM_INF" : severity == 1 ? "SYSTEM_ERR" : "SYSTEM_INV";
}

char getDomainChar(u32 domainId)
{
    return char(domainId < 10 ? '0' + domainId : 'A' + domainId - 10);
}

bool SyslogObjectView::parse(const void* payload, u32 size)
{
    // The smallest record is a head and the NUL of an empty text.
    if (!payload || size < sizeof head + 1)
        return false;
    memcpy(&head, payload, sizeof head);
    u32 behindText = u32(sizeof head) + head.length + 1;
    if (behindText > size)
        return false;
    text = static_cast<const char*>(payload) + sizeof head;
    textLength = u32(strnlen(text, head.length));
    // Bytes behind the text's NUL are the thread name, of which at most 20 are used; a record that
    // ends there has none.
    threadName = behindText < size ? static_cast<const char*>(payload) + behindText : nullptr;
    threadNameLength = threadName ? u32(strnlen(threadName, std::min(size - behindText, 20u))) : 0;
    return true;
}

void CSyslogPrint::construct(const char* unit, u32 length)
{
    *this = {};
    magic = currentMagic;
    maxLength = length;
    setUnitId(unit);
}

void CSyslogPrint::setUnitId(const char* unit)
{
    // The zeroed copy holds at most 15 characters, so unitId ends in a NUL and keeps nothing of a
    // longer earlier name.
    char id[sizeof unitId] = "";
    memcpy(id, unit, strnlen(unit, sizeof id - 1));
    memcpy(unitId, id, sizeof id);
}

u32 CSyslogPrint::getMaxLength() const
{
    return aaSyslogUsableLength(maxLength);
}

[[gnu::flatten]] u32 CSyslogPrint::formatThePrint(char* line, const SyslogObjectView& print) const
{
    const SSyslogStorageObject_5& head = print.head;
    // The print number is cut to its low byte, so 0x107 is shown as "07".
    return LineWriter(line, getMaxLength() - 3)
        .head(u8(head.printNumber), unitId, head.domainId, head.eeName, head.time, head.threadId,
              print.threadName, print.threadNameLength)
        .severity(head.severity)
        .add(print.text, print.textLength)
        .end(true);
}

u32 CSyslogPrint::formatThePrintLimited(char* line, u8 number, u32 domainId, const SAaSysLogTime& time,
                                        u32 euId, u32 severity, const char* text, u32 textLength) const
{
    return LineWriter(line, getMaxLength() - 3)
        .head(number, unitId, domainId, nullptr, time, euId, nullptr, 0)
        .severity(severity)
        .field(text, textLength)
        .end(false);
}

u32 CSyslogPrint::getPrintLength(const SyslogObjectView& print) const
{
    const SSyslogStorageObject_5& head = print.head;
    // 44 is the fixed part: 5 for number, space and dashes, 1 after the name, 30 for the time, 1
    // before the severity, 4 for the severity with its slash and 3 for the end. The example line
    // in the header gives 44 + 5 + 6 + 4 + 1 + 18 = 78.
    u32 length = 44 + u32(strnlen(unitId, sizeof unitId)) + u32(strnlen(head.eeName, sizeof head.eeName)) +
                 hexadecimalDigits(head.threadId) + hexadecimalDigits(head.domainId) + print.textLength;
    if (print.threadName)
        length += 1 + print.threadNameLength;
    return std::min(length, getMaxLength());
}

SAaSysLogTime aaSyslogTimeOfLine(const char* line)
{
    SAaSysLogTime t{};
    // sscanf stops at the first mismatch, so the fields behind it keep their zeros.
    if (const char* time = line ? strchr(line, '<') : nullptr)
        sscanf(time, "<%4hu-%2hhu-%2hhuT%2hhu:%2hhu:%2hu.%6uZ> ", &t.year, &t.month, &t.day, &t.hour,
               &t.minute, &t.second, &t.microsecond);
    return t;
}

u32 CSyslogPrint_FormatThePrintEarly(char* line, u32 size, const SAaSysLogTime& t, u32 severity,
                                     const char* text, u32 textLength)
{
    int n =
        snprintf(line, size, "<%04u-%02u-%02uT%02u:%02u:%02u.%06uZ>  %s/%.*s", t.year, t.month, t.day, t.hour,
                 t.minute, t.second, t.microsecond, getSeverityString(severity), int(textLength), text);
    // snprintf returns the length the whole text would have had. With size 10 and n 50, end is 8:
    // the newline goes to 8, the NUL to 9, and 9 is returned, which leaves the NUL uncounted. The
    // size must be at least 2.
    u32 end = n < 0 ? 0 : std::min(u32(n), size - 2);
    line[end] = '\n';
    line[end + 1] = '\0';
    return end + 1;
}

u32 formatPrintSystemPart(char* line, u32 size, const char* unitId, const char* eeName,
                          const SAaSysLogTime& time, u32 euId, const char* euName, u32 systemSeverity)
{
    // The three bytes of the line end are written but not counted, so a caller that goes on at the
    // returned length overwrites them.
    return LineWriter(line, size - 3)
               .head(0, unitId, AASYSLOG_DOMAIN_SYSTEM, eeName, time, euId, euName,
                     euName ? u32(strnlen(euName, 20)) : 0)
               .add(getSystemSeverityString(systemSeverity), 10)
               .add('/')
               .end(false) -
           3;
}
