// The messages between a remote session and the proxy, in the byte order of the sender. All requests have the
// same response.
#pragma once
#include "Session.h"
#include <cstddef>
#include <tuple>

// AaFileFtpClient.h defines AAFILE_FTP_REMOTE_CLIENT_OPEN_REQ.
constexpr TAaSysComMsgId AAFILE_FTP_REMOTE_CLIENT_SET_OPT_REQ = 0x134F;
constexpr TAaSysComMsgId AAFILE_FTP_REMOTE_CLIENT_RESP = 0x1351;
constexpr TAaSysComMsgId AAFILE_FTP_REMOTE_CLIENT_CLOSE_REQ = 0x1352;
constexpr TAaSysComMsgId AAFILE_FTP_REMOTE_CLIENT_PUT_REQ = 0x1353;
constexpr TAaSysComMsgId AAFILE_FTP_REMOTE_CLIENT_GET_REQ = 0x1354;
constexpr TAaSysComMsgId AAFILE_FTP_REMOTE_CLIENT_SET_CURRENT_DIR_REQ = 0x1355;
constexpr TAaSysComMsgId AAFILE_FTP_REMOTE_CLIENT_GET_LAST_ERROR_REQ = 0x1356;

namespace ftp {

constexpr u32 pathSize = 255;

// numbers() returns fields that must fit into 16 bits: they show the byte order.
struct OpenRequest {
    u32 port, transferMode;
    char server[addressSize], user[credentialsSize], password[credentialsSize];
    u8 pad;
    auto numbers() { return std::tie(port, transferMode); }
};
struct SessionRequest { // CLOSE, GET_LAST_ERROR
    u32 sessionId;
    auto numbers() { return std::tie(sessionId); }
};
struct OptionRequest {
    u32 sessionId, option;
    SAaFileFtpClientOptValues values;
    auto numbers() { return std::tie(sessionId, option); }
};
struct Paths {
    char source[pathSize], destination[pathSize];
    u8 pad[2];
};
struct PutRequest {
    u32 sessionId;
    Paths paths;
    u32 transferType;
    auto numbers() { return std::tie(sessionId, transferType); }
};
struct GetRequest {
    u32 sessionId;
    Paths paths;
    u32 failIfExists, attributes, transferType;
    auto numbers() { return std::tie(sessionId, failIfExists, transferType); }
};
struct DirectoryRequest {
    u32 sessionId;
    char directoryName[pathSize];
    u8 pad;
    auto numbers() { return std::tie(sessionId); }
};
struct Response {
    u32 sessionId; // the id in the proxy
    i32 status;
    u32 timeout; // seconds; only set by an open
    i32 lastError;
};
static_assert(sizeof(OpenRequest) == 520 && offsetof(OpenRequest, password) == 391);
static_assert(sizeof(OptionRequest) == 56 && sizeof(DirectoryRequest) == 260 && sizeof(Response) == 16);
static_assert(sizeof(PutRequest) == 520 && offsetof(PutRequest, paths.destination) == 259);
static_assert(sizeof(GetRequest) == 528 && offsetof(GetRequest, failIfExists) == 516);

} // namespace ftp
