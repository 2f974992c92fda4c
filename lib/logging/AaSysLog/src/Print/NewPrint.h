#pragma once
#include "AaProcFile.h"
#include "Printer.h"
#include "Node/ProcessState.h"
#include "UtcClock.h"
#include <algorithm>
#include <cstring>

// A print before it is stored, with everything that can be prepared without the lock. Time, domain and number
// are added with the lock held, so that they increase from print to print.
struct NewPrint {
    SSyslogStorageObject_5 head;
    const char* text;
    u32 lineEnds[2]; // offsets of the last CR and LF, which end the text; length if there is none
    bool withThreadName = false;
    char threadName[20];

    NewPrint(u32 severity, u32 length, const char* printText, u32 euId, u32 featureId) : text(printText)
    {
        head.severity = u16(severity);
        head.length = u16(std::min(length, 0xFFFFu));
        lineEnds[0] = lastOf('\r');
        lineEnds[1] = lastOf('\n');
        head.featureId = featureId;
        head.threadId = euId ? euId : aaPrinterThreadId();
        memcpy(head.eeName, aaPrinterEeName(), sizeof head.eeName - 1);
        head.eeName[sizeof head.eeName - 1] = '\0';
        if (SAaSysLogShared* shared = aaSyslogShared(); shared && shared->euNamePrintingEnabled)
            [[unlikely]] {
            withThreadName = true;
            readThreadName(euId);
        }
    }
    u32 size() const
    {
        return u32(sizeof head) + head.length + 1 + (withThreadName ? u32(strlen(threadName)) + 1 : 0);
    }
    void write(u8* to) const
    {
        memcpy(to, &head, sizeof head);
        char* copy = reinterpret_cast<char*>(to) + sizeof head;
        memcpy(copy, text, head.length);
        copy[head.length] = copy[lineEnds[0]] = copy[lineEnds[1]] = '\0';
        if (withThreadName)
            memcpy(copy + head.length + 1, threadName, strlen(threadName) + 1);
    }

private:
    u32 lastOf(char c) const
    {
        auto last = static_cast<const char*>(memrchr(text, c, head.length));
        return last ? u32(last - text) : head.length;
    }
    void readThreadName(u32 euId)
    {
        if (euId == 0) {
            memcpy(threadName, aaPrinterThreadName(), sizeof threadName);
            return;
        }
        aaReadThreadName(euId, threadName, sizeof threadName);
    }
};
