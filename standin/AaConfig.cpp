// The first steps of a process until the configuration service has them.
#include "AaConfig.h"
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaFile.h"
#include "AaMem.h"
#include "AaPro.h"
#include "AaStartup.h"
#include "AaSysLog.h"
#include "AaSysTimer.h"
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <unistd.h>

#define WEAK __attribute__((weak))

WEAK void AaConfigTagReadFile(const char* path) {
    FILE* file = fopen(path, "re");
    if (!file)
        return;
    char line[512], name[80], type[16], value[256];
    while (fgets(line, sizeof line, file))
        if (sscanf(line, " <tag name=\"%79[^\"]\" type=\"%15[^\"]\">%255[^<]", name, type, value) == 3) {
            if (!strcmp(type, "u16"))
                AaConfigTagSetU16(name, u16(strtoul(value, nullptr, 0)));
            else if (!strcmp(type, "u32"))
                AaConfigTagSetU32(name, u32(strtoul(value, nullptr, 0)));
            else
                AaConfigTagSetString(name, value);
        }
    fclose(file);
}

static void early(u32 mode, const char* file) {
    if (!AaStartupSetStartupMode(mode))
        _exit(1);
    AaConfig_TagDatabaseEarlyStartup();
    AaConfigTagEarlyStartup();
    if (file)
        AaConfigTagReadFile(file);
    AaSysTimeBlockSignals();
    AaProInitEeEarly();
    AaConfig_TagDatabaseEeStartup();
    AaConfigTagEeStartup();
    AaFileEeStartup();
}

WEAK u32 AaConfigCeEarlyStartup(const char* file) {
    setenv("QOX_EARLY_FILE_STANDIN", file ? file : "", 1);
    early(EAaStartupMode_Ce, file);
    return 0;
}
WEAK u32 AaConfigEarlyStartup(void) {
    early(EAaStartupMode_Ee, getenv("QOX_EARLY_FILE_STANDIN"));
    return 0;
}
WEAK u32 AaConfigCeStartup(void) {
    return 0;
}
WEAK u32 AaConfigEeStartup(u32) {
    return 0;
}
WEAK u32 AaConfigEeShutdown(void) {
    return 0;
}
WEAK void AaConfigRadWaitConfigurationFile(void) {}
WEAK void AaConfigTagAddShellCommands(void) {}
WEAK EAaConfigRet AaConfigRadPrepareShutdown(void) {
    return 0;
}
