// The commands "log" and "regfile".
#include "AaNativePath.h"
#include "AaOptions.h"
#include "AaShell.h"
#include "Collection.h"
#include "Registry.h"
#include <algorithm>

using namespace aaTrbl;

namespace {

constexpr AaFeaturePrint collectorPrint{aaRadKey("TechLogMasterEmu")}, shellPrint{aaRadKey("AaShell")};

void printHelp(const char* command)
{
    aaShellUsage(
        command, "QOX Trouble Shooting Data Collection Command",
        {"    %s [option]... ", "", "    -c    Coverage of collected logs: 'minor', 'normal' or 'full'.",
         "    -r    Force client node state machine reset before collect.",
         "    -a    All nodes logs are collected.", "    -n    Only specific node logs are collected.",
         "    -z    Backup files to zip file.", "    -p    Print to QOX system log.",
         "    -s    Skip client detection.", "    -t    Use TFTP for file transfer.", "",
         "Examples:", "    %s -a                  ;Collect all logs from all nodes",
         "    %s -a -z file.zip      ;Collect all logs to zip file",
         "    %s -c minor            ;Collect minor logs from local node",
         "    %s -n 0x1452 -s        ;Collect logs from static node which does use AaSysMb",
         "    %s -n 0x140D -t 192.0.2.1 ;Collect logs from specified node with TFTP", ""});
}

void tellMissingArgument(const AaShellLines& say, const char* command, int option)
{
    if (option == 'c') {
        say("AaTrblShellPrintMinorHelp");
        say(" %s -c [coverage: minor/normal/full]", command);
    } else if (option == 'n') {
        say("AaTrblShellPrintNodeHelp");
        say(" %s -n [node id, i.e. 0x140D]", command);
    } else {
        say("Option '-%c' requires an argument", option);
    }
}

// Returns nothing when it has printed the help.
std::optional<CollectionOptions> parse(i32 argc, char** argv, AaShellLines& say)
{
    constexpr std::string_view coverages[] = {"minor", "normal", "full"};
    CollectionOptions chosen;
    AaOptions options(argc, argv, ":arpsc:l:n:z:t:f:");
    for (int option; (option = options.next()) != -1;) {
        shellPrint.dbg("AaTrbl -%c", option);
        switch (option) {
        case 'a':
            chosen.nodes = CollectionOptions::Nodes::All;
            break;
        case 'n':
            chosen.nodes = CollectionOptions::Nodes::One;
            chosen.node = TAaSysComNid(strtoul(options.argument, nullptr, 0));
            break;
        case 'c':
            if (const auto found = std::ranges::find(coverages, options.argument);
                found != std::end(coverages))
                chosen.coverage = u32(found - coverages);
            else
                say("Not supported coverage '%s'", options.argument);
            break;
        case 'r':
            chosen.reset = true;
            break;
        case 'p':
            if (!say.toLog())
                say.toggle();
            break;
        case 's':
            chosen.detect = false;
            break;
        case 'z':
            chosen.zipPath = options.argument;
            break;
        case 't':
            chosen.tftpAddress = options.argument;
            break;
        case 'l':
        case 'f':
            say("Invalid option '-%c' is ignored", option);
            break;
        default:
            if (option == ':')
                tellMissingArgument(say, argv[0], options.option);
            else if (option == '?')
                say("Invalid option -%c", options.option);
            printHelp(argv[0]);
            return {};
        }
    }
    return chosen;
}

i32 AaTrblShellCommand(i32 argc, char** argv)
{
    static constinit std::mutex running; // two runs would end each other's transfers
    if (argc == 1) {
        printHelp(argv[0]);
        return -1;
    }
    AaShellLines say(collectorPrint);
    const auto options = parse(argc, argv, say);
    if (!options)
        return -1;
    if (!options->detect && !options->node)
        say("Use node (-n) with client detection skip!");
    else if (options->zipPath && std::ranges::any_of(Registry::instance().all(), [&](const File& file) {
                 return aaNativePath(file->physicalName) == aaNativePath(options->zipPath);
             }))
        say("A service writes its own file to '%s', use another name", options->zipPath);
    else if (const std::unique_lock alone(running, std::try_to_lock); alone)
        Collection(*options, say).run();
    else
        say("Log collection is already running!");
    return 0;
}

i32 AaTrblRegFileCommand(i32 argc, char** argv)
{
    if (AaOptions(argc, argv, "").wantHelp()) {
        aaShellUsage(argv[0], "QOX Trbl list of registered files", {"    %s", ""});
        return 0;
    }
    constexpr const char* priorities[] = {" H ", " N ", " L "};
    AaTrblIntPrintRegFileInfo();
    if (!Registry::instance().isOpen())
        return 0;
    AaShellPrint("Files registered at AaTrbl:\n");
    AaShellPrint(
        "|pos|file name(lName)    |pName                              |com|pri|euId |service        |\n");
    AaShellPrint(
        "+---+--------------------+-----------------------------------|---+---+-----+---------------+\n");
    for (int position = 0; const File& file : Registry::instance().all())
        AaShellPrint("|%2d |%-20s|%-35s|%3s|%3s|%5d|%15s|\n", position++, file->logicalName.c_str(),
                     file->physicalName.c_str(), file->compression ? " T " : " F ",
                     priorities[file->priority], file->serviceId,
                     file->serviceName.substr(0, AAPRO_EE_NAME_LENGTH - 1).c_str());
    return 0;
}

} // namespace

i32 AaTrblAddShellCommands(void)
{
    AaShellAddCommand("log", "QOX trouble shooting log collection", AaTrblShellCommand);
    return AaShellAddCommand("regfile", "QOX Trbl list of registered files", AaTrblRegFileCommand);
}
