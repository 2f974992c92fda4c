// Converts the byte order of tag requests. The tag's type decides how its value is swapped, so the type is
// read in host order: before it is swapped on sending, and after it is swapped on reading. Bytes beyond the
// payload are never changed.
#include "AaConfigTagMessages.h"
#include "AaSysCom.h"
#include "AaWire.h"

static_assert(sizeof(SAaConfigTagData) == 344 && sizeof(SAaConfigTagGetReqMsg) == 84 &&
                  sizeof(SAaConfigTagGetRespMsg) == 348 && sizeof(SAaConfigTagSetReqMsg) == 348 &&
                  sizeof(SAaConfigTagSetRespMsg) == 352 && sizeof(SAaConfigTagDeleteReqMsg) == 84 &&
                  sizeof(SAaConfigTagDeleteRespMsg) == 88,
              "other programs send and read these");

namespace {

class Payload {
public:
    explicit Payload(void* message)
        : bytes_(static_cast<u8*>(AaSysComMsgGetPayload(message))), size_(AaSysComMsgGetPayloadSize(message))
    {
    }

    template <class T>
    void swap(size_t offset)
    {
        if (bytes_ && aaFits(size_, offset + sizeof(T)))
            aaStore(bytes_ + offset, aaSwap(aaLoad<T>(bytes_ + offset)));
    }
    u32 word(size_t offset) const
    {
        return bytes_ && aaFits(size_, offset + sizeof(u32)) ? aaLoad<u32>(bytes_ + offset) : 0;
    }

private:
    u8* bytes_;
    u32 size_;
};

enum class Direction { Send, Read };

void swapTagData(Payload& payload, size_t at, Direction direction)
{
    const size_t type = at + offsetof(SAaConfigTagData, type);
    if (direction == Direction::Read)
        payload.swap<u32>(type);
    const u32 hostType = payload.word(type);
    if (direction == Direction::Send)
        payload.swap<u32>(type);
    payload.swap<u32>(at + offsetof(SAaConfigTagData, length));
    if (hostType == EAaConfigTagType_U16)
        payload.swap<u16>(at + offsetof(SAaConfigTagData, value));
    if (hostType == EAaConfigTagType_U32)
        payload.swap<u32>(at + offsetof(SAaConfigTagData, value));
}

// The fields of a message that are swapped: single words, and a tag record if there is one.
struct Layout {
    size_t words[2];
    u32 wordCount;
    size_t tagData; // 0: none
};
constexpr Layout getReq{{offsetof(SAaConfigTagGetReqMsg, type)}, 1, 0};
constexpr Layout getResp{{0}, 1, offsetof(SAaConfigTagGetRespMsg, tag)};
constexpr Layout setReq{{0}, 1, offsetof(SAaConfigTagSetReqMsg, tag)};
constexpr Layout setResp{{0, 4}, 2, offsetof(SAaConfigTagSetRespMsg, request.tag)};
constexpr Layout deleteReq{{0}, 1, 0};
constexpr Layout deleteResp{{0, 4}, 2, 0};

void swapFields(void* message, const Layout& layout, Direction direction)
{
    Payload payload(message);
    for (u32 i = 0; i < layout.wordCount; ++i)
        payload.swap<u32>(layout.words[i]);
    if (layout.tagData)
        swapTagData(payload, layout.tagData, direction);
}

constexpr u32 bigEndianFormat = 2;

void prepareSend(void* message, const Layout& layout)
{
    if (AaSysComMsgGetApf(message) == bigEndianFormat)
        return;
    if (!aaHostIsBigEndian)
        swapFields(message, layout, Direction::Send);
    AaSysComMsgSetApf2B(message);
}

void prepareRead(void* message, const Layout& layout)
{
    if (!AaSysComIsHostAndMsgEndianSame(message))
        swapFields(message, layout, Direction::Read);
}

} // namespace

void PrepareSend_SAaConfigTagGetReqMsg(void* message)
{
    prepareSend(message, getReq);
}
void PrepareSend_SAaConfigTagGetRespMsg(void* message)
{
    prepareSend(message, getResp);
}
void PrepareSend_SAaConfigTagSetReqMsg(void* message)
{
    prepareSend(message, setReq);
}
void PrepareSend_SAaConfigTagSetRespMsg(void* message)
{
    prepareSend(message, setResp);
}
void PrepareSend_SAaConfigTagDeleteReqMsg(void* message)
{
    prepareSend(message, deleteReq);
}
void PrepareSend_SAaConfigTagDeleteRespMsg(void* message)
{
    prepareSend(message, deleteResp);
}
void PrepareRead_SAaConfigTagGetReqMsg(void* message)
{
    prepareRead(message, getReq);
}
void PrepareRead_SAaConfigTagGetRespMsg(void* message)
{
    prepareRead(message, getResp);
}
void PrepareRead_SAaConfigTagSetReqMsg(void* message)
{
    prepareRead(message, setReq);
}
void PrepareRead_SAaConfigTagSetRespMsg(void* message)
{
    prepareRead(message, setResp);
}
void PrepareRead_SAaConfigTagDeleteReqMsg(void* message)
{
    prepareRead(message, deleteReq);
}
void PrepareRead_SAaConfigTagDeleteRespMsg(void* message)
{
    prepareRead(message, deleteResp);
}
