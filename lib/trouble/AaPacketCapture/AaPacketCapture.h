/* Captures network packets into a file, or as a live stream to a TCP receiver. The daemon does the work once
   the tag "qox.service.aapacketcapture.service_enabled" is 1. Snapshots include the files.

   A start returns at once with the capture's id. The callback, which must not be NULL, then gets the statuses
   in its own EU: first ConnectionInProgress (live only) and StartSuccess, then one final status. */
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

/* 0 means no limit, and so does a count or size with the top bit set. A capture also ends, with
   CaptureFailure, when less than 4 MiB of its volume are free. */
typedef struct SAaPacketCaptureLimits {
    u32 numOfPacketsToCapture;
    u32 captureFileSizeBytes;
    u32 captureTimeSec;
} SAaPacketCaptureLimits;

/* All 0, unless the capture ended after its number of packets. */
typedef struct SAaPacketCaptureStatistics {
    u64 receivedPackets;
    u64 droppedPackets;
    u64 interfaceDroppedPackets;
} SAaPacketCaptureStatistics;

typedef void (*TAaPacketCaptureResultCb)(u32 captureId, EAaPacketCaptureStatus status,
                                         SAaPacketCaptureStatistics statistics);

/* Return Ok or InitializationFailure. An interface has at most 19 characters, a filter 149, an address 45
   (IPv4 or IPv6, no host name). */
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
/* Stops a capture of this process; its callback gets the final status. Returns Ok (also when the capture has
   already ended), UnknownCaptureId, or InitializationFailure when the request could not be sent. Packets of
   the last second before the stop may be missing, because the kernel delivers packets up to a second late. */
AA_API EAaPacketCaptureStatus AaPacketCaptureStop(u32 captureId);

/* Only the start-up service calls these. */
AA_API void AaPacketCaptureInit(void);
AA_API i32 AaPacketCaptureAddShellCommands(void);

#endif
