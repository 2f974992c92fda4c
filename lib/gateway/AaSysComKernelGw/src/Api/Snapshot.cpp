// The kernel gateway's file in troubleshooting snapshots.
#include "AaFile.h"
#include "AaFileXz.h"
#include "AaSysComKernelGw.h"
#include "AaTrbl.h"
#include "Print.h"
#include "Views.h"

using namespace AaSysComKernelGw;

namespace {

// A section that fails is left out.
bool writeKernelRouteInfoFile(const char* fileName)
{
    constexpr u32 bufferSize = 1 << 20, preset = 0;
    std::string text;
    const LineWriter write = [&](const std::string& line) { text += line + '\n'; };
    if (const auto routes = getRouteListCopy()) {
        writeRouteTable(*routes, write);
    } else {
        print.in(__func__).wrn("Failed to get route list!");
        print.in(__func__).err("Writing route list to file failed!");
    }
    for (const char* table : kernelTables) {
        if (writeKernelTable(table, write))
            write("");
        else
            print.in(__func__).err("Writing command %s output to file failed!", commandOf(table).c_str());
    }
    TAaXzFile* file = AaFileXzOpenExt(fileName, "w", bufferSize, preset);
    if (!file) {
        print.in(__func__).err("Could not open the file %s!", fileName);
        return false;
    }
    AaFileXzWrite(text.data(), u32(text.size()), file); // closing reports its failure
    if (AaFileXzClose(file) == 0)
        return true;
    print.in(__func__).err("Closing the file failed!");
    return false;
}

int AaSysComKernelGwDummyPrepareRouteFileCb(const char*, const void*)
{
    return 0;
}

int AaSysComKernelGwStoreRouteInfoFileCb(const char* name, const void*)
{
    if (!name)
        print.in(__func__).wrn("filename is nullptr!");
    else if (!writeKernelRouteInfoFile(name))
        print.in(__func__).wrn("Writing kernel route info to file failed!");
    else
        return 0;
    return 1;
}

int AaSysComKernelGwDeleteRouteInfoFileCb(const char* name, const void*)
{
    if (!AaFileExists(name))
        print.in(__func__).wrn("Cannot delete file %s, it doesn't exist!", name);
    else if (const int result = AaFileRemove(name))
        print.in(__func__).wrn("Cannot delete file %s, reason: %d", name, result);
    return 0;
}

} // namespace

void AaSysComKernelGwRegisterRouteInfoFile()
{
    constexpr const char* path = "/ram/runtime_syscomSocketInfo.log.xz";
    constexpr u32 isCompressed = 1;
    if (const EAaTrblRet result =
            AaTrblFileRegister("runtime_syscomSocketInfo.log.xz", path, EAaTrblPriority_Normal, isCompressed,
                               AaSysComKernelGwDummyPrepareRouteFileCb, AaSysComKernelGwStoreRouteInfoFileCb,
                               AaSysComKernelGwDeleteRouteInfoFileCb, nullptr))
        print.in(__func__).wrn("File %s registration for AaTrbl failed, reason: %d", path, result);
}
