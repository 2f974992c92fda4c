// An application with files for snapshots and backups and with things to trace: one order a line, one answer
// a line (support/courier.py).
#include "AaConfigRad.h"
#include "AaConfigTag.h"
#include "AaCpuProfiler.h"
#include "AaFile.h"
#include "AaPostmortem.h"
#include "AaSysLog.h"
#include "AaSysTime.h"
#include "AaTrace.h"
#include "AaTrbl.h"
#include "Partner.h"
#include <atomic>
#include <csignal>
#include <iomanip>
#include <mutex>
#include <set>
#include <thread>
#include <utility>

namespace {

std::mutex callsLock;
std::string& calls = *new std::string;
std::set<std::string>& callbackNames = *new std::set<std::string>;

// The file's name decides what its callbacks do: "prepare5" fails with 5, "storehang" never returns from its
// store callback, "storebig" has no memory in it.
int called(const std::string& callback, const std::string& name)
{
    {
        const std::lock_guard held(callsLock);
        calls += callback + ":" + name + " ";
    }
    if (!name.starts_with(callback))
        return 0;
    while (name.ends_with("hang"))
        pause();
    if (name.ends_with("big"))
        throw std::bad_alloc();
    return atoi(name.c_str() + callback.size());
}

int prepare(const char* name, const void*)
{
    return called("prepare", name);
}

int store(const char* name, const void*)
{
    if (const int result = called("store", name))
        return result;
    SAaFileStream* file = AaFileOpen(name, "w");
    AaFileWrite(name, 1, std::string(name).size(), file);
    return AaFileClose(file);
}

int release(const char* name, const void*)
{
    called("delete", name);
    return AaFileRemove(name);
}

void beforeSnapshot(u32 coverage, const void* name)
{
    called("before" + std::to_string(coverage), static_cast<const char*>(name));
}

// Starts a thread that uses all processor time, and returns its id.
int startBurning(bool isDeaf)
{
    std::atomic<int> id{0};
    std::thread([&id, isDeaf] {
        sigset_t signals;
        sigfillset(&signals);
        pthread_sigmask(isDeaf ? SIG_BLOCK : SIG_UNBLOCK, &signals, nullptr);
        pthread_setname_np(pthread_self(), "burn er/1");
        id = gettid();
        for (SAaTime time; !isDeaf;)
            AaSysTimeConvertSecondsToTime(time_t(random()), &time);
        pause();
    }).detach();
    while (!id)
        usleep(1000);
    return id;
}

// Sends each message to the drain service and to a missing node.
void sendMany(u16 id, u32 count)
{
    const u32 drain = AaSysComSicadGet(AASYSCOM_CONTROL_DRAIN_CPID, AaSysComGetOwnNid());
    while (count--) {
        AaSysComMsgSendC(id, "ABCD", 4, drain, drain, 0);
        AaSysComMsgSendC(id, "ABCD", 4, 0x12010700, drain, 0);
    }
}

std::string obey(std::istringstream words)
{
    std::string order, name, text;
    u32 number = 0;
    words >> order >> std::quoted(name) >> number >> std::quoted(text);
    const char* const word = name.c_str();
    const std::string path = "/ram/" + name.substr(0, 70);
    i64 result = 0;
    if (order == "register" || order == "oneshot")
        result = (order == "register" ? AaTrblFileRegister : AaTrblFileRegisterOneShot)(
            word, path.c_str(), number, 0, prepare, store, release, nullptr);
    else if (order == "unregister")
        result = AaTrblFileUnregister(word);
    else if (order == "registered")
        result = AaTrblIsFileRegistered(word);
    else if (order == "flush")
        result = AaTrblIntFlushFiles();
    else if (order == "before")
        result = AaTrblPreSnapshotCbRegister(word, beforeSnapshot, callbackNames.insert(name).first->c_str());
    else if (order == "notbefore")
        result = AaTrblPreSnapshotCbUnRegister(word);
    else if (order == "file" || order == "directory")
        result =
            (order == "file" ? AaPostmortemAddFileToBackUpList : AaPostmortemAddDirectoryToBackUpList)(word);
    else if (order == "backup")
        result = AaPostmortemGenerateBackUpScript();
    else if (order == "tag")
        result = text.empty() ? AaConfigTagPublicSetU32(word, number)
                              : AaConfigTagPublicSetString(word, text.c_str(), u32(text.size() + 1));
    else if (order == "rad")
        result = AaConfigRadSetValue(u32(std::stoul(name)), number);
    else if (order == "burn")
        result = startBurning(name == "deaf");
    else if (order == "profile")
        result = AaCpuProfilerCollectTrace(int(number), name == "-" ? nullptr : word);
    else if (order == "twice")
        AaTraceTracingModeSet(1);
    else if (order == "print")
        for (u32 i = 0; i < number; ++i)
            AaSysLogPrint(EAaSysLogSeverityLevel_Vip, "%s %u %0100d", word, i, 0);
    else if (order == "send")
        sendMany(u16(std::stoul(name)), number);
    else if (const std::lock_guard held(callsLock); order == "calls")
        return std::exchange(calls, {});
    return std::to_string(result);
}

} // namespace

int main()
{
    qoxApplicationStart();
    converse(getpid(), [](const std::string& line) { std::cout << obey(std::istringstream(line)); });
    qoxApplicationStop();
}
