// Swapping fields, and the conversion of a payload of foreign 32-bit words at its final target.
#include "AaSysComInternal.h"
#include "Print.h"
#include <algorithm>
#include <iterator>

namespace {

// Requests and replies of the gateways and links whose peers must send them in the receiver's order.
constexpr u16 ENDIAN_NORM_MSGID_LIST[] = {0x1172, 0x1173, 0x1188, 0x1189, 0x118B, 0x1289, 0x128A,
                                          0x1317, 0x1318, 0x13B2, 0x13B3, 0x1F11, 0x1F12, 0x1F13,
                                          0x2BD3, 0x2BD4, 0x2BD9, 0x2BDA, 0x4ED8, 0x4EDA};
static_assert(std::is_sorted(std::begin(ENDIAN_NORM_MSGID_LIST), std::end(ENDIAN_NORM_MSGID_LIST)));

template <class T>
void swapFields(void* first, u32 count)
{
    u8* p = static_cast<u8*>(first);
    for (u32 i = 0; i < count; ++i, p += sizeof(T))
        aaStore(p, aaSwap(aaLoad<T>(p)));
}

template <class T>
void swapChecked(void* first, u32 count, const char* function, const char* text)
{
    if (first)
        swapFields<T>(first, count);
    else
        print.wrn(text, function);
}

constexpr u32 words(u32 bytes)
{
    return bytes / 4 + (bytes % 4 != 0);
}

bool check(bool good, const char* function, const char* text)
{
    if (!good)
        print.wrn(text, function);
    return good;
}

} // namespace

u32 AaSysComIsHostAndMsgEndianSame(const void* message)
{
    if (!check(message, __func__, "%s: pointer is NULL"))
        return 0;
    const u32 apf = aaMsg::apf(message);
    return apf == AaSysComApf_Host || apf == (aaHostIsBigEndian ? AaSysComApf_Big : AaSysComApf_Little);
}

void AaSysComEnd16Swap(void* firstField, u32 count)
{
    swapChecked<u16>(firstField, count, __func__, "%s: firstField ptr is NULL");
}
void AaSysComEnd32Swap(void* firstField, u32 count)
{
    swapChecked<u32>(firstField, count, __func__, "%s: firstField ptr is NULL");
}
void AaSysComEnd64Swap(void* firstField, u32 count)
{
    swapChecked<u64>(firstField, count, __func__, "%s: firstField is NULL");
}

void AaSysComEnd64ToHost(const void* message, void* firstField, u32 count)
{
    if (!sysComHasMessage(message, __func__) || !check(firstField, __func__, "%s: ptr is NULL"))
        return;
    const u32 apf = aaMsg::apf(message);
    if (apf == AaSysComApf_ForeignWords)
        swapFields<u64>(firstField, count);
    else
        check(apf == AaSysComApf_Host, __func__, "%s: message not WORD-aligned");
}

void AaSysComEndBytesToHost(const void* message, void* firstByte, u32 bytes)
{
    if (!sysComHasMessage(message, __func__) ||
        !check(firstByte && bytes, __func__, "%s: firstByte is NULL or numberOfBytes is zero"))
        return;
    if (aaMsg::apf(message) == AaSysComApf_ForeignWords)
        swapFields<u32>(firstByte, words(bytes));
}

void AaSysComMsgByteStringSwap(const void* message, void* start, u32 bytes)
{
    if (sysComHasMessage(message, __func__) &&
        check(start && bytes, __func__, "%s: startPtr is NULL or length is zero"))
        swapFields<u32>(start, words(bytes));
}

void AaSysComMsgSwapTwoConsecutiveWords(void* start)
{
    if (check(start, __func__, "%s: startPtr is NULL"))
        AaSysComMsgMultiSwapTwoConsecutiveWords(start, 1);
}
void AaSysComMsgMultiSwapTwoConsecutiveWords(void* start, u32 pairs)
{
    if (!check(start && pairs, __func__, "%s: startPtr is NULL or numOfPairs is 0"))
        return;
    u8* p = static_cast<u8*>(start);
    for (u32 i = 0; i < pairs; ++i, p += 8)
        std::swap_ranges(p, p + 4, p + 4);
}

void AaSysComSetRawData(void* payloadPosition, const void* source, u32 length)
{
    if (!check(payloadPosition && source && length, __func__, "%s: pointer is NULL or length is 0"))
        return;
    std::memcpy(payloadPosition, source, length);
    if (const u32 rest = length % 4)
        std::memset(static_cast<u8*>(payloadPosition) + length, 0, 4 - rest);
}
void AaSysComGetRawData(const void* payloadPosition, void* target, u32 length)
{
    if (check(payloadPosition && target && length, __func__, "%s: pointer is NULL or length is 0"))
        std::memcpy(target, payloadPosition, length);
}

void AaSysComWordOrientedMsgToHost(void** message)
{
    if (!sysComHasMessage(message ? *message : nullptr, __func__))
        return;
    const u32 apf = aaMsg::apf(*message);
    if (apf != AaSysComApf_Host && apf != AaSysComApf_ForeignWords)
        return;
    const u32 size = AaSysComMsgGetPayloadSizeExt(*message);
    if (apf == AaSysComApf_Host) {
        if (size % 4 && endianPrint.isOn())
            AaSysComMsgHeaderPrint(Dbg, endianPrint.featureId,
                                   "AaSysComWordOrientedMsgToHost(): payloadSize not divisible by 4 !",
                                   *message);
        return;
    }
    if (size % 4) {
        AaSysComMsgHeaderPrint(
            Err, endianPrint.featureId,
            "AaSysComWordOrientedMsgToHost(): payloadSize not divisible by 4, msg destroyed !", *message);
        AaSysComMsgDestroy(message);
        return;
    }
    if (void* payload = AaSysComMsgGetPayload(*message))
        swapFields<u32>(payload, size / 4);
    aaMsg::setApf(*message, AaSysComApf_Host);
    aaSysComCount(AaSysComStatistic_Swaps);
    aaSysComCount(AaSysComStatistic_SwapBytes, size);
}

void AaSysComIfFinalTargetSwapToHost(void** message)
{
    if (!sysComHasMessage(message ? *message : nullptr, __func__))
        return;
    const u32 apf = aaMsg::apf(*message);
    if (apf != AaSysComApf_ForeignWords && apf != AaSysComApf_Little) [[likely]]
        return;
    const u32 receiver = aaMsg::receiver(*message);
    const u16 nid = aaSysComNid(receiver);
    if (nid != AASYSCOM_NODE_LOCAL && (nid == 0 || nid != aaSysComOwnNid()))
        return;
    const u16 id = aaMsg::id(*message);
    if (std::binary_search(std::begin(ENDIAN_NORM_MSGID_LIST), std::end(ENDIAN_NORM_MSGID_LIST), id)) {
        print.err(
            "Operation not supported! Message is in wrong endianness (msg id=%#x, sender=%#x, receiver=%#x). "
            "Dropping the message...",
            id, aaMsg::sender(*message), receiver);
        AaSysComMsgDestroy(message);
        return;
    }
    AaSysComWordOrientedMsgToHost(message);
}
