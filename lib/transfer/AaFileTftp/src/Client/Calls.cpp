// The twelve calls of the client. They differ only in their parameters; tags contain the other settings.
#include "AaFormat.h"
#include "Client.h"
#include <ifaddrs.h>
#include <optional>

using namespace tftp;

namespace {

constexpr char portTag[] = "qox.service.aafile.tftp.client.port";
constexpr char blockSizeTag[] = "qox.service.aafile.tftp.client.blocksize";
constexpr char timeoutTag[] = "qox.service.aafile.tftp.client.timeout";
constexpr u32 portFromTag = 70000;

enum class Direction { download, upload };
struct Ends {
    const char* function;
    Direction direction;
    const char *ipAddress, *source, *destination;
};
struct Patience {
    u32 timeout, retries;
};
struct Outputs {
    u32* errorCode;
    char* message;
    u32 size;
};
struct Parameters {
    std::optional<u32> port, blockSize;
    std::optional<Patience> patience;
    std::optional<Outputs> outputs;
};
struct Call : Ends, Parameters {
    bool isUpload() const { return direction == Direction::upload; }
};

bool hasPointers(const Call& call)
{
    for (const auto& [name, text] : {std::pair{"ipAddress", call.ipAddress},
                                     {"srcFileName", call.source},
                                     {"dstFileName", call.destination}})
        if (!text || !*text)
            return print.fail(false, "%s(): string parameter %s is %s!", call.function, name,
                              text ? "empty" : "NULL");
    if (!call.outputs)
        return true;
    if (call.outputs->errorCode)
        *call.outputs->errorCode = 0;
    if (call.outputs->errorCode && call.outputs->message)
        return true;
    return print.fail(false, "%s(): pointer parameter %s is NULL!", call.function,
                      call.outputs->errorCode ? "errorMessage" : "rfc1350ErrorCode");
}

void traceEntry(const Call& call)
{
    const auto shown = [](const char* name, std::optional<u32> value) {
        return value ? aaFormat(", %s = %u", name, *value) : "";
    };
    std::string rest = shown("blksize", call.blockSize);
    if (call.patience)
        rest += shown("timeout", call.patience->timeout) + shown("retries", call.patience->retries);
    if (call.outputs)
        rest += shown("errorMessageSize", call.outputs->size);
    print.dbg(
        "%s(): [ENTRY] ipAddress = <QOXMCU_65>%s</QOXMCU_65>%s, srcFileName = \"%s\", dstFileName = \"%s\"%s",
        call.function, call.ipAddress, shown("serverPort", call.port).c_str(), call.source, call.destination,
        rest.c_str());
}

bool hasSizes(const Call& call)
{
    static constexpr u32 largestMessage = 512;
    if (call.blockSize == 0u || (call.outputs && !call.outputs->size))
        return print.fail(false, "%s(): size parameter %s is 0!", call.function,
                          call.blockSize == 0u ? "blksize" : "errorMessageSize");
    if (!call.outputs)
        return true;
    *call.outputs->message = '\0';
    if (call.outputs->size <= largestMessage)
        return true;
    return print.fail(false, "%s(): value for size parameter %s is too big! (allowed maximum: %u, set: %u)",
                      call.function, "errorMessageSize", largestMessage, call.outputs->size);
}

u32 blockSizeOf(const Call& call)
{
    static constexpr u32 fillsAnEthernetFrame = 1428;
    const u32 size = call.blockSize ? *call.blockSize : aaTransferSetting(blockSizeTag, 0);
    return size ? size : fillsAnEthernetFrame;
}

bool fitsIntoPackets(const Call& call, const ClientTransfer& transfer)
{
    if (!isBlockSize(transfer.blockSize))
        return print.fail(false, "%s(): block size %u is outside the valid range!", call.function,
                          transfer.blockSize);
    const size_t length = std::strlen(transfer.remoteName);
    const size_t room = controlPacketSize - makeRequest(Opcode::Rrq, "", transfer.blockSize).size();
    if (length > room)
        print.err("%s(): file path given with parameter %s is too long! (allowed maximum: %ld, set: %ld)",
                  call.function, call.isUpload() ? "dstFileName" : "srcFileName", long(room), long(length));
    return length <= room;
}

Timing timingOf(const Call& call)
{
    if (call.patience)
        return Timing::perTry(call.patience->timeout, call.patience->retries);
    u32 seconds = call.port ? 0 : 30;
    const EAaConfigRet result = AaConfigTagGetU32(timeoutTag, &seconds);
    if (call.port && !seconds)
        print.dbg("%s(): failed to get value of config tag \"%s\", or timeout set to 0 (configRet=%d, "
                  "timeout=%u). Using timeout of 1 second.",
                  call.function, timeoutTag, int(result), seconds);
    return Timing::split(seconds);
}

u16 portOf(const Call& call)
{
    static constexpr char function[] = "aaFileTftpGet";
    if (call.isUpload()) {
        const u32 port = aaTransferSetting(portTag, defaultPort);
        return isPort(port) ? u16(port) : defaultPort;
    }
    u32 port = call.port.value_or(portFromTag);
    if (port != portFromTag) {
        print.inf("%s(): targetPort=%u was requested.", function, port);
    } else if (const EAaConfigRet result = AaConfigTagGetU32(portTag, &port)) {
        print.inf("%s(): AaConfigTagGetU32() failed to get the value of tag \"%s\"! (configRet=%d) Default "
                  "port %u will be used.",
                  function, portTag, int(result), defaultPort);
        return defaultPort;
    } else {
        print.dbg("%s(): AaConfigTagGetU32() got targetPort=%d (configRet=%d)", function, int(port),
                  int(result));
    }
    if (isPort(port))
        return u16(port);
    print.inf("%s(): targetPort=%u is outside valid range [1,65535]! Default port %u will be used.", function,
              port, defaultPort);
    return defaultPort;
}

bool isOwnHost(u32 host)
{
    ifaddrs* first = nullptr;
    if (getifaddrs(&first))
        return host == INADDR_LOOPBACK;
    const std::unique_ptr<ifaddrs, void (*)(ifaddrs*)> list(first, freeifaddrs);
    for (const ifaddrs* each = first; each; each = each->ifa_next)
        if (each->ifa_addr && each->ifa_addr->sa_family == AF_INET &&
            Address::of(aaLoad<sockaddr_in>(each->ifa_addr)).host == host)
            return true;
    return false;
}

// Whether source and destination are the same file of this node. The receiving side would empty it before the
// other one reads it.
bool goesOntoItself(const ClientTransfer& transfer)
{
    const u32 port = aaTransferSetting(serverPortTag, 0);
    return transfer.server.port == (isPort(port) ? port : defaultPort) &&
           aaFileIsSameFile(transfer.remoteName, transfer.localPath) && isOwnHost(transfer.server.host);
}

void tellFailure(const Call& call, EAaFileTftpRet result)
{
    const char *file = call.source, *server = call.ipAddress;
    if (!call.port)
        print.err(
            "%s(): failed for file %s with server <QOXMCU_65>%s</QOXMCU_65> (error code: %d; reason: \"%s\")",
            call.function, file, server, result, nameOf(result));
    else if (!call.patience)
        print.err("%s(): failed for file \"%s\" with server <QOXMCU_65>%s</QOXMCU_65> on serverPort=%u! "
                  "(reason: \"%s\", rc=%d)",
                  call.function, file, server, *call.port, nameOf(result), result);
    else
        print.err("%s(): failed for file \"%s\" with server <QOXMCU_65>%s</QOXMCU_65> on serverPort=%u, "
                  "timeout=%u and retries=%u! (reason: \"%s\", rc=%d)",
                  call.function, file, server, *call.port, call.patience->timeout, call.patience->retries,
                  nameOf(result), result);
}

EAaFileTftpRet checkAndTransfer(const Call& call, ClientTransfer& transfer)
{
    if (!hasPointers(call))
        return EAaFileTftpRet_UndefinedError;
    traceEntry(call);
    if (!hasSizes(call))
        return EAaFileTftpRet_UndefinedError;
    // This comes before the request, because the request already destroys the old file on the server.
    if (call.isUpload() && (!AaFileExists(call.source) || aaFileIsSpecial(call.source)))
        return print.fail(EAaFileTftpRet_ReadError, "%s(): file %s given with parameter %s does not exist!",
                          call.function, call.source, "srcFileName");
    const u32 host = parseHost(call.ipAddress);
    if (host == INADDR_ANY || host == INADDR_NONE)
        return print.fail(EAaFileTftpRet_UndefinedError,
                          "%s(): IP address %s given with parameter %s is invalid!", call.function,
                          call.ipAddress, "ipAddress");
    transfer.remoteName = call.isUpload() ? call.destination : call.source;
    transfer.localPath = call.isUpload() ? call.source : call.destination;
    transfer.blockSize = blockSizeOf(call);
    if (!fitsIntoPackets(call, transfer))
        return EAaFileTftpRet_UndefinedError;
    transfer.timing = timingOf(call);
    transfer.server = {host, portOf(call)};
    if (goesOntoItself(transfer))
        return print.fail(EAaFileTftpRet_WriteError,
                          "%s(): It is not allowed to copy a file to itself! (src=\"%s\", dest=\"%s\")",
                          call.function, call.source, call.destination);

    const EAaFileTftpRet result = call.isUpload() ? aaFileTftpPut(transfer) : aaFileTftpGet(transfer);
    if (result)
        tellFailure(call, result);
    if (call.outputs) {
        *call.outputs->errorCode = u32(transfer.error);
        aaCopyText(call.outputs->message, call.outputs->size, transfer.errorText.c_str());
    }
    return result;
}

EAaFileTftpRet run(const Ends& ends, const Parameters& parameters = {})
{
    const Call call{ends, parameters};
    ClientTransfer transfer{};
    const EAaFileTftpRet result = checkAndTransfer(call, transfer);
    if (!AaConfigRadGetValue(print.featureId))
        return result;
    AaFilePrintCallstack(EAaSysLogSeverityLevel_Dbg, print.featureId, call.function);
    if (const auto& outputs = call.outputs)
        print.dbg("%s(): [EXIT] AaFile TFTP return code: '%s' (%d), rfc1350ErrorCode: '%s' (%d), "
                  "errorMessage: '%s'",
                  call.function, nameOf(result), result,
                  outputs->errorCode ? nameOf(transfer.error) : "Pointer is NULL",
                  outputs->errorCode ? int(transfer.error) : -1,
                  outputs->message ? transfer.errorText.c_str() : "Pointer is NULL");
    else
        print.dbg(call.port ? "%s(): [EXIT] AaFile TFTP return code: \"%s\" (rc=%d)"
                            : "%s(): [EXIT] AaFile TFTP return code: '%s' (%d)",
                  call.function, nameOf(result), result);
    return result;
}

} // namespace

EAaFileTftpRet AaFileTftpGet(const char* ipAddress, const char* srcFileName, const char* dstFileName)
{
    return run({__func__, Direction::download, ipAddress, srcFileName, dstFileName});
}

EAaFileTftpRet AaFileTftpGet2(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                              u32* rfc1350ErrorCode, char* errorMessage, u32 errorMessageSize)
{
    return run({__func__, Direction::download, ipAddress, srcFileName, dstFileName},
               {.outputs = Outputs{rfc1350ErrorCode, errorMessage, errorMessageSize}});
}

EAaFileTftpRet AaFileTftpGetExt(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                                u32 timeout, u32 retries)
{
    return run({__func__, Direction::download, ipAddress, srcFileName, dstFileName},
               {.patience = Patience{timeout, retries}});
}

EAaFileTftpRet AaFileTftpGetExt2(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                                 u32 timeout, u32 retries, u32* rfc1350ErrorCode, char* errorMessage,
                                 u32 errorMessageSize)
{
    return run({__func__, Direction::download, ipAddress, srcFileName, dstFileName},
               {.patience = Patience{timeout, retries},
                .outputs = Outputs{rfc1350ErrorCode, errorMessage, errorMessageSize}});
}

EAaFileTftpRet AaFileTftpGetExt3(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                                 u32 blksize, u32 timeout, u32 retries, u32* rfc1350ErrorCode,
                                 char* errorMessage, u32 errorMessageSize)
{
    return run({__func__, Direction::download, ipAddress, srcFileName, dstFileName},
               {.blockSize = blksize,
                .patience = Patience{timeout, retries},
                .outputs = Outputs{rfc1350ErrorCode, errorMessage, errorMessageSize}});
}

EAaFileTftpRet AaFileTftpGetWithPort(const char* ipAddress, u32 serverPort, const char* srcFileName,
                                     const char* dstFileName)
{
    return run({__func__, Direction::download, ipAddress, srcFileName, dstFileName}, {.port = serverPort});
}

EAaFileTftpRet AaFileTftpGetWithPortExt(const char* ipAddress, u32 serverPort, const char* srcFileName,
                                        const char* dstFileName, u32 timeout, u32 retries)
{
    return run({__func__, Direction::download, ipAddress, srcFileName, dstFileName},
               {.port = serverPort, .patience = Patience{timeout, retries}});
}

EAaFileTftpRet AaFileTftpPut(const char* ipAddress, const char* srcFileName, const char* dstFileName)
{
    return run({__func__, Direction::upload, ipAddress, srcFileName, dstFileName});
}

EAaFileTftpRet AaFileTftpPut2(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                              u32* rfc1350ErrorCode, char* errorMessage, u32 errorMessageSize)
{
    return run({__func__, Direction::upload, ipAddress, srcFileName, dstFileName},
               {.outputs = Outputs{rfc1350ErrorCode, errorMessage, errorMessageSize}});
}

EAaFileTftpRet AaFileTftpPutExt(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                                u32 timeout, u32 retries)
{
    return run({__func__, Direction::upload, ipAddress, srcFileName, dstFileName},
               {.patience = Patience{timeout, retries}});
}

EAaFileTftpRet AaFileTftpPutExt2(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                                 u32 timeout, u32 retries, u32* rfc1350ErrorCode, char* errorMessage,
                                 u32 errorMessageSize)
{
    return run({__func__, Direction::upload, ipAddress, srcFileName, dstFileName},
               {.patience = Patience{timeout, retries},
                .outputs = Outputs{rfc1350ErrorCode, errorMessage, errorMessageSize}});
}

EAaFileTftpRet AaFileTftpPutExt3(const char* ipAddress, const char* srcFileName, const char* dstFileName,
                                 u32 blksize, u32 timeout, u32 retries, u32* rfc1350ErrorCode,
                                 char* errorMessage, u32 errorMessageSize)
{
    return run({__func__, Direction::upload, ipAddress, srcFileName, dstFileName},
               {.blockSize = blksize,
                .patience = Patience{timeout, retries},
                .outputs = Outputs{rfc1350ErrorCode, errorMessage, errorMessageSize}});
}
