// Makes lines of prints. A normal line is
//     07 UNIT1-0-eeprog <2024-05-01T10:20:30.123456Z> 1A2B INF/QOX/AaSysLog, text\r\n
// and ends in a NUL, which its length counts. Lines longer than the maximum end in ".^." before the line end.
#pragma once
#include "Storage/Layout.h"

// A stored print taken apart, with every length checked against the record it came from.
struct SyslogObjectView {
    SSyslogStorageObject head; // a copy: records lie unaligned
    const char* text = nullptr;
    u32 textLength = 0; // up to the first NUL
    const char* threadName = nullptr;
    u32 threadNameLength = 0;

    // False when the payload cannot be a stored print.
    bool parse(const void* payload, u32 size);
};

// The formatter record; one lies in every runtime file.
struct CSyslogPrint {
    static constexpr u32 currentMagic = 0x0DDC0DE1;

    u32 magic;
    char unitId[16];
    u32 maxLength; // of a line with its end
    u8 printNumber;
    u8 padding[3];

    void construct(const char* unit = "", u32 length = defaultPrintLength);
    void setUnitId(const char* unit);
    bool isSoftwareCompatible() const { return magic == currentMagic; }
    // maxLength, or the default where the record holds nonsense.
    u32 lineLimit() const;

    // Each writes at most lineLimit() bytes and returns the bytes written with line end and NUL.
    u32 formatObject(char* line, const SyslogObjectView& print) const;
    u32 formatUnbuffered(char* line, u32 domainId, const char* eeName, const SAaSysLogTime& time, u32 euId,
                         const char* euName, u32 severity, const char* text, u32 textLength) const;
    u32 formatLimited(char* line, u8 number, u32 domainId, const SAaSysLogTime& time, u32 euId, u32 severity,
                      const char* text, u32 textLength) const;

    // Length of an object's normal line without formatting it; never less than the line, at most lineLimit().
    u32 lineLength(const SyslogObjectView& print) const;
};
static_assert(sizeof(CSyslogPrint) == 28 && offsetof(CSyslogPrint, printNumber) == 24);

const char* aaSyslogSeverityName(u32 severity);       // "DBG" to "VIP", "?V?"
const char* aaSyslogSystemSeverityName(u32 severity); // "SYSTEM_INF", "SYSTEM_ERR", "SYSTEM_INV"
char aaSyslogDomainCharacter(u32 domainId);           // '0' to '9', then 'A' onwards

// The time that a line shows; all 0 when there is none. Fields that cannot be read stay 0.
SAaSysLogTime aaSyslogTimeOfLine(const char* line);

// "<time>  INF/text\n" and a NUL, as printed before the log can be reached.
u32 aaSyslogFormatEarly(char* line, u32 size, const SAaSysLogTime& time, u32 severity, const char* text,
                        u32 textLength);
// What stands before the feature prefix of a SYSTEM print; euName may be NULL.
u32 aaSyslogFormatSystemPrefix(char* line, u32 size, const char* unitId, const char* eeName,
                               const SAaSysLogTime& time, u32 euId, const char* euName, u32 systemSeverity);
