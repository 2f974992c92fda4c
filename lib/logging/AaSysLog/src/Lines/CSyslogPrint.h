// Formats prints as lines. A normal line is
//     07 UNIT1-0-eeprog <2024-05-01T10:20:30.123456Z> 1A2B INF/QOX/AaSysLog, text\r\n
// It ends in a NUL, which its length counts. Lines longer than the maximum end in ".^." before the line end.
#pragma once
#include "Storage/Layout.h"

// The parts of a stored print. Every length is checked against the size of the record.
struct SyslogObjectView {
    SSyslogStorageObject_5 head; // a copy, because records are not aligned
    const char* text = nullptr;
    u32 textLength = 0; // up to the first NUL
    const char* threadName = nullptr;
    u32 threadNameLength = 0;

    // False if the payload is not a stored print.
    bool parse(const void* payload, u32 size);
};

// The line formatter; every runtime file contains one.
struct CSyslogPrint {
    static constexpr u32 currentMagic = 0x0DDC0DE1;

    u32 magic;
    char unitId[16];
    u32 maxLength; // of a line, including its end
    u8 printNumber;
    u8 padding[3];

    void construct(const char* unit = "", u32 length = defaultPrintLength);
    void setUnitId(const char* unit);
    bool isSoftwareCompatible() const { return magic == currentMagic; }
    // maxLength, or the default if maxLength is damaged.
    u32 getMaxLength() const;

    // Each writes at most getMaxLength() bytes, and returns the line's length with line end and NUL.
    u32 formatThePrint(char* line, const SyslogObjectView& print) const;
    u32 formatThePrintLimited(char* line, u8 number, u32 domainId, const SAaSysLogTime& time, u32 euId,
                              u32 severity, const char* text, u32 textLength) const;

    // Estimates the length of a print's normal line without formatting it: never too low, at most
    // getMaxLength().
    u32 getPrintLength(const SyslogObjectView& print) const;
};
static_assert(sizeof(CSyslogPrint) == 28 && offsetof(CSyslogPrint, printNumber) == 24);

const char* getSeverityString(u32 severity);       // "DBG" to "VIP", "?V?"
const char* getSystemSeverityString(u32 severity); // "SYSTEM_INF", "SYSTEM_ERR", "SYSTEM_INV"
char getDomainChar(u32 domainId);                  // '0' to '9', then 'A' onwards

// Returns the time in a line. Fields that cannot be read are 0.
SAaSysLogTime aaSyslogTimeOfLine(const char* line);

// Formats "<time>  INF/text\n" and a NUL, for prints from before the log is available.
u32 CSyslogPrint_FormatThePrintEarly(char* line, u32 size, const SAaSysLogTime& time, u32 severity,
                                     const char* text, u32 textLength);
// Writes the beginning of a SYSTEM print, up to the feature prefix; euName may be NULL.
u32 formatPrintSystemPart(char* line, u32 size, const char* unitId, const char* eeName,
                          const SAaSysLogTime& time, u32 euId, const char* euName, u32 systemSeverity);
