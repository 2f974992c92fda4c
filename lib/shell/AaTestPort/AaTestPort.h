/* Lets a test host take part in the messages of a node, by TCP. */
#ifndef AA_TEST_PORT_H
#define AA_TEST_PORT_H

#include "AaBase.h"

typedef enum EAaTestPortRet {
    EAaTestPortRet_Ok = 0,
    EAaTestPortRet_Error = 1,
    EAaTestPortRet_InvalidParameter = 2,
    EAaTestPortRet_Rejected = 3 /* the name is taken, or there are too many */
} EAaTestPortRet;

/* A server takes one tool at a time. The stream is whole messages, each its 16-byte big-endian header and its
   payload: what the tool sends enters the node with cpid as sender, what is sent to cpid goes to the tool.
   There is no login. A new server listens, but accepts only once it is started. NULL after a failure. */
typedef void* TAaTestPortInstance;
AA_API TAaTestPortInstance AaTestPortCreateTcp(const char* name, u32 cpid, u32 port, u32 priorityRx,
                                               u32 priorityTx);
/* With an outgoing buffer of up to 2048000 bytes. */
AA_API TAaTestPortInstance AaTestPortCreateTcpLargeBuffer(const char* name, u32 cpid, u32 port,
                                                          u32 priorityRx, u32 priorityTx, u32 bufferSize);
AA_API EAaTestPortRet AaTestPortStart(TAaTestPortInstance instance);
AA_API EAaTestPortRet AaTestPortHalt(TAaTestPortInstance instance); /* a tool that is connected stays so */
/* Connection, port and name are given up shortly after the call. */
AA_API EAaTestPortRet AaTestPortDelete(TAaTestPortInstance instance);
AA_API EAaTestPortRet AaTestPortStop(TAaTestPortInstance instance); /* the same; fails for NULL only */

/* A stream format of the tool's own, for the connections from now on. Receive takes bytes as they come; after
   a result other than 0, and at both ends of a connection, reset is called. Transmit writes a message, which
   stays the caller's, to one piece from AaTestPortParserAllocTx and gives 0. */
typedef i64 (*TAaTestPortParserRx)(void* context, u32 length, const void* bytes);
typedef i64 (*TAaTestPortParserTx)(void* context, void** message);
typedef void (*TAaTestPortParserReset)(void* context);
AA_API EAaTestPortRet AaTestPortParserSetup(TAaTestPortInstance instance, void* context,
                                            TAaTestPortParserRx receive, TAaTestPortParserTx transmit,
                                            TAaTestPortParserReset reset);
AA_API void* AaTestPortParserAllocTx(TAaTestPortInstance instance, u32 size); /* NULL: no room */

/* A client keeps a connection to a remote server up and streams to it the payloads of what is sent to *cpid.
   A statusReceiver other than 0 gets AATESTPORT_CLIENT_STATUS_IND_MSG. */
typedef enum EAaTestPortIpVersion {
    EAaTestPortIpVersion_4 = 1,
    EAaTestPortIpVersion_6 = 2
} EAaTestPortIpVersion;
typedef struct SAaTestPortClientSockOpts {
    u32 tcpMaxSegSize; /* 0: not set; else at least 88 */
} SAaTestPortClientSockOpts;
AA_API void AaTestPortClientSockOptsInit(SAaTestPortClientSockOpts* options);
AA_API EAaTestPortRet AaTestPortClientCreate(const char* name, u16* cpid, u32 ipVersion, u32 localPort,
                                             const char* localIp, u32 remotePort, const char* remoteIp,
                                             u32 statusReceiver, SAaTestPortClientSockOpts options);
AA_API EAaTestPortRet AaTestPortCreateTraceTcpClientExt(const char* name, u16* cpid, u32 ipVersion,
                                                        u32 localPort, const char* localIp, u32 remotePort,
                                                        const char* remoteIp, u32 statusReceiver);
/* Only a started client reports that it is connected; a halted one streams all the same. */
AA_API EAaTestPortRet AaTestPortStartTraceTcpClientExt(const char* name);
AA_API EAaTestPortRet AaTestPortHaltTraceTcpClientExt(const char* name);
AA_API EAaTestPortRet AaTestPortDeleteTraceTcpClientExt(const char* name);
AA_API u32 aaTestPortIsClientUsedExt(const char* name);
AA_API u32 aaTestPortIsClientActiveExt(const char* name);
AA_API u32 aaTestPortIsClientDeletedExt(const char* name);

/* For a program that reads a stream of whole messages from a socket of its own: they enter the node as a
   tool's do, with cpid as sender. The record starts as zeros but for name and cpid. */
typedef struct SAaTestPortSysComParser {
    void* state;
} SAaTestPortSysComParser;
typedef struct AaTestPortClientConnection {
    char name[32];
    u16 cpid;
    SAaTestPortSysComParser parser;
} AaTestPortClientConnection;
/* 0, or -1 at a header that is none: the rest of the bytes is dropped. */
AA_API i64 aaTestPortClientSysComRx(AaTestPortClientConnection* connection, u32 length, const void* bytes);
/* After an error and at the stream's end: forgets what is unfinished, and frees all that the parser holds. */
AA_API void aaTestPortClientSysComReset(SAaTestPortSysComParser* parser);

typedef enum EAaTestPortInstanceType {
    EAaTestPortInstanceType_Server = 0,
    EAaTestPortInstanceType_Client = 1
} EAaTestPortInstanceType;
/* Of the whole node; -1 after a failure. */
AA_API i32 aaTestPortGetInstanceCount(u32 type);

/* Start and stop, called by the start-up service only. */
AA_API u64 AaTestPortInitCe(void);
AA_API void AaTestPortClientAddShellCommands(void);
AA_API void AaTestPortServerAddShellCommands(void);

#endif
