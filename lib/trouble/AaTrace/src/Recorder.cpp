// The recorder. Every process writes the messages that it exchanges with other nodes of the domain to one
// ring. A snapshot moves the ring's content to a file; from prepare to store, nothing is recorded.
#include "AaConfigTag.h"
#include "AaFileHelpers.h"
#include "AaSharedObject.h"
#include "AaSysLogMsg.h"
#include "AaTagNames.h"
#include "AaTrace.h"
#include "AaTrbl.h"
#include "AaTrblCollected.h"
#include "MessageRing.h"
#include "Secrets.h"
#include "Trace.h"

using namespace aaTrace;

namespace {

constexpr char dataName[] = "AATRACE_REC_SHM_DATA", ringName[] = "AATRACE_REC_SHM_RING";
constexpr char sizeTag[] = "qox.service.aatrace.maxfilesize";
constexpr char fileName[] = "trace_msg.bin", filePath[] = "/ram/trace_msg.bin";
constexpr u32 mostMiB = 100, frameMask = 0xFFF;
constexpr i32 freezePatienceMs = 5000;

enum State : u32 { Off = 0, Stopped = 1, Recording = 2 };

struct RecorderData {
    u8 recorded[8192]; // a bit for each message id
    u32 ringSize;
    std::atomic<u32> state;
    std::atomic<u16> ownNid, masterNid;
    pthread_mutex_t lock; // guards the ring; hold it to end the state Recording
};
static_assert(offsetof(RecorderData, state) == 8196 && offsetof(RecorderData, masterNid) == 8202);

constinit std::atomic<RecorderData*> data{nullptr};
constinit std::atomic<void*> ring{nullptr}; // reset only with the lock held
bool isDaemon = false;
bool isFileWhole = false; // true: the next messages can be appended

AaSharedLock lockRing(i32 patienceMs)
{
    const auto repair = [] {
        if (ring)
            MessageRing(ring).repair();
    };
    return {&data.load()->lock, repair, patienceMs};
}

bool crossesNodes(TAaSysComNid from, TAaSysComNid to, TAaSysComNid master)
{
    constexpr TAaSysComNid lastNode = 0xFFFD;
    const TAaSysComNid meant = to == AASYSCOM_NODE_MASTER && master ? master : to;
    return meant != from && meant != 0 && meant <= lastNode && meant != AASYSCOM_NODE_LOCAL &&
           domainOf(from) == domainOf(to);
}

void AaTraceRecMonFunctionPtr(u32, void* message)
{
    const RecorderData& shared = *data;
    if (!message || shared.state != Recording)
        return;
    const u16 id = aaMsg::id(message);
    if (!crossesNodes(aaSysComNid(aaMsg::sender(message)), aaSysComNid(aaMsg::receiver(message)),
                      shared.masterNid) ||
        !(shared.recorded[id / 8] & 1 << id % 8) || aaSysComIsForeign(id) || aaIsSecretMessage(id) ||
        aaMsg::length(message) < aaSysComHeaderSize)
        return;
    const SAaTraceTimestamp time = AaTraceRuvo2GetTargetTimestamp();
    const u32 frame = currentFrame() & frameMask;
    if (const AaSharedLock lock = lockRing(listenerPatienceMs);
        !lock.held() || shared.state != Recording || !ring || MessageRing(ring).add(message, time, frame))
        return;
    print.err("WTF! No free space in the buffer and also no data to remove from buffer (blocklen=%d).",
              aaMsg::length(message));
}

void listen()
{
    for (const u32 event : tracedEvents)
        aaSysComListenWhile(event, AaTraceRecMonFunctionPtr, data.load()->state);
}

int AaTraceRecPrepareFile(const char*, const void*)
{
    if (const AaSharedLock lock = lockRing(freezePatienceMs); lock.held())
        data.load()->state = Stopped;
    else
        return AATRBL_CB_NOT_READY;
    print.inf("Freezing %s, message traces are skipped during file generation", fileName);
    return AATRBL_CB_OK;
}

bool emptyRingInto(SAaFileStream* file)
{
    MessageRing messages(ring);
    for (std::span<u8> entry; !(entry = messages.oldest()).empty(); messages.drop(entry)) {
        auto header = aaLoad<SAaTraceRecordHeader>(entry.data());
        const std::span<u8> message = entry.subspan(sizeof header);
        AaTraceRuvo2FillHeader(header, message.data(), 0, nullptr, aaLoadBig<u32>(header.frame),
                               u32(message.size()));
        if (AaFileWrite(&header, sizeof header, 1, file) != 1 ||
            AaFileWrite(message.data(), message.size(), 1, file) != 1)
            return false;
    }
    return true;
}

int AaTraceRecStoreFile(const char*, const void*)
{
    const bool isKept =
        isFileWhole && AaFileExists(filePath) && AaFileGetSizeOf(filePath) < data.load()->ringSize;
    AaFileStream file(AaFileOpen(filePath, isKept ? "a" : "w"));
    isFileWhole = file && emptyRingInto(file.get()) && AaFileFlush(file.get()) == 0;
    if (!file)
        print.err("Failed to open file %s", filePath);
    else if (!isFileWhole)
        print.err("File %s is not complete", filePath); // its messages are no longer in the ring
    data.load()->state = Recording;
    return file ? AATRBL_CB_OK : AATRBL_CB_FAILED;
}

// Keeps a complete file that was not collected, because its messages are no longer in the ring.
int AaTraceRecDeleteFile(const char*, const void*)
{
    print.inf("AaTraceRecDeleteFile %s", fileName);
    data.load()->state = Recording;
    if ((isFileWhole && !aaTrblIsCollected()) || !AaFileExists(filePath))
        return EAaFileRet_Ok;
    return AaFileRemove(filePath);
}

bool createRing(u32 sizeMiB)
{
    RecorderData& shared = *data;
    const u32 size = sizeMiB << 20;
    if (!aaCreateSharedObject(ringName, size)) {
        print.err("Failed in CreateShmObj name=%s size=%d", ringName, size);
        return false;
    }
    void* const memory = OpenAndMapShmObj(ringName, size);
    if (!memory) {
        print.err("Failed in OpenAndMapShmObj name=%s size=%d", ringName, size);
    } else if (CBipBuffer_Construct(memory, size) != 0) {
        print.err("%s: Failed in CBipBuffer_Construct ptr=0x%p size=%d", __func__, memory, size);
    } else {
        ring = memory;
        const EAaTrblRet result =
            AaTrblFileRegister(fileName, filePath, EAaTrblPriority_Normal, false, AaTraceRecPrepareFile,
                               AaTraceRecStoreFile, AaTraceRecDeleteFile, nullptr);
        if (result == EAaTrblRet_Ok) {
            std::ranges::fill(shared.recorded, 0xFF);
            shared.recorded[AASYSLOG_PRINT_DUMP_IND_MSG / 8] &= u8(~(1 << AASYSLOG_PRINT_DUMP_IND_MSG % 8));
            shared.ringSize = size;
            shared.state = Stopped;
            return true;
        }
        print.err("Failed to register file %s to AaTrbl, errno=%d", fileName, result);
        print.err("Failed to register %s file with AaTrbl", fileName);
        ring = nullptr;
    }
    if (memory)
        UnmapShmObj(memory, size);
    CleanUpShm(ringName);
    return false;
}

void AaTraceRecConfigListener(const char* name, const void* value, u32 length)
{
    if (!name || !value || !length)
        return print.wrn("Invalid parameter detected (one of the following name=%p value=%p length=%d)", name,
                         value, length);
    if (length != sizeof(u16))
        return print.err("%s tag length %d is not the expected=%zu", name, length, sizeof(u16));
    const u16 node = aaLoad<u16>(value);
    print.dbg("%s = 0x%04x Configuration acquired", name, node);
    if (strcmp(name, aaTagOwnNid) == 0) {
        data.load()->ownNid = node;
        print.dbg("Own node address set to 0x%x", node);
    } else {
        data.load()->masterNid = node;
        print.dbg("Master node address set to 0x%x", node);
    }
}

} // namespace

void aaTrace::AaTraceRecInitCe()
{
    isDaemon = true;
    if (!aaCreateSharedObject(dataName, sizeof(RecorderData)))
        return print.err("Failed in CreateShmObj name=%s size=%zu", dataName, sizeof(RecorderData));
    if (!aaMapSharedObject(data, dataName) ||
        aaSharedMutexInit(&data.load()->lock, PTHREAD_MUTEX_NORMAL) != 0) {
        print.err("Failed in OpenAndMapShmObj name=%s size=%zu", dataName, sizeof(RecorderData));
        data = nullptr;
        CleanUpShm(dataName);
        return;
    }
    if (!AaConfigTagIsSet(sizeTag))
        return;
    u32 sizeMiB = 0;
    if (const EAaConfigRet result = AaConfigTagGetU32(sizeTag, &sizeMiB))
        print.err("AaConfigTagGetU32 failed tagName=%s ret=%d", sizeTag, result);
    else if (sizeMiB > mostMiB)
        print.err("Attribute tag %s has invalid value=%d, AATRACE_REC_FILE_SIZE_MAX=%d ", sizeTag, sizeMiB,
                  mostMiB);
    else if (sizeMiB)
        createRing(sizeMiB);
}

void aaTrace::AaTraceRecInitEe()
{
    if (!aaMapSharedObject(data, dataName) ||
        (data.load()->ringSize && !aaMapSharedObject(ring, ringName, data.load()->ringSize)))
        return print.err("AaTraceRec init failed: Can not attach to AaTraceRec shared memory");
    if (ring) {
        listen();
        if (isDaemon) // an application may start during a snapshot
            data.load()->state = Recording;
    }
    for (const char* tag : {aaTagOwnNid, aaTagMasterNid})
        AaConfigTagRegister(tag, AaTraceRecConfigListener);
}

u32 AaTraceRecTestabilityStart(u32 sizeMiB)
{
    if (!data || ring || sizeMiB == 0 || sizeMiB > UINT32_MAX >> 20 || !createRing(sizeMiB)) {
        print.err("AaTraceRecTestabilityStart - failed to create ring buffer ringbufsize=%d MB", sizeMiB);
        return 1;
    }
    listen();
    data.load()->state = Recording;
    return 0;
}

void AaTraceRecTestabilityStop(void)
{
    if (!ring)
        return;
    if (const EAaTrblRet result = AaTrblFileUnregister(fileName)) {
        print.err("Failed to unregister file %s to AaTrbl, errno=%d", fileName, result);
        if (result == EAaTrblRet_Locked)
            return; // a snapshot is reading the ring
    }
    for (const u32 event : tracedEvents)
        AaSysComEventListenerMsgRemove(event, AaTraceRecMonFunctionPtr);
    const AaSharedLock lock = lockRing(-1);
    data.load()->state = Stopped;
    UnmapShmObj(ring.exchange(nullptr), std::exchange(data.load()->ringSize, 0));
    CleanUpShm(ringName);
}
