// Adds the board's Linux log files to troubleshooting snapshots.
#include "AaNativePath.h"
#include "AaPEXO.h"
#include "AaTrbl.h"
#include "pexo.h"
#include <algorithm>
#include <cerrno>
#include <string>

static std::string nativePath(const char* name)
{
    const std::string ram = aaNativePath("/ram/");
    return (ram.empty() ? "/tmp" : ram) + "/" + name;
}

static int AaPEXO_trbl_prepareLinuxLogFile(const char* name, const void* userData)
{
    return !name || pexo_trbl_prepare(nativePath(name).c_str(), userData) != 0;
}

static int AaPEXO_trbl_storeLinuxLogFile(const char* name, const void* userData)
{
    return !name || pexo_trbl_store(nativePath(name).c_str(), userData) != 0;
}

static int AaPEXO_trbl_deleteLinuxLogFile(const char* name, const void* userData)
{
    return name ? pexo_trbl_delete(nativePath(name).c_str(), userData) : 0;
}

EAaPEXORet AaPEXO_trbl_registerLinuxLogsToSnapshot()
{
    const char* names[20] = {};
    i32 number = pexo_trbl_get_file_names(names);
    if (number == -EFAULT)
        return EAaPEXORet_Failure;
    EAaPEXORet result = EAaPEXORet_Ok;
    for (i32 i = 0; i < std::min(number, i32(std::size(names))); ++i) {
        if (!names[i])
            continue;
        std::string path = std::string("/ram/") + names[i];
        if (AaTrblFileRegister(names[i], path.c_str(), EAaTrblPriority_High, 1,
                               AaPEXO_trbl_prepareLinuxLogFile, AaPEXO_trbl_storeLinuxLogFile,
                               AaPEXO_trbl_deleteLinuxLogFile, nullptr) != EAaTrblRet_Ok)
            result = EAaPEXORet_Failure;
    }
    return result;
}
