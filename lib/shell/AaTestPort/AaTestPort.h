/* Connects a test host to a node's messages by TCP. */
#ifndef AA_TEST_PORT_H
#define AA_TEST_PORT_H

#include "AaBase.h"

typedef enum EAaTestPortRet {
    EAaTestPortRet_Ok = 0,
    EAaTestPortRet_Error = 1,
    EAaTestPortRet_InvalidParameter = 2,
    EAaTestPortRet_Rejected = 3 /* the name is taken, or there are too many instances */
} EAaTestPortRet;

/* A server serves one tool at a time. The stream is whole messages: a 16-byte big-endian header and the
   payload. What the tool sends enters the node with cpid as sender; what is sent to cpid goes to the tool.
   There is no login. Tools are accepted only after AaTestPortStart. The priorities are 0 to 31, 0 most
   urgent; with others, each connection is closed at once. Returns NULL after a failure. */
typedef void* TAaTestPortInstance;
AA_API TAaTestPortInstance AaTestPortCreateTcp(const char* name, u32 cpid, u32 port, u32 priorityRx,
                                               u32 priorityTx);
/* Like AaTestPortCreateTcp, with an outgoing buffer of up to 2048000 bytes. */
AA_API TAaTestPortInstance AaTestPortCreateTcpLargeBuffer(const char* name, u32 cpid, u32 port,
                                                          u32 priorityRx, u32 priorityTx, u32 bufferSize);
AA_API EAaTestPortRet AaTestPortStart(TAaTestPortInstance instance);
AA_API EAaTestPortRet AaTestPortHalt(TAaTestPortInstance instance); /* a connected tool stays connected */
/* The connection, the port and the name become free shortly after the call. */
AA_API EAaTestPortRet AaTestPortDelete(TAaTestPortInstance instance);
AA_API EAaTestPortRet AaTestPortStop(TAaTestPortInstance instance); /* deletes, too; fails only for NULL */

/* Sets the tool's own stream format for future connections. Has no effect, but returns Ok, while the R&D
   parameter "AaTestPortServerEnableMorekParser" is 0. receive gets the bytes as they arrive. transmit writes
   one message to a piece from AaTestPortParserAllocTx; it must not free the message. Both return 0. reset is
   called when receive has failed, and at the start and the end of a connection. */
typedef i64 (*TAaTestPortParserRx)(void* context, u32 length, const void* bytes);
typedef i64 (*TAaTestPortParserTx)(void* context, void** message);
typedef void (*TAaTestPortParserReset)(void* context);
AA_API EAaTestPortRet AaTestPortParserSetup(TAaTestPortInstance instance, void* context,
                                            TAaTestPortParserRx receive, TAaTestPortParserTx transmit,
                                            TAaTestPortParserReset reset);
AA_API void* AaTestPortParserAllocTx(TAaTestPortInstance instance, u32 size); /* returns NULL without room */

/* A client keeps a connection to a remote server and streams the payloads of messages sent to *cpid. If
   statusReceiver is not 0, it gets AATESTPORT_CLIENT_STATUS_IND_MSG. */
typedef enum EAaTestPortIpVersion {
    EAaTestPortIpVersion_4 = 1,
    EAaTestPortIpVersion_6 = 2
} EAaTestPortIpVersion;
typedef struct SAaTestPortClientSockOpts {
    u32 tcpMaxSegSize; /* 0: the system's default; otherwise at least 88 */
} SAaTestPortClientSockOpts;
AA_API void AaTestPortClientSockOptsInit(SAaTestPortClientSockOpts* options);
AA_API EAaTestPortRet AaTestPortClientCreate(const char* name, u16* cpid, u32 ipVersion, u32 localPort,
                                             const char* localIp, u32 remotePort, const char* remoteIp,
                                             u32 statusReceiver, SAaTestPortClientSockOpts options);
AA_API EAaTestPortRet AaTestPortCreateTraceTcpClientExt(const char* name, u16* cpid, u32 ipVersion,
                                                        u32 localPort, const char* localIp, u32 remotePort,
                                                        const char* remoteIp, u32 statusReceiver);
/* Only a started client reports that it is connected. A halted one still streams. */
AA_API EAaTestPortRet AaTestPortStartTraceTcpClientExt(const char* name);
AA_API EAaTestPortRet AaTestPortHaltTraceTcpClientExt(const char* name);
AA_API EAaTestPortRet AaTestPortDeleteTraceTcpClientExt(const char* name);
AA_API u32 aaTestPortIsClientUsedExt(const char* name);
AA_API u32 aaTestPortIsClientActiveExt(const char* name);
AA_API u32 aaTestPortIsClientDeletedExt(const char* name);

/* For a program that reads a stream of whole messages from its own socket. The messages enter the node like
   those of a tool, with cpid as sender. Fill the record with zeros, then set name and cpid. */
typedef struct SAaTestPortSysComParser {
    void* state;
} SAaTestPortSysComParser;
typedef struct AaTestPortClientConnection {
    char name[32];
    u16 cpid;
    SAaTestPortSysComParser parser;
} AaTestPortClientConnection;
/* Returns 0, or -1 after an invalid header; then the rest of the bytes is dropped. */
AA_API i64 aaTestPortClientSysComRx(AaTestPortClientConnection* connection, u32 length, const void* bytes);
/* Drops an incomplete message and frees the parser's memory. Call it after an error and at the stream's
   end. */
AA_API void aaTestPortClientSysComReset(SAaTestPortSysComParser* parser);

typedef enum EAaTestPortInstanceType {
    EAaTestPortInstanceType_Server = 0,
    EAaTestPortInstanceType_Client = 1
} EAaTestPortInstanceType;
/* Returns the number on the whole node, or -1 after a failure. */
AA_API i32 aaTestPortGetInstanceCount(u32 type);

/* Start and stop; only the start-up service calls these. */
AA_API u64 AaTestPortInitCe(void);
AA_API void AaTestPortClientAddShellCommands(void);
AA_API void AaTestPortServerAddShellCommands(void);

#endif
