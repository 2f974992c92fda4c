// The client's side of one operation. It has an address of the calling thread and sends one request after the
// other.
#pragma once
#include "AaClock.h"
#include "AaSysComAsk.h"
#include "Common.h"

namespace sicftp {

// A request's id, and the text for "%s" in "AAFILE_SICFTP_%s_REQ_MSG".
struct Kind {
    TAaSysComMsgId id;
    const char* name;
};

void describe(const char* function, Kind kind, const NameResponse& response);
void describe(const char* function, Kind kind, const ValueResponse& response);
void describe(const char* function, Kind kind, const GetResponse& response);
void describe(const char* function, Kind kind, const PutResponse& response);
void describe(const char* function, Kind kind, const ListResponse& response);
void describe(const char* function, Kind kind, const CopyResponse& response);

class Exchange {
public:
    Exchange(const char* function, TAaSysComNid remoteNode, Kind kind,
             u32& timeout = aaFileSicFtpClientTimeout);

    // Sends a request and waits for its response. Returns the server's result, or the reason why there is
    // none. In the message, the request is followed by data and the given number of zeros.
    template <class Request, class Response>
    Result ask(const Request& request, Response& response, std::span<const u8> data = {}, size_t zeros = 0)
    {
        if (!server_)
            return EAaFileSicFtpRet_AddressFailure;
        if (const Result result = send(encode(kind_.id, server_, request, data, zeros)))
            return result;
        do {
            if (const Result result = waitForRespMsg(sizeof response))
                return result;
            response = decode<Response>(response_);
        } while (!answers(response, request));
        describe(function_, kind_, response);
        return judge(response.retcode);
    }
    // The data that follows the last response.
    template <class Response>
    std::span<const u8> dataOf(const Response&) const
    {
        return response_.bytes().subspan(sizeof(Response));
    }

private:
    // Whether the response belongs to the request. This thread's address may have been used before, and a
    // late answer to an earlier operation may still arrive there.
    template <class Request, class Response>
    static bool answers(const Response& response, const Request& request)
    {
        if (response.name != request.name)
            return false;
        if constexpr (HasTwoNames<Request>)
            return response.destination == request.destination;
        else if constexpr (requires { response.last; })
            return response.retcode || response.offset == request.offset;
        else
            return true;
    }
    Result send(AaMessage request);
    Result waitForRespMsg(size_t leastSize);
    bool isFromServer(const AaMessage& message) const;
    Result judge(i32 retcode) const;

    const char* function_;
    Kind kind_;
    u32 timeout_;
    AaAsker asker_;
    TAaSysComSicad server_ = 0; // 0 if there is no own or server address
    u64 sentAt_ = 0;
    AaMessage response_;
};

inline bool isEmpty(const char* path)
{
    return !path || !*path;
}
inline const char* shown(const char* path)
{
    return path ? path : "(null)";
}
// The last prints of an operation. For a failure, finish() first prints the given text.
Result leave(const char* function, Result result);
Result finish(const char* function, Result result, const char* format, ...) AA_PRINTF(3, 4);
// Prints an error and returns FileNotFound if a path is missing. what is "file" or "directory".
Result checkPaths(const char* function, const char* what, const char* source, const char* destination);

} // namespace sicftp
