// The format of a traced message in a file: this header, then the message as it was in memory.
#pragma once
#include "AaBase.h"

struct SAaTraceTimestamp {
    u8 mark;                 // '{'
    u8 hour, minute, second; // UTC
    u8 microsecond[4];       // big-endian; little-endian in a finished header
};

// Contains only bytes. The lengths of texts are little-endian and include the NUL.
struct SAaTraceRecordHeader {
    template <size_t Size>
    struct Text {
        u8 length[2];
        char text[Size];
    };
    u8 reserved[2];
    Text<5> source;
    Text<22> sender, receiver;
    Text<4> name;
    Text<7> id;
    u8 value[8]; // big-endian
    SAaTraceTimestamp time;
    u8 frame[4], length[4]; // little-endian
};
static_assert(sizeof(SAaTraceRecordHeader) == 96 && offsetof(SAaTraceRecordHeader, receiver) == 33 &&
              offsetof(SAaTraceRecordHeader, id) == 63 && offsetof(SAaTraceRecordHeader, time) == 80);

// Fills the header. If timestamp is NULL, it keeps the header's time.
void AaTraceRuvo2FillHeader(SAaTraceRecordHeader& header, const void* message, u64 value,
                            const SAaTraceTimestamp* timestamp, u32 frame, u32 length);
SAaTraceTimestamp aaTraceTimestampOf(u64 microsecondsSince1970);
SAaTraceTimestamp AaTraceRuvo2GetTargetTimestamp();
