// An application that works through its arguments and then through the lines of its standard input, words
// separated by tabs. After each line, it answers ".". It prints into the node's log (feature
// "EXTLOG/ClimateControl"):
//   print SEVERITY TEXT            severity 1 (debug) to 5
//   many NAME THREADS COUNT PAUSE  each thread t prints "NAME t<t> n<n>", n from 1 to COUNT, and sleeps PAUSE
//                                  microseconds after each print
//   system COUNT TEXT              prints an error for the SYSTEM log, COUNT times without a pause
//   domain ID NAME SIZE            registers a log domain and prints into it from now on
//   rad KEY VALUE                  sets an R&D value of this process
//   send ID PAYLOAD                to the logging service, bytes as hexadecimal text; writes the answer's
//                                  payload, or "-"
//   post ID PAYLOAD                the same without waiting for an answer
//   interrupt TEXT                 prints as a signal handler would
//   signals COUNT                  makes messages while a signal handler prints, COUNT times
#include "AaConfigRad.h"
#include "AaSysLog.h"
#include "AaSysLogMsg.h"
#include "Partner.h"
#include <atomic>
#include <csignal>
#include <sys/time.h>
#include <thread>

namespace {

constexpr u32 feature = 0x23000A;

void printMany(const char* name, u32 threads, u32 count, u32 pause)
{
    std::vector<std::thread> all;
    for (u32 t = 0; t < threads; ++t)
        all.emplace_back([=] {
            for (u32 n = 1; n <= count; ++n) {
                AaSysLogPrintE(EAaSysLogSeverityLevel_Err, feature, "%s t%u n%u", name, t, n);
                if (pause)
                    usleep(pause);
            }
        });
    for (auto& thread : all)
        thread.join();
}

void send(u16 id, const char* hex, bool isAnswered)
{
    const Address self;
    sendHex(AaSysComSicadGet(AASYSLOG_CPID, AASYSCOM_NODE_LOCAL), id, hex, self);
    if (isAnswered) {
        void* message = AaSysComMsgReceive(60'000'000);
        if (message)
            printPayload(message);
        puts(message ? "" : "-");
        AaSysComMsgDestroy(&message);
    }
}

void beInterrupted(u32 count)
{
    static std::atomic<u32> signals;
    signals = 0;
    signal(SIGALRM, [](int) { AaSysLogPrintI(EAaSysLogSeverityLevel_Err, "signal %u", u32(++signals)); });
    itimerval every{{0, 100}, {0, 100}};
    setitimer(ITIMER_REAL, &every, nullptr);
    while (signals < count) {
        void* message = AaSysComMsgCreate(1, 100, 0);
        AaSysComMsgDestroy(&message);
    }
    every = {};
    setitimer(ITIMER_REAL, &every, nullptr);
}

void work(const std::vector<std::string>& words)
{
    for (size_t i = 0; i < words.size();) {
        const std::string& word = words[i++];
        auto next = [&] { return i < words.size() ? words[i++].c_str() : ""; };
        if (word == "print") {
            const auto severity = EAaSysLogSeverityLevel(number(next()));
            AaSysLogPrintE(severity, feature, "%s", next());
        } else if (word == "many") {
            const char* name = next();
            const u32 threads = number(next()), count = number(next());
            printMany(name, threads, count, number(next()));
        } else if (word == "system") {
            const u32 count = number(next());
            const char* text = next();
            for (u32 n = 0; n < count; ++n)
                AaSysLogSystemPrint(EAaSysLogSystemSeverity_Err, feature, "%s", text);
        } else if (word == "domain") {
            const u32 id = number(next());
            const char* name = next();
            AaConfigRadSetValue(0x10094, 1); // allows a domain of any size
            const u32 result = AaSysLogRegisterDomainBuffer(id, name, 0, number(next()));
            printf("%u %u\n", result, AaSysLogSetLogDomain(id));
        } else if (word == "rad") {
            const u32 key = number(next());
            AaConfigRadSetValue(key, number(next()));
        } else if (word == "interrupt") {
            AaSysLogPrintI(EAaSysLogSeverityLevel_Err, "%s", next());
        } else if (word == "signals") {
            beInterrupted(number(next()));
        } else if (word == "send" || word == "post") {
            const u16 id = u16(number(next()));
            send(id, next(), word == "send");
        }
    }
}

} // namespace

int main(int count, char** argv)
{
    setvbuf(stdout, nullptr, _IOLBF, 0);
    qoxApplicationStart();
    work({argv + 1, argv + count});
    for (std::string line; std::getline(std::cin, line); puts("."))
        work(wordsOf(line));
    qoxApplicationStop();
}
