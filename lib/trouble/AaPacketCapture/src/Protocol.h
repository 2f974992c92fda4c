// Shared by callers and the daemon's controller, within one node: the id counter and the messages.
#pragma once
#include "AaFeaturePrint.h"
#include "AaPacketCapture.h"
#include "AaSysCom.h"
#include "AaSysComImpostor.h"
#include <atomic>
#include <string>

#define AAPACKETCAPTURE_CPID aaSysComPacketCaptureCpid
#define AAPACKETCAPTURE_START_SIMPLE_CAPTURE_REQ_MSG 0x141B
#define AAPACKETCAPTURE_START_COMPLEX_CAPTURE_REQ_MSG 0x141C
#define AAPACKETCAPTURE_STOP_CAPTURE_IND_MSG 0x141D /* u32: the capture's id */
#define AAPACKETCAPTURE_CALLBACK_TRIGGER_IND_MSG 0x141E
#define AAPACKETCAPTURE_START_LIVE_CAPTURE_REQ_MSG 0x154E

struct SAaPacketCaptureStartSimpleCapture {
    static constexpr u16 id = AAPACKETCAPTURE_START_SIMPLE_CAPTURE_REQ_MSG;
    char interface[20];
    char euName[20];
    u32 captureId;
    u16 port;
    u16 padding;
    EAaPacketCaptureProtocol protocol;
    SAaPacketCaptureLimits limits;
};
static_assert(sizeof(SAaPacketCaptureStartSimpleCapture) == 64 &&
              offsetof(SAaPacketCaptureStartSimpleCapture, protocol) == 48);

struct SAaPacketCaptureStartComplexCapture {
    static constexpr u16 id = AAPACKETCAPTURE_START_COMPLEX_CAPTURE_REQ_MSG;
    char interface[20];
    char filter[150];
    char euName[20];
    u16 padding;
    u32 captureId;
    SAaPacketCaptureLimits limits;
};
static_assert(sizeof(SAaPacketCaptureStartComplexCapture) == 208 &&
              offsetof(SAaPacketCaptureStartComplexCapture, captureId) == 192);

struct SAaPacketCaptureStartLiveCapture {
    static constexpr u16 id = AAPACKETCAPTURE_START_LIVE_CAPTURE_REQ_MSG;
    char interface[20];
    char euName[20];
    char sinkAddress[46];
    u16 sinkPort;
    u32 captureId;
    SAaPacketCaptureLimits limits;
};
static_assert(sizeof(SAaPacketCaptureStartLiveCapture) == 104 &&
              offsetof(SAaPacketCaptureStartLiveCapture, sinkPort) == 86);

struct SAaPacketCaptureCallbackTrigger {
    u32 captureId;
    u32 status;
    SAaPacketCaptureStatistics statistics;
};
static_assert(sizeof(SAaPacketCaptureCallbackTrigger) == 32);

namespace AaPacketCapture {

constexpr AaFeaturePrint print{aaRadKey("AaPacketCapture")};
constexpr u32 euStackSize = 4096;
constexpr TAaProEuPriority euPriority = 12;

// The last capture id of the node, in a shared object that the controller creates.
using Counter = std::atomic<u32>;
constexpr char counterName[] = "AaPacketCapture";
static_assert(sizeof(Counter) == 4);
// Returns NULL until the controller runs. It starts when the tag is 1.
Counter* InitSharedMem();
constexpr char enabledTag[] = "qox.service.aapacketcapture.service_enabled";

std::string dumpFolder(); // the folder of the capture files, with a '/' at its end

inline TAaSysComSicad controllerAddress()
{
    return AaSysComSicadGet(AAPACKETCAPTURE_CPID, AaSysComGetOwnNid());
}

inline constexpr const char* statusToStr[] = {
    "EAaPacketCaptureStatus_Ok",
    "EAaPacketCaptureStatus_StartSuccess",
    "EAaPacketCaptureStatus_CaptureSuccess",
    "EAaPacketCaptureStatus_CaptureFailure",
    "EAaPacketCaptureStatus_InitializationFailure",
    "EAaPacketCaptureStatus_PcapCreateFailed",
    "EAaPacketCaptureStatus_ApplyFilterFailed",
    "EAaPacketCaptureStatus_DumpFileOpenFailed",
    "EAaPacketCaptureStatus_StatsCollectionFailed",
    "EAaPacketCaptureStatus_UnknownCaptureId",
    "EAaPacketCaptureStatus_OperationNotSupported",
    "EAaPacketCaptureStatus_Undefined",
    "EAaPacketCaptureStatus_ConnectionInProgress",
    "EAaPacketCaptureStatus_SocketCreationFailed",
    "EAaPacketCaptureStatus_BadAddress",
    "EAaPacketCaptureStatus_ConnectionFailed",
    "EAaPacketCaptureStatus_StreamOpenFailed",
    "EAaPacketCaptureStatus_DumpStreamOpenFailed",
};

constexpr bool isFinal(EAaPacketCaptureStatus status)
{
    return status != EAaPacketCaptureStatus_Ok && status != EAaPacketCaptureStatus_StartSuccess &&
           status != EAaPacketCaptureStatus_ConnectionInProgress;
}

// Returns the address in the form that goes before ":port".
inline std::string FormatAddress(const std::string& address)
{
    return address.find(':') == address.npos ? address : "[" + address + "]";
}

} // namespace AaPacketCapture
