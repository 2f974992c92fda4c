// Runs a command line here, or passes it to the router of its last routing character.
#include "AaMessage.h"
#include "AaPro.h"
#include "CommandTable.h"
#include "ExecutionLog.h"
#include <cctype>
#include <cstring>

namespace {
constexpr u32 maxRouters = 3;

struct Route {
    char token;
    TAaShellRouter router;
};
// Changes only during start and stop.
Route routes[maxRouters];
u32 routeCount = 0;

Route* findRoute(char token)
{
    for (u32 i = 0; i < routeCount; ++i)
        if (routes[i].token == token)
            return &routes[i];
    return nullptr;
}
bool isPunctuation(char token)
{
    return ispunct(static_cast<unsigned char>(token)) != 0;
}
} // namespace

i32 AaShellRouterSet(char token, TAaShellRouter router)
{
    if (!isPunctuation(token) || !router)
        return -1;
    if (Route* route = findRoute(token)) {
        route->router = router;
        return 0;
    }
    if (routeCount == maxRouters)
        return -2;
    routes[routeCount++] = {token, router};
    return 0;
}

i32 AaShellRouterClear(char token)
{
    if (!isPunctuation(token))
        return -1;
    Route* route = findRoute(token);
    if (!route)
        return -3;
    for (--routeCount; route < routes + routeCount; ++route)
        *route = route[1];
    return 0;
}

i32 AaShellRouterRouteCmd(char* line)
{
    if (!line)
        return -1;
    line = aaShellUtilsTrimWhitespaces(line);
    if (!*line)
        return -1;
    for (char* c = line + strlen(line) - 1; c > line; --c)
        if (const Route* route = findRoute(*c)) {
            *c = 0;
            return route->router(line, c + 1);
        }
    return aaShellCommandExecute(line);
}

i32 AaShellCommandRoute(char* line)
{
    while (isspace(static_cast<unsigned char>(*line)))
        ++line;
    ExecutionLog log(AaShellCommandFeatureIdParse(line));
    if (ExecutionLog* recording = ExecutionLog::current()) {
        recording->write(line);
        recording->write("\n"); // a datagram may have no line end
    }
    const i32 result = aaShellRouterRouteCmd(line);
    aaShellDropUnread();
    return result;
}

void aaShellDropUnread()
{
    const TAaProEuId self = AaProEuCurrent();
    if (!AaSysComMsgQueueExists() || AaSysComGetQueueLength(self) == 0)
        return;
    for (u32 cpid = 1; cpid < AASYSCOM_EU_SHUTDOWN_CPID; ++cpid)
        if (AaSysComUserQueryEuid(TAaSysComCpid(cpid)) == self)
            return; // the command keeps an address, and a later line will read its messages
    while (AaMessage::receive(0)) {
    }
}

void AaShellGetCommandArgs(char* line, char** argv, u32* argc)
{
    static constexpr char separators[] = " \t\n\r";
    u32 count = 0;
    char* rest = nullptr;
    for (char* word = strtok_r(line, separators, &rest); word; word = strtok_r(nullptr, separators, &rest)) {
        if (count == maxShellArguments) {
            AaShellPrint("Too many arguments given for a command: max=%d\r\n", maxShellArguments);
            print.inf("%s: Too many arguments given for a command: max=%d", __func__, maxShellArguments);
            break;
        }
        argv[count++] = word;
    }
    argv[count] = nullptr;
    *argc = count;
}

i32 AaShellCommandExecute(char* line)
{
    char* argv[maxShellArguments + 1];
    u32 argc;
    AaShellGetCommandArgs(line, argv, &argc);
    return AaShellCommandDetectAndExecute(i32(argc), argv);
}
