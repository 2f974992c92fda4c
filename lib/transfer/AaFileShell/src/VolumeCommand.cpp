// The shell command "volume" shows the native folder of each volume.
#include "AaFilePrint.h"
#include "AaFileShell.h"
#include "AaFileSicFtp.h"
#include "AaFileVolumes.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include <algorithm>
#include <string>

static constinit const AaShellLines line(print);

static std::string nameOf(const SAaFileVolume& volume)
{
    return {volume.prefix + 1, std::strlen(volume.prefix) - 2};
}

static void show(const SAaFileVolume& volume)
{
    char mountPath[AAFILE_MOUNT_PATH_SIZE] = "";
    if (SAaFileMountPath* shared = *volume.operations->mountPath)
        aaFileMountPathRead(*shared, mountPath);
    std::string text = *mountPath ? mountPath : "not configured";
    if (text.ends_with('/'))
        text.pop_back();
    if (text.starts_with('.'))
        text.erase(0, 1);
    line("%10s   ->   %-20s (%s)", nameOf(volume).c_str(), text.c_str(), volume.mountPathTag);
}

i32 AaFileShellVolumeCommand(i32 argc, char** argv)
{
    const std::string_view option = argc > 1 ? argv[1] : "-h";
    if (option == "-a" && argc == 2) {
        std::ranges::for_each(aaFileVolumes, show);
    } else if (option == "-r" && argc == 3) {
        if (const auto* volume = std::ranges::find(aaFileVolumes, argv[2], nameOf);
            volume != std::end(aaFileVolumes))
            show(*volume);
        else
            line("%10s   ->   unsupported volume name", argv[2]);
    } else {
        aaShellUsage(argv[0], "QOX Volume Command",
                     {"    %s <operation> [volume]", "", "    -h            Show this help message",
                      "    -a            Show Linux paths of all volumes",
                      "    -r <volume>   Show Linux path of a specific volume", "", "Examples:", "    %s -a",
                      "    %s -r ram", ""});
    }
    return option == "-a" || option == "-r" || option == "-h" ? 0 : -1;
}

i32 AaFileAddShellCommands(void)
{
    AaShellAddCommand("sicftp", "QOX SICFTP service", AaFileShellSicFtpCommand);
    return AaShellAddCommand("volume", "QOX storage volumes information", AaFileShellVolumeCommand);
}
