/* Captures network packets into a file, or as a live stream to a TCP receiver. The daemon does the work once
   the tag "qox.service.aapacketcapture.service_enabled" is 1; snapshots take the files along.

   A start returns at once with the capture's id. What becomes of it reaches the callback, in an EU of its
   own: ConnectionInProgress (live only) and StartSuccess, then one other status, which is the last. */
#ifndef AA_PACKET_CAPTURE_H
#define AA_PACKET_CAPTURE_H

#include "AaBase.h"

typedef enum EAaPacketCaptureStatus {
    EAaPacketCaptureStatus_Ok = 0,
    EAaPacketCaptureStatus_StartSuccess = 1,
    EAaPacketCaptureStatus_CaptureSuccess = 2,
    EAaPacketCaptureStatus_CaptureFailure = 3,
    EAaPacketCaptureStatus_InitializationFailure = 4,
    EAaPacketCaptureStatus_PcapCreateFailed = 5,
    EAaPacketCaptureStatus_ApplyFilterFailed = 6,
    EAaPacketCaptureStatus_DumpFileOpenFailed = 7,
    EAaPacketCaptureStatus_StatsCollectionFailed = 8,
    EAaPacketCaptureStatus_UnknownCaptureId = 9,
    EAaPacketCaptureStatus_OperationNotSupported = 10,
    EAaPacketCaptureStatus_Undefined = 11,
    EAaPacketCaptureStatus_ConnectionInProgress = 12,
    EAaPacketCaptureStatus_SocketCreationFailed = 13,
    EAaPacketCaptureStatus_BadAddress = 14,
    EAaPacketCaptureStatus_ConnectionFailed = 15,
    EAaPacketCaptureStatus_StreamOpenFailed = 16,
    EAaPacketCaptureStatus_DumpStreamOpenFailed = 17
} EAaPacketCaptureStatus;

typedef u32 EAaPacketCaptureProtocol;
enum {
    EAaPacketCaptureProtocol_Sctp = 0,
    EAaPacketCaptureProtocol_Tcp = 1,
    EAaPacketCaptureProtocol_Udp = 2,
    EAaPacketCaptureProtocol_Udpcp = 3 /* captured as UDP */
};

/* 0 is no limit, and so is a count or size with the top bit set. A file also ends, with CaptureFailure, when
   its volume has less than 4 MiB left. */
typedef struct SAaPacketCaptureLimits {
    u32 numOfPacketsToCapture;
    u32 captureFileSizeBytes;
    u32 captureTimeSec;
} SAaPacketCaptureLimits;

/* All 0 unless the capture ended by its number of packets. */
typedef struct SAaPacketCaptureStatistics {
    u64 receivedPackets;
    u64 droppedPackets;
    u64 interfaceDroppedPackets;
} SAaPacketCaptureStatistics;

typedef void (*TAaPacketCaptureResultCb)(u32 captureId, EAaPacketCaptureStatus status,
                                         SAaPacketCaptureStatistics statistics);

/* Ok or InitializationFailure. An interface has at most 19 characters, a filter 149, an address (IPv4 or
   IPv6, no host name) 45. */
AA_API EAaPacketCaptureStatus AaPacketCaptureStartWithSimpleFilter(const char* interface, u16 port,
                                                                   EAaPacketCaptureProtocol protocol,
                                                                   SAaPacketCaptureLimits limits,
                                                                   TAaPacketCaptureResultCb callback,
                                                                   u32* captureId);
AA_API EAaPacketCaptureStatus AaPacketCaptureStartWithComplexFilter(const char* interface, const char* filter,
                                                                    SAaPacketCaptureLimits limits,
                                                                    TAaPacketCaptureResultCb callback,
                                                                    u32* captureId);
AA_API EAaPacketCaptureStatus AaPacketCaptureStartLiveCapture(const char* interface, const char* sinkAddress,
                                                              u16 sinkPort, TAaPacketCaptureResultCb callback,
                                                              u32* captureId);
/* For captures that this process started; the end arrives through their callback. Ok (also when it has ended
   already), UnknownCaptureId, or InitializationFailure when the order could not be sent. */
AA_API EAaPacketCaptureStatus AaPacketCaptureStop(u32 captureId);

/* Called by the start-up service only. */
AA_API void AaPacketCaptureInit(void);
AA_API i32 AaPacketCaptureAddShellCommands(void);

#endif
