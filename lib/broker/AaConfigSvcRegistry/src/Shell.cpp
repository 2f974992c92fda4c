// The shell command "svc".
#include "AaFormat.h"
#include "AaMem.h"
#include "AaOptions.h"
#include "AaShell.h"
#include "AaShellLines.h"
#include "Registry.h"
#include <cstdlib>

using namespace AaConfig::Svc;

namespace {

using Numbers = std::vector<u32>; // the words after the option's argument

// Turns the words of the shell command into calls of the service registry and prints what they
// return. The handler walks through the options, converts the words behind an option's argument to
// numbers and passes them to the function for that action. Each action checks its numbers where it
// needs several, traces the call, makes it, and prints the outcome to the shell and the debug
// trace. The options u and t only set flags, so they must come before the option that acts.
void printScopes()
{
    aaShellPage(nullptr, {"scope:", "         1 = EE", "         2 = CE", "         3 = GLOBAL"});
}

// The value is a parameter because lookups and subscriptions have separate wildcard constants, and
// each help text must show its own.
void printWildcard(u32 anyMinor)
{
    aaShellLine("minor_version:");
    aaShellLine("         0x%X = wildcard", anyMinor);
}

// clang-format off
void printHelp(const char* command, int option)
{
    switch (option) {
    case 'g':
        aaShellPage(command, {
            "",
            "Command: Get service",
            "Usage:   %s -<t>g [name] [major_version] [minor_version] [scope] [timeout]",
            "         ;timeout (msec) is not used for asynchronous get",
            "         ;SICAD of registered service(s) is returned",
            ""});
        printWildcard(AACONFIG_SVC_ANY_MINOR_LOOKUP);
        printScopes();
        return aaShellPage(command, {
            "timeout:",
            "         0 = infinit wait",
            "Examples:",
            "         %s -g fault_handling 1 1 1    ;Get 'fault_handling' major_version '1', minor_version '1' from current process",
            "         %s -g fault_handling 1 1 2    ;Get 'fault_handling' major_version '1', minor_version '1' from current node",
            "         %s -g fault_handling 1 1 3    ;Get 'fault_handling' major_version '1', minor_version '1' from all nodes",
            "         %s -tg fault_handling 1 1 1 1000   ;Get with timeout 'fault_handling' major_version '1', minor_version '1' from current process",
            "         %s -tg fault_handling 1 1 2 1000   ;Get with timeout 'fault_handling' major_version '1', minor_version '1' from current node",
            "         %s -tg fault_handling 1 1 3 1000   ;Get with timeout 'fault_handling' major_version '1', minor_version '1' from all nodes",
            ""});
    case 'l':
        return aaShellPage(command, {
            "",
            "Command: Reverse lookup of service",
            "Usage:   %s -l [sicad]",
            "         ;name, minor version and major version of registered service is returned",
            "",
            "Example:",
            "         %s -l 0x1011140A    ;Reverse lookup for all services registered by SICAD '0x1011140A'",
            ""});
    case 'r':
        aaShellPage(command, {
            "",
            "Command: Register/unregister service",
            "Usage:   %s -<u>r [name] [major_version] [minor_version] [scope] [sicad]",
            "         ;scope is not used to unregister.",
            "         ;sicad is a mandatory parameter to register service.",
            ""});
        printScopes();
        return aaShellPage(command, {
            "Examples:",
            "         %s -r fault_handling 1 1 1 0x1011FFFF  ;Register 'fault_handling' major_version '1', minor_version '1' visible for this EE using explicit sicad",
            "         %s -ur fault_handling 1 1              ;Unregister 'fault_handling' major_version '1', minor_version '1'",
            ""});
    case 's':
        aaShellPage(command, {
            "",
            "Command: Subscribe/unsubscribe for service",
            "Usage:   %s -<u>s [name] [major_version] [minor_version] [scope] [sicad]",
            "         ;scope is not used to unsubscribe.",
            "         ;sicad is a mandator parameter to subscribe/unsubscribe.",
            ""});
        printWildcard(AACONFIG_SVC_ANY_MINOR_SUBSCRIBED);
        aaShellLine();
        printScopes();
        return aaShellPage(command, {
            "Examples:",
            "         %s -s fault_handling 1 1 3 0x1011FFFF  ;Subscribe for 'fault_handling' major_version '1', minor_version '1' visible global using explicit sicad",
            "         %s -us fault_handling 1 1 0x1011FFFF   ;Unsubscribe for 'fault_handling' major_version '1', minor_version '1' using explicit sicad",
            ""});
    default:
        if (option != 'h')
            aaShellLine("Unknown option -%c", option);
        aaShellUsage(command, "QOX AaConfig Service Command", {
            "    %s [option]...",
            " ",
            "    -g      Get service.",
            "    -l      Reverse lookup of service.",
            "    -r      Register service.",
            "    -s      Subscribe for service.",
            "",
            "Command option without parameters may print more help!",
            ""});
    }
}
// clang-format on

void printLine(const std::string& line)
{
    // The text goes through %s and is not itself the format, because it can contain a service name
    // with percent signs.
    aaShellLine("%s", line.c_str());
    print.dbg("%s", line.c_str());
}

// A result of 0 means success and selects done, any other selects notDone. So result 3 with
// notDone "registered" prints "Service not registered, result = 3".
void printOutcome(EAaConfigRet result, const char* done, const char* notDone)
{
    printLine(result ? aaFormat("Service not %s, result = %d", notDone, result)
                     : aaFormat("Service %s successful", done));
}

// Callers index the numbers only after this has returned true. The count leaves out the name,
// which is the option's argument. Surplus words are accepted: a count of 2 passes with {1, 1, 3}.
bool has(const Numbers& numbers, size_t count, const char* complaint = "too few parameter!")
{
    if (numbers.size() < count)
        aaShellLine("%s", complaint);
    return numbers.size() >= count;
}

bool isAddress(u32 sicad)
{
    const bool isValid = sicad != AASYSCOM_ADDRESS_INVALID && sicad != AASYSCOM_ADDRESS_ANY;
    if (!isValid)
        aaShellLine("Wrong format of sicad parameter");
    return isValid;
}

// The order in n is major version, minor version, scope and, if wanted, the timeout. So -tg
// fault_handling 1 1 2 1000 gives {1, 1, 2, 1000}; without t, three numbers are enough.
void get(const char* name, const Numbers& n, bool withTimeout)
{
    if (!has(n, withTimeout ? 4 : 3))
        return;
    if (withTimeout)
        print.dbg("AaConfigGetServiceWithTimeout() name '%s', major version '%d', minor version '%d', scope "
                  "'%d', timeout '%d'",
                  name, n[0], n[1], n[2], n[3]);
    else
        print.dbg("AaConfigGetService() name '%s', major version '%d', minor version '%d', scope '%d'", name,
                  n[0], n[1], n[2]);
    SAaConfigSvcGetResult* found = nullptr;
    // Any result but 0 ends the function before found is read. The empty text is never printed,
    // because printOutcome takes the failure branch here.
    if (const EAaConfigRet result = withTimeout
                                        ? AaConfigGetServiceWithTimeout(name, n[0], n[1], n[2], n[3], &found)
                                        : AaConfigGetService(name, n[0], n[1], n[2], &found))
        return printOutcome(result, "", "registered");
    for (const SAaConfigSvcAddress& service : std::span(found->services, found->count))
        printLine(aaFormat("Service registered with minor version %u by sicad 0x%08X", service.minorVersion,
                           service.sicad));
    // The caller holds a reference to the result, so it is dropped only after the last entry is
    // printed.
    AaMemUnRef(&found);
}

// No count check is needed, because the sicad is the option's own argument. It does not pass
// through isAddress; the registry judges it.
void lookUp(u32 sicad)
{
    print.dbg("AaConfigReverseLookupOfService() sicad '0x%08X'", sicad);
    SAaConfigSvcReverseLookupResult* found = nullptr;
    if (const EAaConfigRet result = AaConfigReverseLookupOfService(sicad, &found))
        return printOutcome(result, "", "registered");
    for (const SAaConfigSvcName& service : std::span(found->services, found->count))
        printLine(aaFormat("Service '%s' registered with major version %u, minor version %u and scope %d",
                           service.name, service.majorVersion, service.minorVersion, service.scope));
    AaMemUnRef(&found);
}

// The order in n is major version, minor version, scope, sicad. The count is tested first, so n[3]
// is not read when fewer than four numbers were given.
void offer(const char* name, const Numbers& n)
{
    if (!has(n, 4, "too few parameters!") || !isAddress(n[3]))
        return;
    print.dbg("AaConfigRegisterService() name '%s', major version '%d', minor version '%d', scope '%d', "
              "sicad '0x%08X'",
              name, n[0], n[1], n[2], n[3]);
    printOutcome(AaConfigRegisterService(name, n[0], n[1], n[2], n[3]), "registered", "registered");
}

// The name and the two versions are all that the registry needs here, so a scope or sicad given
// behind them is ignored.
void withdraw(const char* name, const Numbers& n)
{
    if (!has(n, 2))
        return;
    print.dbg("AaConfigUnRegisterService() name '%s', major version '%d', minor version '%d'", name, n[0],
              n[1]);
    printOutcome(AaConfigUnRegisterService(name, n[0], n[1]), "unregistered", "registered");
}

void subscribe(const char* name, const Numbers& n)
{
    if (!has(n, 4) || !isAddress(n[3]))
        return;
    print.dbg("AaConfigSubscribeService() name '%s', major version '%d', minor version '%d', scope '%d', "
              "sicad '0x%08X'",
              name, n[0], n[1], n[2], n[3]);
    printOutcome(AaConfigSubscribeService(name, n[0], n[1], n[2], n[3]), "subscribed", "subscribed");
}

// The sicad is n[2] here, not n[3] as in subscribe, because the scope is left out: -us
// fault_handling 1 1 0x1011FFFF gives {1, 1, 0x1011FFFF}. If a scope is given as well, it is taken
// for the sicad.
void unsubscribe(const char* name, const Numbers& n)
{
    if (!has(n, 3) || !isAddress(n[2]))
        return;
    print.dbg(
        "AaConfigUnSubscribeService() name '%s', major version '%d', minor version '%d', sicad '0x%08X'",
        name, n[0], n[1], n[2]);
    printOutcome(AaConfigUnSubscribeService(name, n[0], n[1], n[2]), "unsubscribed", "subscribed");
}

// Base 0 lets the prefix choose the notation: 0x1F is 31, 010 is 8 and 10 is ten. A word that does
// not begin with a number gives 0 without a complaint, and the cast keeps the low 32 bits.
u32 number(const char* word)
{
    return u32(std::strtoul(word, nullptr, 0));
}

i32 AaConfigShellSvcRegCommand(i32 argc, char** argv)
{
    if (argc < 2) {
        printHelp(argv[0], 'h');
        return -1;
    }
    bool undo = false, withTimeout = false;
    // A colon marks a letter that takes an argument. u and t take none, so they can be joined to
    // the next letter, as in -ur or -tg.
    AaOptions options(argc, argv, "utg:l:r:s:");
    for (int option; (option = options.next()) != -1;) {
        Numbers numbers;
        // Built anew for each option, because options.index moves on. With -r fault_handling 1 1 1
        // 0x1011FFFF, the name is the argument and the numbers are {1, 1, 1, 0x1011FFFF}.
        std::transform(argv + options.index, argv + argc, std::back_inserter(numbers), number);
        // The flags are not reset within the loop: they affect each later action of the same
        // command, but none that has already run.
        undo |= option == 'u';
        withTimeout |= option == 't';
        if (option == 'g')
            get(options.argument, numbers, withTimeout);
        else if (option == 'l')
            lookUp(number(options.argument));
        else if (option == 'r')
            (undo ? withdraw : offer)(options.argument, numbers);
        else if (option == 's')
            (undo ? unsubscribe : subscribe)(options.argument, numbers);
        else if (options.wantHelp())
            printHelp(argv[0], options.option);
    }
    return 0;
}

} // namespace

void AaConfigSvcRegistryAddShellCommands(void)
{
    AaShellAddCommand("svc", "QOX Service Registry parameter configuration", AaConfigShellSvcRegCommand);
}
