// The shell commands "syslog" and "print".
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "SelfPrint.h"
#include "Service/Description.h"
#include "Service/Service.h"

namespace {

void AaSysLogShellConfigurationHelp(const char* command)
{
    aaShellUsage(command, "QOX AaSysLog Shell Command",
                 {"    %s [option]", " ", "    -h    Prints this help message.",
                  "    -c    Prints QOX AaSysLog buffers info to the shell.",
                  "    -s    Prints QOX AaSysLog configuration.", ""});
}

void showLines(const std::vector<std::string>& lines)
{
    for (const std::string& line : lines)
        aaShellLine("%s", line.c_str());
}

void showConfiguration()
{
    SAaSysLogConfigParameters config = aaSyslogNodeConfiguration();
    if (const SAaSysLogShared* shared = aaSyslogShared()) {
        config.inputLevel = shared->filter.inputLevel;
        config.outputLevel = shared->filter.outputLevel;
    }
    if (const CSyslogService& service = aaSyslogService(); service.running)
        config.outputMode = service.outputMode;
    showLines(aaSyslogDescribeConfiguration(config, ' '));
}

i32 AaSysLogShellConfigurationCommand(i32 argc, char** argv)
{
    if (argc < 2) {
        AaSysLogShellConfigurationHelp(argv[0]);
        return -1;
    }
    AaOptions options(argc, argv, ":chs");
    for (int option; (option = options.next()) != -1;)
        if (option == 'h' || option == '?')
            AaSysLogShellConfigurationHelp(argv[0]);
        else if (option == 'c')
            showLines(
                aaSyslogDescribeDomains(" Id |       Name       |  Startup  |  Runtime  | Utilization"));
        else if (option == 's')
            showConfiguration();
    return 0;
}

void printHelp()
{
    aaShellUsage(
        "print", "QOX AaSysLog Shell Print Command",
        {"    print [option]",
         " ",
         "    -h    Prints this help message.",
         "    -n    Print normal print.",
         "    -s    Print system print.",
         "",
         "      Available severities for normal prints:",
         "          d - debug:",
         "          i - info:",
         "          w - warning:",
         "          e - error:",
         "          v - vip:",
         "",
         "      Available severities for system prints:",
         "          i - info:",
         "          e - error:",
         "",
         "      Add f and number(in decimal or hexadecimal format) to print with feature Id.",
         "",
         "    Example use:",
         "      print -n very important print              INF/QOX/AaSysLog, very important print",
         "      print -nw very important print             WRN/QOX/AaSysLog important print",
         "      print -nef 65536 very important print      ERR/QOX/AaSysCom, very important print",
         "      print -nvf 0x10001 very important print    VIP/QOX/AaSysLog, very important print",
         "      print -si very important print             SYSTEM_INF/QOX/AaSysLog, very important print",
         "      print -sif 65536 very important print      SYSTEM_INF/QOX/AaSysCom, very important print",
         "      print -sef 0x10001 very important print    SYSTEM_ERR/QOX/AaSysLog, very important print",
         ""});
}

// Removes the feature's number from words if the option announces one.
u32 takeFeature(std::string_view option, std::span<char*>& words)
{
    constexpr size_t featureLetter = 3;
    if (option.size() <= featureLetter)
        return ownFeature;
    if (option[featureLetter] != 'f') {
        aaShellLine("Invalid feature option: %s", option.data());
        return ownFeature;
    }
    const long long id = strtoll(words.front(), nullptr, 0);
    words = words.subspan(1);
    if (id >= 1 && id <= UINT32_MAX)
        return u32(id);
    aaShellLine("Invalid feature Id");
    return ownFeature;
}

std::string joined(std::span<char*> words)
{
    constexpr size_t longestText = 473;
    std::string text;
    for (const char* word : words) {
        const std::string more = (text.empty() ? "" : " ") + std::string(word);
        if (text.size() + more.size() > longestText) {
            aaShellLine("Print was too long to be processed as one.");
            break;
        }
        text += more;
    }
    return text;
}

i32 AaSysLogShellPrintCommand(i32 argc, char** argv)
{
    const std::string_view option = argc > 1 ? argv[1] : "";
    if (argc == 2 && option.starts_with("-h"))
        return printHelp(), 0;
    if (argc <= 2 || !(option.starts_with("-n") || option.starts_with("-s"))) {
        aaShellLine(argc <= 2 ? "Invalid number of parameters"
                              : "Invalid print type - supported types are system ('-s') and normal ('-n').");
        return printHelp(), -1;
    }
    std::span words(argv + 2, argv + argc);
    const u32 feature = takeFeature(option, words);
    const std::string text = joined(words);
    const char letter = option.size() > 2 ? option[2] : 'i';
    if (option.starts_with("-s")) {
        if (letter != 'i' && letter != 'e')
            aaShellLine("Invalid severity - using SYSTEM_INF severity");
        AaSysLogSystemPrint(letter == 'e' ? EAaSysLogSystemSeverity_Err : EAaSysLogSystemSeverity_Inf,
                            feature, "%s", text.c_str());
        return 0;
    }
    const size_t aboveDebug = std::string_view("diwev").find(letter);
    if (aboveDebug == option.npos)
        aaShellLine("Invalid severity - using INF severity");
    AaSysLogPrintE(aboveDebug == option.npos ? u32(Inf) : Dbg + u32(aboveDebug), feature, "%s", text.c_str());
    return 0;
}

} // namespace

void AaSysLogAddShellCommands(void)
{
    AaShellAddCommand("syslog", "QOX AaSysLog info", AaSysLogShellConfigurationCommand);
    AaShellAddCommand("print", "QOX AaSysLog printing command", AaSysLogShellPrintCommand);
}
