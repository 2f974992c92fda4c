// Adds SysCom's state to snapshots: the owners of CPIDs, the routes to other nodes, and dropped messages.
#include "AaFeaturePrint.h"
#include "AaFile.h"
#include "AaFileXz.h"
#include "AaFormat.h"
#include "AaSysComGw.h"
#include "AaSysComInternal.h"
#include "AaSysComOwnAddress.h"
#include "AaSysComRoutes.h"
#include "AaSysComStart.h"
#include "AaShm.h"
#include "AaTrbl.h"
#include <algorithm>
#include <optional>
#include <span>

namespace {

constexpr AaFeaturePrint print{aaRadKey("AaSysCom")};
constexpr u32 lineSize = 300;

std::string pathOf(const char* logicalName)
{
    return std::string("/ram/") + logicalName;
}

enum class Written { Whole, NotOpened, NotWritten, NotClosed };

Written writeFile(const char* name, const std::string& text)
{
    constexpr u32 bufferSize = 1 << 20, fastest = 0;
    TAaXzFile* file = AaFileXzOpenExt(pathOf(name).c_str(), "w", bufferSize, fastest);
    if (!file)
        return Written::NotOpened;
    const bool isWritten = AaFileXzWrite(text.data(), u32(text.size()), file) != 0;
    const bool isClosed = AaFileXzClose(file) == 0;
    return !isWritten ? Written::NotWritten : !isClosed ? Written::NotClosed : Written::Whole;
}

bool writeInfo(const char* name, const std::string& text, const char* notWritten)
{
    const Written written = writeFile(name, text);
    if (written == Written::NotOpened)
        print.err("[%s](%d) Could not open the file %s!", __func__, __LINE__, name);
    else if (written == Written::NotClosed)
        print.err("[%s](%d) Closing the file failed!", __func__, __LINE__);
    else if (written == Written::NotWritten)
        print.err(notWritten, __func__, __LINE__, name);
    return written == Written::Whole;
}

// A visitor that appends each record to a string, as a line with columns.
template <class Result, class Record, u32 (*format)(char*, u32, const Record*, u32)>
Result addLine(const Record* record, void* text)
{
    char line[lineSize] = "";
    format(line, sizeof line, record, 0);
    static_cast<std::string*>(text)->append(line).append("\r\n");
    return 0;
}

std::string cpidTable()
{
    constexpr const char* rule = "------  -------  ------     ------\r\n";
    std::string text = "CPID    euID     eeName     euName\r\n";
    text += rule;
    const SAaSysComInfo* info = aaSysComInfo();
    u32 used = 0;
    for (u32 cpid = 0; info && cpid < info->maxCpids; ++cpid) {
        const u32 euId = aaSysComCpidOwner(cpid);
        if (!euId)
            continue;
        char eeName[15] = "", euName[20] = "";
        AaProEeGetName(euId, eeName, sizeof eeName);
        AaProEuGetName(euId, euName, sizeof euName);
        text += aaFormat("0x%04X  0x%-5X  %-9s  %-20s\r\n", cpid, euId, eeName, euName);
        ++used;
    }
    return text + rule + aaFormat("Total CPIDs used = %u\r\n", used);
}

using Routes = std::span<const AaSysComGwRouteInfoExt>;

std::string writeRoutesData(Routes routes)
{
    const auto textOf = [](const SAaSysComGwIpAddressExt& ip) {
        return std::string(ip.address, aaTextLength(ip.address, sizeof ip.address));
    };
    int local = 10, remote = 10; // widths
    for (const auto& route : routes) {
        local = std::max(local, int(textOf(route.localIp).size()));
        remote = std::max(remote, int(textOf(route.remoteIp).size()));
    }
    constexpr const char* columns =
        "%-3.3s  %-3.3s  %-10.10s  %-10.10s  %-*.*s  %-5.5s  %-*.*s  %-5.5s   %-8.8s  %-6.6s  %-6.6s\r\n";
    constexpr const char* d = "--------------------------------------------------";
    const std::string rule = aaFormat(columns, d, d, d, d, local, local, d, d, remote, remote, d, d, d, d, d);
    std::string text = aaFormat(columns, "ID", "FD", "LSIC", "RSIC", local, local, "LIP", "LPORT", remote,
                                remote, "RIP", "RPORT", "PROTOCOL", "RETAIN", "MSGID") +
                       rule;
    for (const auto& route : routes)
        text +=
            aaFormat("%-3d  %-3d  0x%08X  0x%08X  %-*s  %.5hu  %-*s  %.5hu   %-8s  %-6s  0x%04X\r\n",
                     int(route.routeId), route.fd, route.localSicad, route.remoteSicad, local,
                     textOf(route.localIp).c_str(), u16(route.localIp.port), remote,
                     textOf(route.remoteIp).c_str(), u16(route.remoteIp.port), DecodeProtocol(route.protocol),
                     route.retainMsgHeader == ERetainMsgHeader_Yes ? "YES" : "NO", u16(route.msgId));
    return text + rule;
}

std::string writeDefaultRoutesData(Routes routes)
{
    constexpr const char* rule = "-----  -----------------  ------\r\n";
    std::string text = "PORT   DESTINATION SICAD  MSGID\r\n";
    text += rule;
    for (const auto& route : routes)
        text += aaFormat("%-5u  0x%-15X  0x%04X\r\n", route.localIp.port, route.localSicad, route.msgId);
    return text + rule;
}

std::optional<std::string> gatewayRoutes()
{
    const AaSysComOwnAddress own;
    void* copy = nullptr;
    if (!own) {
        print.err("[%s](%d) User registration failed.", __func__, __LINE__);
        return {};
    }
    if (GetRouteListCopy(own.sicad(), &copy) != 0) {
        print.err("[%s](%d) Could not get the route list.", __func__, __LINE__);
        return {};
    }
    const auto* list = static_cast<const AaSysComGwRouteInfoReplyExt*>(copy);
    const Routes all(list->entries, list->routeCount + list->defaultRouteCount);
    const std::string text =
        writeRoutesData(all.first(list->routeCount)) + writeDefaultRoutesData(all.subspan(list->routeCount));
    FreeRouteListCopy(&copy);
    return text;
}

bool writeLmReroutingInfo(std::string& text)
{
    text += "\r\nDESTINATION SICAD   TARGET NID\r\n-----------------   ----------\r\n";
    auto* entries = static_cast<SAaSysComLargeMsgReroutingInfo*>(
        OpenAndMapShmObj(aaSysComReroutingObject, aaSysComReroutingObjectSize));
    if (!entries) {
        print.err("%s(): AASYSCOM_SHMEM_LARGEMSG_REROUTING_INFO shared memory open failed.", __func__);
        return false;
    }
    for (u32 i = 0; i < aaSysComMaxReroutings && entries[i].receiver; ++i)
        text += aaFormat("0x%-15X   0x%04X\r\n", entries[i].receiver, entries[i].nid);
    UnmapShmObj(entries, aaSysComReroutingObjectSize);
    return true;
}

// Returns the number of errors.
int AaSysCom_RouteInfoWriteToFile(const char* name)
{
    std::optional<std::string> text = gatewayRoutes();
    if (!text)
        return 1;
    int errors = 0;
    *text += "HopId   Destination   Metric   LinkId\r\n-----   -----------   ------   ------\r\n";
    if (AaSysComApplyToAllHops(addLine<u32, SAaSysComHop, printHop>, &*text))
        print.err("[%s](%d) Writing hop info to file failed (errors = %d).", __func__, __LINE__, ++errors);
    *text += "BindId  Destination  LinkId\r\n------  -----------  ------\r\n";
    if (AaSysComApplyToAllBinds(addLine<u32, SAaSysComBindRecord, printBind>, &*text))
        print.err("[%s](%d) Writing bind info to file failed (errors = %d).", __func__, __LINE__, ++errors);
    if (!writeLmReroutingInfo(*text))
        print.err("[%s](%d) Writing Large Message rerouting info to file failed (errors = %d).", __func__,
                  __LINE__, ++errors);
    return errors + !writeInfo(name, *text, "[%s](%d) Could not write the route list to %s.");
}

bool AaSysCom_DropInfoWriteToFile(const char* name)
{
    std::string text = "        Timestamp            MsgId     Sender      Target    Size    CpId   "
                       "ErrorType MajorErrorCode MinorErrorCode\r\n"
                       "---------------------------  ------  ----------  ----------  -----  ------  "
                       "--------- -------------- --------------\r\n";
    const bool isRead =
        AaSysComMsgDropHistoryPrintAll(
            addLine<i32, SAaSysComMsgDropHistoryElement, AaSysComMsgDropHistoryHistoryElementAsString>,
            &text) == 0;
    return writeInfo(name, text, "[%s](%d) Could not write the drop history to %s.") && isRead;
}

int AaSysCom_DummyPrepareCb(const char*, const void*)
{
    return AATRBL_CB_OK;
}

int AaSysCom_StoreCpidInfoCb(const char* name, const void*)
{
    constexpr const char* writer = "AaSysCom_CpidInfoWriteToFile";
    const Written written = writeFile(name, cpidTable());
    if (written == Written::Whole)
        return AATRBL_CB_OK;
    if (written == Written::NotOpened)
        print.err("%s(): opening file failed", writer);
    else if (written == Written::NotClosed)
        print.err("%s(): closing file failed", writer);
    print.err("%s(): Writing Cpid info to file failed", __func__);
    return AATRBL_CB_FAILED;
}

int AaSysCom_StoreRouteInfoCb(const char* name, const void*)
{
    const int errors = AaSysCom_RouteInfoWriteToFile(name);
    if (errors)
        print.err("[%s](%d) Writing route and/or hop info to file failed (errors = %d).", __func__, __LINE__,
                  errors);
    return errors ? AATRBL_CB_FAILED : AATRBL_CB_OK;
}

int AaSysCom_StoreDropInfoCb(const char* name, const void*)
{
    if (AaSysCom_DropInfoWriteToFile(name))
        return AATRBL_CB_OK;
    print.err("[%s](%d) Writing drop info to file failed (errors = %d).", __func__, __LINE__, 1);
    return AATRBL_CB_FAILED;
}

int AaSysCom_DeleteInfoFileCb(const char* name, const void*)
{
    const std::string path = pathOf(name);
    if (!AaFileExists(path.c_str()))
        print.wrn("[%s](%d) Cannot delete %s, file doesn't exist", __func__, __LINE__, name);
    else if (const int reason = int(AaFileRemove(path.c_str())))
        print.wrn("[%s](%d) Cannot delete %s, reason = %d", __func__, __LINE__, name, reason);
    return AATRBL_CB_OK;
}

void registerFile(const char* function, const char* name, TAaTrblFileCb store)
{
    constexpr u32 isCompressed = 1;
    const std::string path = pathOf(name);
    if (const int reason =
            AaTrblFileRegister(name, path.c_str(), EAaTrblPriority_Normal, isCompressed,
                               AaSysCom_DummyPrepareCb, store, AaSysCom_DeleteInfoFileCb, nullptr))
        print.wrn("%s: OUT FAILED for %s, reason: %d", function, path.c_str(), reason);
}

} // namespace

void AaSysComTrblRegisterCpidInfoFile()
{
    registerFile(__func__, "runtime_cpidInfo.log.xz", AaSysCom_StoreCpidInfoCb);
}

void AaSysComTrblRegisterRouteInfoFile()
{
    registerFile(__func__, "runtime_routeInfo.log.xz", AaSysCom_StoreRouteInfoCb);
}

void AaSysComTrblRegisterDropInfoFile()
{
    registerFile(__func__, "runtime_dropInfo.log.xz", AaSysCom_StoreDropInfoCb);
}
