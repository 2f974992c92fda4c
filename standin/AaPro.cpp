// Commands and supervision until the process service has them all.
#include "AaPro.h"
#include "AaProServices.h"
#include "AaRunProgram.h"
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <sys/wait.h>
#include <unistd.h>

#define WEAK __attribute__((weak))

WEAK u32 AaProEuSupervisionRegister(u32 intervalUs) {
    return intervalUs ? 0 : 2;
}
WEAK u32 AaProEuSupervisionRegisterCritical(u32 intervalUs) {
    return intervalUs ? 0 : 2;
}
WEAK u32 AaProEuSupervisionPing(void) {
    return 0;
}
WEAK u32 AaProEuSupervisionUnregister(void) {
    return 0;
}
WEAK u32 AaProEuSupervisionStatus(void) {
    return 0;
}

WEAK void AaProLoggerInit() {}
WEAK void AaProSupervisionInit() {}
WEAK void AaProSupervisionExit() {}
WEAK void AaProSupervisionInitEe() {}
WEAK void AaProSupervisionExitEe() {}
WEAK void AaProCpuLoadMeasurementInit() {}
WEAK void AaProCpuLoadMeasurementExit() {}
WEAK void AaProCpuMemSupervisionInit() {}
WEAK void AaProCpuMemSupervisionExit() {}

static u32 run(const std::vector<std::string>& words, u32* status) {
    const pid_t pid = aaProgramStart(words);
    const int result = pid > 0 ? aaProgramWait(pid) : -1;
    if (status)
        *status = u32(result);
    if (result < 0)
        return pid == -2 ? 2 : 1;
    if (WIFSIGNALED(result))
        return WTERMSIG(result) == SIGSEGV ? 6 : 1;
    return WEXITSTATUS(result) > 125 ? 2 : 0;
}

WEAK u32 AaProCmdExec(const char* command, const char* arguments, u32, u32* status) {
    if (!command)
        return 1;
    return run({"/bin/bash", "-c", std::string(command) + " " + (arguments ? arguments : "")}, status);
}

WEAK u32 AaProCmdExecRaw(const char* command, const char* arguments, u32 flags, u32* status) {
    return AaProCmdExec(command, arguments, flags, status);
}
