/*
 * Turns codes, addresses and times into the forms that the TFTP service works with: names and
 * address text for the log, and wait times in milliseconds with a number of resends. Nothing here
 * keeps state, and the nameOf functions share one bounded lookup.
 */
#include "Common.h"
#include "AaFormat.h"
#include <arpa/inet.h>
#include <climits>

// The entries follow the order of the enum values. The extra last one catches all codes beyond
// them: error 42 ends up at index 9.
const char* const tftpRCTable[] = {"Undefined",  "FileNotFound",           "AccessViolation",   "DiskFull",
                                   "IllegalOp",  "UnknownTransferID",      "FileAlreadyExists", "NoSuchUser",
                                   "RejectOAck", "invalid TFTP error code"};
const char* const aaFileTftpRCTable[] = {"NoError", "ReadError",      "WriteError",
                                         "Timeout", "UndefinedError", "invalid AaFile TFTP return code"};
const char* const aaFileTftpInternalRCTable[] = {"Ok",
                                                 "Timeout",
                                                 "LocalError",
                                                 "LocalCommError",
                                                 "RemoteCommError",
                                                 "ControlTaskError",
                                                 "invalid AaFile internal TFTP return code"};

namespace tftp {

static const char* lookUp(std::span<const char* const> table, size_t index)
{
    return table[std::min(index, table.size() - 1)];
}

const char* nameOf(Error error)
{
    return lookUp(tftpRCTable, size_t(error));
}

const char* nameOf(Outcome outcome)
{
    return lookUp(aaFileTftpInternalRCTable, size_t(outcome));
}

const char* nameOf(EAaFileTftpRet result)
{
    return lookUp(aaFileTftpRCTable, result);
}

std::string Address::text() const
{
    char dotted[INET_ADDRSTRLEN];
    const in_addr address = native().sin_addr;
    inet_ntop(AF_INET, &address, dotted, sizeof dotted);
    return port ? aaFormat("<QOXMCU_65>%s:%d</QOXMCU_65>", dotted, port)
                : aaFormat("<QOXMCU_65>%s</QOXMCU_65>", dotted);
}

u32 parseHost(const char* text)
{
    return ntohl(inet_addr(text));
}

// The product is formed in 64 bits and capped, as 3,000,000 s is more milliseconds than an int can
// hold.
Timing Timing::perTry(u32 seconds, u32 resends)
{
    return {int(std::min<u64>(u64(seconds) * 1000, INT_MAX)), resends};
}

// 25 s gives 2 tries of 12500 ms, so 1 resend. 0 counts as 1 s and gives a single try.
Timing Timing::split(u32 seconds)
{
    seconds = std::max(seconds, 1u);
    const u32 tries = std::max(seconds / 10, 1u);
    return {int(u64(seconds) * 1000 / tries), tries - 1};
}

} // namespace tftp
