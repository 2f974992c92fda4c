// Makes the calls of the time services for a test script: one order a line, one answer a line.
// "clocks PROGRAM ARGUMENT..." instead runs a program whose attempts to set the clock succeed and do nothing.
#include "AaConfigTag.h"
#include "AaPEXO.h"
#include "AaSNTP.h"
#include "AaSysTimeCdma.h"
#include "AaSysTimeSync.h"
#include "AaSysTimeZone.h"
#include "AaWcdma.h"
#include "Partner.h"
#include <functional>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <map>
#include <sys/prctl.h>
#include <sys/syscall.h>

namespace {

std::istringstream words;

std::string word()
{
    std::string next;
    words >> next;
    return next;
}

u32 number()
{
    return u32(std::stoll(word()));
}

void say(auto... values)
{
    ((std::cout << values << ' '), ...);
}

void startTask()
{
    const std::map<std::string, TAaProEuEntryPoint> tasks = {{"sync", AaSysTimeBtsSync},
                                                             {"bcn", AaSysTime_bcn_task},
                                                             {"master", api_sfn_int_master_task},
                                                             {"slave", api_sfn_int_slave_task},
                                                             {"pps", AaSysTime_pps_polling_task}};
    const std::string name = word();
    TAaProEuId eu;
    say(AaSysComEuCreateAndStart(&eu, name.c_str(), tasks.at(name), 16384, 10, nullptr, 0));
}

void createTimer()
{
    u32 id = 0, receiver = number(), syncTo = number(), frame = number(), period = number();
    const u32 result = AaWcdmaBtsTimeTimermCreate(&id, receiver, syncTo, frame, 0, 0, period, 0, 0);
    say(result, id);
}

void configure()
{
    SAaSNTPConfiguration c = {"0.0.0.0", AASNTP_NO_DSCP, number()};
    while (words >> c.externalNtpServers[c.numOfExternalNtpServers])
        ++c.numOfExternalNtpServers;
    say(AaSNTPConfigureAndStart(&c));
}

void states()
{
    SAaSNTPStates s = {};
    say(AaSNTPStates(&s));
    for (i32 i = 0; i < s.numOfServers; ++i)
        say(s.servers[i].state, s.servers[i].offset, s.servers[i].rootDistance);
}

void peers()
{
    SAaSNTPPeersStatus s = {};
    say(AaSNTPGetPeersStatus(&s));
    for (u32 i = 0; i < s.numOfPeers; ++i)
        say(s.peerStatus[i].ipAddress, s.peerStatus[i].inSync, s.peerStatus[i].accessible);
}

const std::map<std::string, std::function<void()>> orders = {
    {"offset", [] { say(AaSysTimeTimezoneSetByOffset(i32(number()))); }},
    {"name", [] { say(AaSysTimeTimezoneSetByName(word().c_str())); }},
    {"zone",
     [] {
         u16 isDst = 9;
         AaConfigTagGetU16("qox.service.aasystime.isdstactive", &isDst);
         say(AaSysTimeTimezoneGetOffset(), AaSysTimeGetDstOffset(), isDst);
     }},
    {"local",
     [] {
         SAaTime t;
         AaLocalTimeGet(&t);
         say(t.year, t.month, t.day, t.hour, t.minute);
     }},
    {"cdma",
     [] {
         const SAaTime utc = {1980, 1, 6, 0, 0, 1, 250};
         say(AaCdmaTimeOffset(&utc, u64(number()) << 24));
     }},
    {"mode",
     [] {
         say(AaCdmaSyncModeSet(number()));
         say(AaCdmaSyncModeGet());
     }},
    {"task", startTask},
    {"bcn", [] { say(AaSysTimeBcnGet() >> 24, AaSysTimeBcnGetFromSw() >> 24); }},
    {"back",
     [] {
         u32 sfn = 0;
         const bool known = !AaPEXO_sfn_getWithTimestamp(&sfn);
         say(known && !AaPEXO_sfn_set((sfn + 1 - number()) % 4096));
     }},
    {"wcdma", [] { say(number() ? AaWcdmaTimeEeStartup() : AaWcdmaTimeEeShutdown()); }},
    {"frame",
     [] {
         u32 frame = 0;
         const u32 result = AaWcdmaTimeGet(&frame, nullptr);
         say(result, frame);
     }},
    {"timer", createTimer},
    {"delete", [] { say(AaWcdmaTimerDelete(number())); }},
    {"configure", configure},
    {"states", states},
    {"peers", peers},
    {"base", [] { say(AaSNTPBaseSetTag(number())); }},
    {"sylk",
     [] {
         const std::string path = word(), server = word();
         say(AaSNTPConfigureSylk(path.c_str(), 46, "0.0.0.0", server.c_str(), "0.0.0.0"));
     }},
    {"server",
     [] {
         char address[AASNTP_SHORT_ADDRESS_SIZE] = {};
         say(AaSNTPGetServerIpAddress(address));
         say(address);
     }},
    {"start", [] { say(AaSNTPStart(0)); }},
    {"stop", [] { say(AaSNTPStop()); }},
    {"status", [] { say(AaSNTPStatus()); }},
    {"connected", [] { say(AaSNTPConnectionStatus()); }},
};

int runHarmless(char** command)
{
    std::vector<sock_filter> filter = {BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr))};
    // capset, because the program also asks for the right to set the clock.
    for (const u32 call :
         {SYS_clock_settime, SYS_settimeofday, SYS_clock_adjtime, SYS_adjtimex, SYS_capset}) {
        filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1));
        filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO));
    }
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
    const sock_fprog program = {u16(filter.size()), filter.data()};
    if (prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
        prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) == 0)
        execvp(command[0], command);
    perror(command[0]);
    return 1;
}

} // namespace

int main(int argc, char** argv)
{
    if (!getenv("QOX_SEALED")) {
        std::cerr << "only for sealed nodes: it changes /etc/localtime and ends ntpd\n";
        return 1;
    }
    if (argc > 1)
        return runHarmless(argv + 1);
    qoxApplicationStart();
    converse("up", [](const std::string& line) {
        words = std::istringstream(line);
        orders.at(word())();
    });
    qoxApplicationStop();
}
