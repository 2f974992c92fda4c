// Prints the libraries of the process some time after its start, while a file feature is being debugged.
#include "AaFileListener.h"
#include "AaFilePrint.h"
#include "AaSysTimer.h"
#include <link.h>

static u32 printLibraries(void* parameter)
{
    dl_iterate_phdr(
        [](dl_phdr_info* library, size_t, void* feature) {
            if (library->dlpi_name && *library->dlpi_name)
                AaSysLogPrintE(Dbg, *static_cast<const u32*>(feature), "[DYNLIB] %s(): %lX",
                               library->dlpi_name, static_cast<unsigned long>(library->dlpi_addr));
            return 0;
        },
        parameter);
    return 0;
}

void AaFileFinalizeEeStartup(void)
{
    static constexpr u32 delay = 20'000'000;
    static constexpr u32 features[] = {aaRadKey("AaFile"), aaRadKey("AaFileTftp"), aaRadKey("AaFileSicFtp"),
                                       aaRadKey("AaFileFtpClient")};
    for (u32 feature : features)
        if (AaConfigRadGetValue(feature)) {
            static u32 printFeature;
            printFeature = feature;
            TAaSysTimerId timer;
            AaSysTimercCreate(&timer, delay, 0, 0, printLibraries, &printFeature, 0);
            return;
        }
}
