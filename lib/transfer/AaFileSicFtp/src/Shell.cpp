// The shell command "sicftp".
#include "AaFileVolumes.h"
#include "AaShellLines.h"
#include "Common.h"

namespace {

constinit AaShellLines line(sicftp::print);

void showHelp(const char* command)
{
    aaShellUsage(command, "QOX SICFTP Service Command",
                 {"    %s [operation] node source [destination]", "", "    -h    This help message",
                  "    -l    List files", "    -g    Get file", "    -p    Put file", "    -r    Remove file",
                  "", "Examples:", "    %s -l 0x1011 /ram",
                  "    %s -g 0x1011 /ram/runtime.log /ram/runtime_copy.log",
                  "    %s -p 0x1011 /ram/runtime.log /ram/runtime_copy2.log",
                  "    %s -r 0x1011 /ram/runtime_copy2.log", ""});
}

void tell(char operation, sicftp::Result result)
{
    static constexpr struct {
        sicftp::Result result;
        std::string_view operations;
        const char* text;
    } outcomes[] = {
        {EAaFileSicFtpRet_OK, "gpr", "Ok"},
        {EAaFileSicFtpRet_Timeout, "lgpr", "Timeout of remote node"},
        {EAaFileSicFtpRet_AccessViolation, "l",
         "Could not access volume on remote side due to wrong permissions"},
        {EAaFileSicFtpRet_AccessViolation, "gp",
         "Could not access file on local and/or remote side due to wrong permissions"},
        {EAaFileSicFtpRet_FileAlreadyExists, "gp", "Destination file already exists"},
        {EAaFileSicFtpRet_FileNotFound, "lgpr", "Source file not found"},
        {EAaFileSicFtpRet_FileNotReadable, "g", "Ongoing write-SICFTP-transfer; retry later"},
        {EAaFileSicFtpRet_FileNotWritable, "pr", "Ongoing SICFTP-transfer; retry later"},
        {EAaFileSicFtpRet_NoMemory, "lgp", "Memory allocation failed"},
        {EAaFileSicFtpRet_ReadError, "p", "Cannot write destination file; write error"},
        {EAaFileSicFtpRet_WriteError, "gp", "Cannot write destination file; write error"},
        {EAaFileSicFtpRet_WriteError, "r", "Cannot remove file; write error"},
        {EAaFileSicFtpRet_SeekError, "gp", "Seek error, perhaps offset wrong"},
        {EAaFileSicFtpRet_RenameError, "gp", "Cannot rename temporary file to destination file"},
        {EAaFileSicFtpRet_MessageFailure, "lgpr", "SIC-messaging failure"},
        {EAaFileSicFtpRet_NoTransferInProgress, "p",
         "Ongoing SICFTP-transfer requested, but not found; perhaps timeout achieved"},
        {EAaFileSicFtpRet_OutOfRange, "l", "Offset wrong"},
    };
    for (const auto& outcome : outcomes)
        if (outcome.result == result && outcome.operations.find(operation) != outcome.operations.npos)
            return line("%s", outcome.text);
    line("Unknown error");
}

void list(TAaSysComNid node, const char* path)
{
    SAaFileSicFtpListResult listing;
    if (const sicftp::Result result = AaFileSicFtpList(node, path, &listing))
        return tell('l', result);
    const AaFileText text(listing.list);
    char* rest = nullptr;
    u32 number = 0;
    for (char* entry = strtok_r(text.get(), "\n", &rest); entry && number < listing.count;
         entry = strtok_r(nullptr, "\n", &rest))
        line("%d. '%s' ", int(++number), entry);
}

} // namespace

i32 AaFileShellSicFtpCommand(i32 argc, char** argv)
{
    const std::string_view option = argc > 1 ? argv[1] : "-h";
    const bool takesOnePath = option == "-l" || option == "-r", takesTwo = option == "-g" || option == "-p";
    if (!(takesOnePath && argc == 4) && !(takesTwo && argc == 5)) {
        showHelp(argv[0]);
        return takesOnePath || takesTwo || option == "-h" ? 0 : -1;
    }
    const auto node = TAaSysComNid(std::strtoul(argv[2], nullptr, 0));
    if (option == "-l")
        list(node, argv[3]);
    else if (option == "-r")
        tell('r', AaFileSicFtpRemove(node, argv[3]));
    else if (option == "-g")
        tell('g', AaFileSicFtpGet(node, argv[3], argv[4]));
    else
        tell('p', AaFileSicFtpPut(node, argv[3], argv[4]));
    return 0;
}
