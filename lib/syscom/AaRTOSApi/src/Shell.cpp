#include "AaOptions.h"
#include "AaShellLines.h"
#include "AaRTOSApi.h"
#include "AaShell.h"
#include "Analyser.h"
#include "Buffers.h"
#include "Inbox.h"
#include "Print.h"
#include "Threads.h"
#include <cerrno>
#include <cstdarg>
#include <cstdlib>
#include <cstring>

using namespace AaRtos;

namespace {

constexpr u32 fewUsers = 10;
constexpr const char* toSystemLog = "\r\nPrinted output to the system log.\r\n";

i32 printShortUsage(const char* title, const char* command)
{
    aaShellUsage(command, title,
                 {"    %s [option]...", " ", "    -c    Prints output to the shell.",
                  "    -s    Prints output to the system log.", ""});
    return -1;
}

// The number is hexadecimal if it begins with 0x, otherwise decimal.
bool parseEuId(const char* text, u32& euId)
{
    char* end = nullptr;
    errno = 0;
    unsigned long value = std::strtoul(text, &end, std::strlen(text) >= 3 && text[1] == 'x' ? 16 : 10);
    euId = u32(value);
    return end != text && *end == '\0' && errno == 0 && value <= 0xFFFFFFFF;
}

// Calls print for each thread that has a queue. Returns their number.
template <class Print>
i32 printEus(Print print)
{
    i32 count = 0;
    for (u32 id = 0; id < slotCount; ++id)
        if (rtos_core->eus[id].euId != 0)
            print(++count, id, rtos_core->eus[id]);
    return count;
}

void printEusToShell()
{
    AaShellPrint(
        "No    euID      euName         eeName      PID   TID  CLS PRIO NICE MSG_Q  MSG_O    STATE\r\n");
    AaShellPrint(
        "---- ------ -------------- -------------- ----- ----- --- ---- ---- ------ ------ ----------\r\n");
    const i32 total = printEus([](i32 count, u32 id, const Slot& slot) {
        AaShellPrint("%04u 0x%04x %14.14s %14.14s %5.5d %5.5d %3.3s %4d %4d %6d %6d %10.10s\n\r", u32(count),
                     u32(slot.euId), slot.euName, slot.eeName, i32(slot.eeId), i32(slot.threadId),
                     RTOS_euSchedPolicyGet(id), i32(slot.priority), slot.nice, messagesWaiting(slot),
                     u16(slot.ownedLength), RTOS_euStateGet(slot.euId));
    });
    AaShellPrint("Total EUs: %d\n\r", total);
}

void printEusToLog()
{
    const i32 total = printEus([](i32 count, u32 id, const Slot& slot) {
        print.inf("EU LIST #%04u: EuId 0x%04x, Eu %14.14s, Proc %14.14s, Pid %5.5d, Tid %5.5d, Sched type "
                  "%2.2s, Prio/nice %2d",
                  u32(count), u32(slot.euId), slot.euName, slot.eeName, i32(slot.eeId), i32(slot.threadId),
                  RTOS_euSchedPolicyGet(id), RTOS_euPrioGet(id));
    });
    print.inf("Total EUs: %d", total);
}

} // namespace

void AaRtos::printLine(u32 mode, const char* format, ...)
{
    char line[256];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    mode == 0 ? print.inf("%s", line) : AaShellPrint("%s\n", line);
}

i32 RTOS_ShellMsgPoolInfoCommand(i32 argc, char** argv)
{
    AaOptions options(argc, argv, "CScse:");
    if (argc < 2 || options.wantHelp()) {
        if (options.next() == '?')
            AaShellPrint("Invalid option=%c\r\n", options.option);
        aaShellUsage(argv[0], "QOX IPC Message Pool Info Command", {"    %s [option]...", " "});
        aaShellLine("    -c         Prints output for %u users to the shell.", fewUsers);
        aaShellLine("    -s         Prints output for %u users to the system log.", fewUsers);
        aaShellLine("    -C         Prints output for %u users to the shell.", maxEntries);
        aaShellLine("    -S         Prints output for %u users to the system log.", maxEntries);
        aaShellLine("    -e <EU_id> Prints Message Pools usage for defined EU to the shell.");
        aaShellLine();
        return -1;
    }
    for (int option; (option = options.next()) != -1;) {
        switch (option) {
        case 'c':
        case 'C':
            rtos_poolPrintInfo(option == 'c' ? fewUsers : maxEntries, 1, Inf);
            break;
        case 's':
        case 'S':
            rtos_poolPrintInfo(option == 's' ? fewUsers : maxEntries, 0, Inf);
            AaShellPrint("%s", toSystemLog);
            break;
        case 'e': {
            u32 euId;
            if (!parseEuId(options.argument, euId)) {
                AaShellPrint("Invalid EU_id argument\r\n");
                return -1;
            }
            RTOS_poolPrintEu(euId);
        }
        }
    }
    return 0;
}

i32 RTOS_ShellMsgHistoryCommand(i32 argc, char** argv)
{
    AaOptions options(argc, argv, "cs");
    if (argc < 2 || options.wantHelp())
        return printShortUsage("QOX IPC Message Pool History Command", argv[0]);
    for (int option; (option = options.next()) != -1;) {
        u32 mode = option == 'c' ? 1 : 0;
        rtos_print_all_processes(mode);
        rtos_msg_history_dump(mode);
        if (mode == 0)
            AaShellPrint("%s", toSystemLog);
    }
    return 0;
}

i32 RTOS_ShellEuInfoCommand(i32 argc, char** argv)
{
    AaOptions options(argc, argv, "cs");
    if (argc < 2 || options.wantHelp())
        return printShortUsage("QOX EU Info Command", argv[0]);
    for (int option; (option = options.next()) != -1;) {
        if (option == 'c') {
            printEusToShell();
        } else {
            printEusToLog();
            AaShellPrint("%s", toSystemLog);
        }
    }
    return 0;
}

i32 RTOS_AddShellCommands()
{
    AaShellAddCommand("msgpool", "QOX IPC message pool info", RTOS_ShellMsgPoolInfoCommand);
    AaShellAddCommand("msghistory", "QOX IPC message pool history info", RTOS_ShellMsgHistoryCommand);
    return AaShellAddCommand("rtoseu", "QOX RTOSApi eu info", RTOS_ShellEuInfoCommand);
}
