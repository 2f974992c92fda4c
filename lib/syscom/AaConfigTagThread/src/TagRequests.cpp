// Requests of other processes to read, set or delete a tag of this process.
#include "AaConfigTagMessages.h"
#include "AaMem.h"
#include "AaMessage.h"
#include "Print.h"
#include "AaConfigTagInternal.h"
#include "TagThread.h"
#include <cstring>

void (*aaConfigTagAsyncHandleGetReqMsg)(void*, void*, size_t) = AaConfigTagAsyncHandleGetReqMsg;
void (*aaConfigTagAsyncHandleSetReqMsg)(void*, void*, size_t) = AaConfigTagAsyncHandleSetReqMsg;
void (*aaConfigTagAsyncHandleDelReqMsg)(void*, void*, size_t) = AaConfigTagAsyncHandleDelReqMsg;

namespace {

constexpr size_t smallestSetRequest = offsetof(SAaConfigTagSetReqMsg, tag.value) + 2;

// True if the request has a valid byte order and size. Otherwise, it gets no answer.
bool isAnswerable(const char* function, const char* messageName, const void* message, size_t size,
                  size_t smallest, size_t largest)
{
    const u32 format = AaSysComMsgGetApf(message);
    if (format != 2 && format != 3) {
        print.err("%s: Invalid APF (%u) in 0x%04X message", "isApfValid", format, AaSysComMsgGetId(message));
        print.err("%s: Received %s_REQ_MSG with invalid APF", function, messageName);
        return false;
    }
    if (size < smallest || size > largest) {
        print.err("%s: Received %s_REQ_MSG with invalid payload size: %zu", function, messageName, size);
        return false;
    }
    return true;
}

// Creates an answer filled with zeros. Prints an error and returns NULL on failure.
template <class Response>
Response* createReply(const char* function, const char* messageName, u16 id, const void* request,
                      AaMessage& reply)
{
    reply.reset(AaSysComMsgCreateInitializedReply(id, sizeof(Response), request));
    if (!reply)
        print.err("%s: Could not create %s_RESP_MSG", function, messageName);
    return reinterpret_cast<Response*>(reply.payload());
}

EAaConfigRet invalidSize(const char* function, const SAaConfigTagData& tag)
{
    print.err("%s: Invalid value size (%u) for %s tag", function, tag.length, tag.name);
    return EAaConfigRet_InvalidParameter;
}

EAaConfigRet getCopied(const char* function, SAaConfigTagData& tag)
{
    const bool isText = tag.type == EAaConfigTagType_String;
    void* value = nullptr;
    const EAaConfigRet result = isText ? AaConfigTagGetString(tag.name, &value, &tag.length)
                                       : AaConfigTagGet(tag.name, &value, &tag.length);
    if (result)
        return result;
    const bool isValid = isConfigTagValueValid(value, tag.length);
    if (isValid)
        std::memcpy(tag.value, value, tag.length);
    else
        print.err("%s: Received invalid value (%p) or size (%u) from %s for %s tag", function, value,
                  tag.length, isText ? "AaConfigTagGetString" : "AaConfigTagGet", tag.name);
    AaMemUnRef(&value);
    return isValid ? EAaConfigRet_Ok : EAaConfigRet_Failure;
}

EAaConfigRet getTag(const char* function, SAaConfigTagData& tag)
{
    EAaConfigRet result;
    switch (tag.type) {
    case EAaConfigTagType_U16: {
        u16 value = 0;
        if ((result = AaConfigTagGetU16(tag.name, &value)) == EAaConfigRet_Ok) {
            std::memcpy(tag.value, &value, sizeof value);
            tag.length = sizeof value;
        }
        return result;
    }
    case EAaConfigTagType_U32: {
        u32 value = 0;
        if ((result = AaConfigTagGetU32(tag.name, &value)) == EAaConfigRet_Ok) {
            std::memcpy(tag.value, &value, sizeof value);
            tag.length = sizeof value;
        }
        return result;
    }
    case EAaConfigTagType_String:
    case EAaConfigTagType_Any:
        return getCopied(function, tag);
    default:
        print.err("%s: Received invalid type in AACONFIG_TAG_GET_REQ_MSG for %s tag", function, tag.name);
        tag.length = 0;
        return EAaConfigRet_InvalidParameter;
    }
}

template <class T>
using Setter = EAaConfigRet (*)(const char* name, T value);

// Returns the setter for the mode, or prints an error and returns NULL.
template <class T>
Setter<T> choose(const char* function, u32 mode, const char* name, Setter<T> set, Setter<T> setPublic,
                 Setter<T> setPersistent)
{
    switch (mode) {
    case EAaConfigTagMode_Private:
        return set;
    case EAaConfigTagMode_Public:
        return setPublic;
    case EAaConfigTagMode_Persistent:
        return setPersistent;
    default:
        print.err("%s: Received invalid mode in AACONFIG_TAG_SET_REQ_MSG for %s tag", function, name);
        return nullptr;
    }
}

template <class T>
EAaConfigRet setNumber(const char* function, u32 mode, const SAaConfigTagData& tag, Setter<T> set,
                       Setter<T> setPublic, Setter<T> setPersistent)
{
    T value;
    if (tag.length != sizeof value)
        return invalidSize(function, tag);
    std::memcpy(&value, tag.value, sizeof value);
    const Setter<T> setter = choose(function, mode, tag.name, set, setPublic, setPersistent);
    return setter ? setter(tag.name, value) : EAaConfigRet_InvalidParameter;
}

EAaConfigRet setText(const char* function, u32 mode, const SAaConfigTagData& tag)
{
    char text[AACONFIG_TAG_VALUE_SIZE + 1] = {}; // the sender may have left out the NUL
    std::memcpy(text, tag.value, tag.length);
    if (mode == EAaConfigTagMode_Public)
        return AaConfigTagPublicSetString(tag.name, text, tag.length);
    const auto setter = choose<const char*>(function, mode, tag.name, AaConfigTagSetString, nullptr,
                                            AaConfigTagPersistentSetString);
    return setter ? setter(tag.name, text) : EAaConfigRet_InvalidParameter;
}

EAaConfigRet setAny(const char* function, u32 mode, const SAaConfigTagData& tag)
{
    if (mode == EAaConfigTagMode_Private)
        return AaConfigTagSet(tag.name, tag.value, tag.length);
    if (mode == EAaConfigTagMode_Public)
        return AaConfigTagPublicSet(tag.name, tag.value, tag.length);
    print.err(
        mode == EAaConfigTagMode_Persistent
            ? "%s: Received unsupported any type of persistent tag in AACONFIG_TAG_SET_REQ_MSG for %s tag"
            : "%s: Received invalid mode in AACONFIG_TAG_SET_REQ_MSG for %s tag",
        function, tag.name);
    return EAaConfigRet_InvalidParameter;
}

// carried: the number of value bytes in the request.
EAaConfigRet setTag(const char* function, u32 mode, const SAaConfigTagData& tag, size_t carried)
{
    if (tag.type == EAaConfigTagType_Invalid) {
        print.err("%s: Received invalid type in AACONFIG_TAG_SET_REQ_MSG for %s tag", function, tag.name);
        return EAaConfigRet_InvalidParameter;
    }
    if (tag.length == 0 || tag.length > carried)
        return invalidSize(function, tag);
    switch (tag.type) {
    case EAaConfigTagType_U16:
        return setNumber<u16>(function, mode, tag, AaConfigTagSetU16, AaConfigTagPublicSetU16,
                              AaConfigTagPersistentSetU16);
    case EAaConfigTagType_U32:
        return setNumber<u32>(function, mode, tag, AaConfigTagSetU32, AaConfigTagPublicSetU32,
                              AaConfigTagPersistentSetU32);
    case EAaConfigTagType_String:
        return setText(function, mode, tag);
    default:
        return setAny(function, mode, tag);
    }
}

EAaConfigRet deleteTag(const char* function, u32 mode, const char* name)
{
    switch (mode) {
    case EAaConfigTagMode_Private:
        return AaConfigTagDelete(name);
    case EAaConfigTagMode_Public:
        return AaConfigTagPublicDelete(name);
    case EAaConfigTagMode_Persistent:
        return AaConfigTagPersistentDelete(name);
    default:
        print.err("%s: Received invalid mode in AACONFIG_TAG_DELETE_REQ_MSG for %s tag", function, name);
        return EAaConfigRet_InvalidParameter;
    }
}

} // namespace

void AaConfigTagAsyncHandleGetReqMsg(void* message, void* payload, size_t size)
{
    constexpr const char* name = "AACONFIG_TAG_GET";
    AaMessage reply;
    if (!isAnswerable(__func__, name, message, size, sizeof(SAaConfigTagGetReqMsg),
                      sizeof(SAaConfigTagGetReqMsg)))
        return;
    auto* response =
        createReply<SAaConfigTagGetRespMsg>(__func__, name, AACONFIG_TAG_GET_RESP_MSG, message, reply);
    if (!response)
        return;
    PrepareRead_SAaConfigTagGetReqMsg(message);
    const auto* request = static_cast<const SAaConfigTagGetReqMsg*>(payload);
    std::memcpy(response->tag.name, request->name, sizeof request->name);
    response->tag.type = request->type;
    response->status = EAaConfigRet_InvalidParameter;
    if (!isConfigTagNameValid(request->name))
        print.err("%s: Received invalid tag name in AACONFIG_TAG_GET_REQ_MSG", __func__);
    else if (request->type > EAaConfigTagType_Any)
        print.err("%s: Received unsupported type (%u) in AACONFIG_TAG_GET_REQ_MSG for tag %s", __func__,
                  request->type, request->name);
    else
        response->status = u32(getTag(__func__, response->tag));
    PrepareSend_SAaConfigTagGetRespMsg(reply.get());
    reply.send();
}

void AaConfigTagAsyncHandleSetReqMsg(void* message, void* payload, size_t size)
{
    constexpr const char* name = "AACONFIG_TAG_SET";
    AaMessage reply;
    if (!isAnswerable(__func__, name, message, size, smallestSetRequest, sizeof(SAaConfigTagSetReqMsg)))
        return;
    auto* response =
        createReply<SAaConfigTagSetRespMsg>(__func__, name, AACONFIG_TAG_SET_RESP_MSG, message, reply);
    if (!response)
        return;
    // The answer contains a copy of the request. The copy is converted to host order, because it always has
    // the whole value field, while the request may end earlier.
    std::memcpy(&response->request, payload, size);
    AaSysComMsgSetApf(reply.get(), AaSysComMsgGetApf(message));
    PrepareRead_SAaConfigTagSetRespMsg(reply.get());
    AaSysComMsgSetApf(reply.get(), 0);
    const SAaConfigTagSetReqMsg& request = response->request;
    response->status = EAaConfigRet_InvalidParameter;
    if (!isConfigTagNameValid(request.tag.name))
        print.err("%s: Received invalid tag name in AACONFIG_TAG_SET_REQ_MSG", __func__);
    else if (request.mode > EAaConfigTagMode_Persistent || request.tag.type > EAaConfigTagType_Any)
        print.err("%s: Received unsupported mode (%u) or type (%u) in AACONFIG_TAG_SET_REQ_MSG for tag %s",
                  __func__, request.mode, request.tag.type, request.tag.name);
    else
        response->status = u32(
            setTag(__func__, request.mode, request.tag, size - offsetof(SAaConfigTagSetReqMsg, tag.value)));
    PrepareSend_SAaConfigTagSetRespMsg(reply.get());
    reply.send();
}

void AaConfigTagAsyncHandleDelReqMsg(void* message, void* payload, size_t size)
{
    constexpr const char* name = "AACONFIG_TAG_DELETE";
    AaMessage reply;
    if (!isAnswerable(__func__, name, message, size, sizeof(SAaConfigTagDeleteReqMsg),
                      sizeof(SAaConfigTagDeleteReqMsg)))
        return;
    auto* response =
        createReply<SAaConfigTagDeleteRespMsg>(__func__, name, AACONFIG_TAG_DELETE_RESP_MSG, message, reply);
    if (!response)
        return;
    PrepareRead_SAaConfigTagDeleteReqMsg(message);
    std::memcpy(&response->request, payload, sizeof response->request);
    const SAaConfigTagDeleteReqMsg& request = response->request;
    response->status = EAaConfigRet_InvalidParameter;
    if (!isConfigTagNameValid(request.name))
        print.err("%s: Received invalid tag name in AACONFIG_TAG_DELETE_REQ_MSG", __func__);
    else if (request.mode > EAaConfigTagMode_Persistent)
        print.err("%s: Received unsupported mode (%u) in AACONFIG_TAG_DELETE_REQ_MSG for tag %s", __func__,
                  request.mode, request.name);
    else
        response->status = u32(deleteTag(__func__, request.mode, request.name));
    PrepareSend_SAaConfigTagDeleteRespMsg(reply.get());
    reply.send();
}
