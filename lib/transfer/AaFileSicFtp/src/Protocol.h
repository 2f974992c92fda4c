// The messages of SicFtp. Every payload consists of one or two names, then 32-bit words, then perhaps data.
// The words are sent in big-endian order, and read in the order that the message header names. The id of a
// response is that of its request plus one. If its result is not OK, its words are 0.
#pragma once
#include "AaFileSicFtp.h"
#include "AaMessage.h"

constexpr TAaSysComMsgId AAFILE_SICFTP_GET_REQ_MSG = 0x0A82, AAFILE_SICFTP_GET_RESP_MSG = 0x0A83;
constexpr TAaSysComMsgId AAFILE_SICFTP_PUT_REQ_MSG = 0x0A84, AAFILE_SICFTP_PUT_RESP_MSG = 0x0A85;
constexpr TAaSysComMsgId AAFILE_SICFTP_REMOVE_REQ_MSG = 0x0A86, AAFILE_SICFTP_REMOVE_RESP_MSG = 0x0A87;
constexpr TAaSysComMsgId AAFILE_SICFTP_LIST_REQ_MSG = 0x0A88, AAFILE_SICFTP_LIST_RESP_MSG = 0x0A89;
constexpr TAaSysComMsgId AAFILE_SICFTP_COPY_REQ_MSG = 0x0B06, AAFILE_SICFTP_COPY_RESP_MSG = 0x0B07;
constexpr TAaSysComMsgId AAFILE_SICFTP_COPY_DIR_REQ_MSG = 0x0B08, AAFILE_SICFTP_COPY_DIR_RESP_MSG = 0x0B09;
constexpr TAaSysComMsgId AAFILE_SICFTP_REMOVE_DIR_REQ_MSG = 0x0B0A,
                         AAFILE_SICFTP_REMOVE_DIR_RESP_MSG = 0x0B0B;
constexpr TAaSysComMsgId AAFILE_SICFTP_LIST_REC_REQ_MSG = 0x0B0C, AAFILE_SICFTP_LIST_REC_RESP_MSG = 0x0B0D;
constexpr TAaSysComMsgId AAFILE_SICFTP_CREATE_DIR_REQ_MSG = 0x0BA5,
                         AAFILE_SICFTP_CREATE_DIR_RESP_MSG = 0x0BA6;
constexpr TAaSysComMsgId AAFILE_SICFTP_GET_SIZE_REQ_MSG = 0x11D1, AAFILE_SICFTP_GET_SIZE_RESP_MSG = 0x11D2;
constexpr TAaSysComMsgId AAFILE_SICFTP_EXISTS_REQ_MSG = 0x1F14, AAFILE_SICFTP_EXISTS_RESP_MSG = 0x1F15;
// Only within the server's node, without payload.
constexpr TAaSysComMsgId AAFILE_SICFTP_GC_TIMER_MSG = 0x0A8A;
constexpr TAaSysComMsgId AAFILE_SICFTP_WORKER_RESULT_MSG = 0x4520;

namespace sicftp {

using Result = EAaFileSicFtpRet;
constexpr u32 nameSize = 240;

struct Name {
    char text[nameSize] = {};

    Name() = default;
    Name(const char* name) { std::strncpy(text, name, nameSize - 1); }
    bool operator==(const Name& other) const { return std::strcmp(text, other.text) == 0; }
};

struct NameRequest { // REMOVE, REMOVE_DIR, CREATE_DIR, EXISTS, GET_SIZE
    Name name;
};
struct NameResponse { // REMOVE, REMOVE_DIR, CREATE_DIR
    Name name;
    i32 retcode;
};
struct ValueResponse { // EXISTS: the type; GET_SIZE: the size
    Name name;
    i32 retcode;
    u32 value;
};
struct GetRequest {
    Name name;
    u32 offset;
};
struct GetResponse { // followed by length bytes and the padding
    Name name;
    i32 retcode;
    u32 filesize, offset, last, length;
};
struct PutRequest { // followed by a block of the client's block size and the padding
    Name name;
    u32 filesize, offset, last, length;
};
struct PutResponse {
    Name name;
    i32 retcode;
    u32 offset, last, length;
};
struct ListRequest {
    Name name;
    u32 offset, maxEntries;
};
struct ListResponse { // followed by the entries as lines, a NUL and the padding
    Name name;
    i32 retcode;
    u32 entriesWritten; // number of entries of the whole listing
    u32 offset, entries;
};
struct CopyRequest {
    Name name, destination;
};
struct CopyResponse {
    Name name, destination;
    i32 retcode;
};
static_assert(sizeof(NameRequest) == 240 && sizeof(NameResponse) == 244 && sizeof(ValueResponse) == 248);
static_assert(sizeof(GetRequest) == 244 && sizeof(GetResponse) == 260);
static_assert(sizeof(PutRequest) == 256 && sizeof(PutResponse) == 256);
static_assert(sizeof(ListRequest) == 248 && sizeof(ListResponse) == 256);
static_assert(sizeof(CopyRequest) == 480 && sizeof(CopyResponse) == 484);

constexpr u32 padding = 4;
constexpr u32 largestPayload = 65392;
constexpr u32 largestBlock = largestPayload - sizeof(GetResponse) - padding;
constexpr i64 largestFile = 0xFFFFFFFF;
constexpr u32 unknownSize = 0xFFFFFFFF;

template <class Record>
concept HasTwoNames = requires(Record record)
{
    record.destination;
};

template <class Record>
void swapWords(Record& record)
{
    constexpr u32 names = HasTwoNames<Record> ? 2 * nameSize : nameSize;
    if constexpr (sizeof record > names)
        AaSysComEnd32Swap(reinterpret_cast<u8*>(&record) + names, (sizeof record - names) / sizeof(u32));
}

// Creates a message that consists of the record, the data and the given number of zeros. Returns an empty one
// if the pool has no message.
template <class Record>
AaMessage encode(TAaSysComMsgId id, TAaSysComSicad receiver, Record record, std::span<const u8> data = {},
                 size_t zeros = 0)
{
    AaMessage message(AaSysComMsgCreate(id, u32(sizeof record + data.size() + zeros), receiver));
    if (!message)
        return message;
    AaSysComMsgSetApf2B(message.get());
    if (!aaHostIsBigEndian)
        swapWords(record);
    aaStore(message.payload(), record);
    std::fill_n(std::ranges::copy(data, message.payload() + sizeof record).out, zeros, 0);
    return message;
}

// Returns the record in host order, with NULs at the ends of its names.
template <class Record>
Record decode(const AaMessage& message)
{
    auto record = message.as<Record>();
    if (!AaSysComIsHostAndMsgEndianSame(message.get()))
        swapWords(record);
    record.name.text[nameSize - 1] = '\0';
    if constexpr (HasTwoNames<Record>)
        record.destination.text[nameSize - 1] = '\0';
    return record;
}

} // namespace sicftp
