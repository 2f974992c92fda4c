/*
 * Turns the server's configuration tags into decisions. The address is determined once, when the
 * control task starts. The whitelist and then the block size are evaluated for new requests, and
 * their tags are read during the call, as no state is kept here.
 */
#include "Settings.h"
#include "AaTagValues.h"
#include <sstream>

namespace tftp {

std::optional<Address> publishServerAddress()
{
    static constexpr char function[] = "aaTFTPTask";
    static constexpr char addressTag[] = "qox.service.aafile.tftp.server.ipaddress";
    const u32 port = aaTransferSetting(serverPortTag, 0);
    if (AaConfigTagPublicSetU32(serverPortTag, port))
        print.err("%s(): could not set config tag %s to %u!", function, serverPortTag, port);
    Address address{INADDR_ANY, isPort(port) ? u16(port) : defaultPort};
    EAaConfigRet unread;
    // If the host can't be read, INADDR_ANY remains, and the server listens on all addresses.
    if (const std::string host = aaTagText(addressTag, &unread).value_or(""); !unread) {
        if (host.empty() || host.size() >= INET_ADDRSTRLEN)
            return std::nullopt;
        address.host = parseHost(host.c_str());
        if (AaConfigTagPublicSetString(addressTag, host.c_str(), u32(host.size() + 1)))
            print.err("%s(): could not set config tag %s to <QOXMCU_65>%s</QOXMCU_65>!", function, addressTag,
                      host.c_str());
    }
    return address;
}

bool isOnWhitelist(Opcode request, u32 host, const std::string& file)
{
    const bool reads = request == Opcode::Rrq;
    const char* function = reads ? "AaFileTftpWhitelistMatchGet" : "AaFileTftpWhitelistMatchPut";
    if (host == INADDR_LOOPBACK) {
        print.dbg("%s(): local address is always enabled", function);
        return true;
    }
    const char* tag =
        reads ? "qox.service.aafile.tftp.server.getwhitelist" : "qox.service.aafile.tftp.server.putwhitelist";
    EAaConfigRet unread;
    const std::string list = aaTagText(tag, &unread).value_or("");
    // An unread tag differs from an empty one: a list that was read but has no entries admits
    // nobody but 127.0.0.1.
    if (unread) {
        const bool isForAll = reads && !aaFileIsEncrypted(file.c_str());
        if (isForAll)
            print.dbg("%s(): config tag for getwhitelist not set -> all addresses enabled", function);
        return isForAll;
    }
    if (list.size() + 1 >= AACONFIG_TAG_VALUE_SIZE) // the tag may have cut the list
        return false;
    std::istringstream words(list);
    for (std::string word; words >> word;) {
        if (word == "any") {
            print.dbg("%s(): whitelist has been disabled.", function);
            return true;
        }
        const u32 listed = parseHost(word.c_str());
        print.dbg("%s(): found address <QOXMCU_65>%.8X</QOXMCU_65> on whitelist.", function, listed);
        if (listed == host)
            return true;
    }
    return false;
}

u32 aaFileTftpServerGetBlockSize(Packet request, Address client)
{
    const u32 size = request.blockSize();
    if (!size)
        return defaultBlockSize;
    if (aaTransferSetting("qox.service.aafile.tftp.server.rfc2348.disabled", 0)) {
        TFTP_TRACE("%s(): client %s wants to negotiate for blksize %u, but negotiation is disabled. "
                   "Therefore default blksize %u is used!",
                   __func__, client.text().c_str(), size, defaultBlockSize);
        return defaultBlockSize;
    }
    TFTP_TRACE("%s(): client %s wants to negotiate for blksize %u", __func__, client.text().c_str(), size);
    // A size out of range is not moved to the nearest limit: 65465 gives 512, not 65464. With 512,
    // the task answers without an OACK.
    return isBlockSize(size) ? size : defaultBlockSize;
}

} // namespace tftp
