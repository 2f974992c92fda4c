// The command "mema".
#include "AaMem.h"
#include "AaShell.h"
#include "AaTagValues.h"
#include "Eu/Eus.h"
#include "Shell/Commands.h"
#include "Switch.h"

namespace aamemadapter {
namespace {

using Words = std::span<const std::string_view>; // each word ends with a NUL

void printHelp(const char* command)
{
    aaShellUsage(
        command, "QOX MemAdapter Service Command",
        {"    %s { -s [ ON { [ aamem | malloc ] [quar <n>] }  | { mallocToFile [<file>] } ] | OFF ] }",
         "         | { -d [ <pool id> ] [ <dump facility> ] [ <file> ] }",
         "         | { -q [ <pool id> ] } | { -h }",
         "",
         "<operation>:",
         "    -s  Set or show status of Alloc. Tracing",
         "    -d  Dump pool allocations (mode 'aamem') or heap allocations (mode 'malloc')",
         "    -q  Query pool statistics",
         "    -h  Show this help",
         "",
         "<pool id>:",
         "    valid pool identifier",
         "    (after '-d' only relevant if Alloc. Tracing mode is 'aamem')",
         "",
         "<dump facility>:",
         "    -g    Dump to gzip file   (has to be followed by <file>)",
         "    -z    Dump to zip archive (has to be followed by <file>)",
         "    -l    Dump to syslog",
         "",
         "quar <n>:",
         "    with quarantine behavior turned on; quarantine list is n elements long",
         "",
         "<file>:",
         "    zip archive name     (after option -z in case of operation -d)",
         " or gzip compressed file (after option -g in case of operation -d)",
         "",
         "EXAMPLES",
         "    %s -s             (show current status of Alloc. Tracing)",
         "    %s -s ON          (switch Alloc. Tracing on)",
         "    %s -s ON quar 100 (switch Alloc. Tracing on; enable quarantine behavior with 100 elements",
         "    %s -s OFF         (switch Alloc. Tracing off)",
         "    %s -s ON aamem    (set Alloc. Tracing mode to tracing of allocation through AaMem interfaces "
         "only)",
         "    %s -s ON malloc   (set Alloc. Tracing mode to tracing of malloc)",
         "    %s -s ON malloc quar 100",
         "                        (set Alloc. Tracing mode to tracing of malloc; enable quarantine behavior "
         "with 100 elements",
         "    %s -s ON mallocToFile",
         "                        (set Alloc. Tracing mode to tracing of malloc and free directly to file "
         "/rpram/mema_dump.log (by default))",
         "    %s -s ON mallocToFile /rpram/mdmp1.log",
         "                        (set Alloc. Tracing mode to tracing of malloc and free directly to file "
         "/rpram/mdmp1.log)",
         "    %s -d             (dump allocations for all pools to shell)",
         "    %s -d 1           (dump allocations for pool with id 1 to shell)",
         "    %s -d -l          (dump allocations for all pools to syslog)",
         "    %s -d 0 -l        (dump allocations for pool with id 0 to syslog)",
         "    %s -d -z <file>   (dump allocations for all pools to zip archive)",
         "    %s -d 0 -z <file> (dump allocations for pool with id 0 to zip archive)",
         "    %s -d -g <file>   (dump allocations for all pools to gzip file)",
         "    %s -d 1 -g <file> (dump allocations for pool with id 1 to gzip file)",
         "    %s -q             (query pool statistic for all pools)",
         "    %s -q 2           (query pool statistic for pool with id 2)",
         ""});
}

// Relies on the NUL behind each word, since strtol() gets no length. A word without leading
// digits, such as "-l", gives nothing; text after the digits is ignored, so "12x" gives 12.
std::optional<i32> numberIn(std::string_view word)
{
    char* end;
    const long number = strtol(word.data(), &end, 10);
    return end != word.data() ? std::optional(i32(number)) : std::nullopt;
}

// A missing tag counts as 0, thus as disabled. The complaint is the start of the printed line, so
// that each caller can say what is not possible.
bool isAdapterEnabled(const char* complaint)
{
    if (aaTagU32(aaTagMemAdapterEnabled).value_or(0))
        return true;
    shellLine("%s: AaMemAdapter is disabled through config tag! (%s=%u)", complaint, aaTagMemAdapterEnabled,
              0);
    return false;
}

// Takes the mode as an argument because switchOn() reports the mode that was asked for, which may
// differ from the effective one.
void tellMissingWrapper(const char* mode)
{
    shellLine("Alloc. Tracing for mode %s is not possible: this process is not linked against %s!", mode,
              wrapperLibrary);
}

// Prints the reason itself when it returns false, so callers just stop. Mode aamem needs no
// wrapper library; the malloc modes need it mapped into this process.
bool isTracingPossible()
{
    if (!isAdapterEnabled("Alloc. Tracing is not possible"))
        return false;
    if (effectiveMode() == Mode::AaMem || AaMemAdapter_Helpers_IsDynLibMapped(wrapperLibrary))
        return true;
    tellMissingWrapper(nameOf(effectiveMode()));
    return false;
}

i32 showStatus()
{
    // The reason is already printed, and a status that can't be shown still counts as a completed
    // command.
    if (!isTracingPossible())
        return commandDone;
    shellLine("Alloc. Tracing status: %s", AaMemAdapter_AllocTracing_IsEnabled() ? "ON" : "OFF");
    shellLine("Alloc. Tracing mode:   %s", nameOf(effectiveMode()));
    // A length of 0 means that there is no quarantine, so the line is left out.
    if (const u32 length = AaConfigRadGetValue(quarantineLengthKey))
        shellLine("(Quarantine Behaviour is enabled with %u elements.)", length);
    return commandDone;
}

// Changes the parameter; the controller sees that and switches tracing.
i32 setStatus(bool on)
{
    // For ON there are three cases: tracing is active, so nothing happens; the parameter is
    // already 1 but tracing is off, so the state is derived anew; otherwise 1 is written. Writing
    // an equal value would not be seen as a change. A failed write is printed, but the command
    // still returns commandDone.
    if (bool(AaMemAdapter_AllocTracing_IsEnabled()) == on)
        shellLine("Nothing done: Alloc. Tracing status already is %s", on ? "ON" : "OFF");
    else if (AaConfigRadGetValue(tracingEnableKey) ==
             on) // it had this value at the start, so there is no change to report
        deriveStateAgain();
    else if (AaConfigRadSetValue(tracingEnableKey, on) != EAaConfigRet_Ok)
        shellLine("ERROR: Could not set RAD tag for Alloc. Tracing %s!", on ? "enabling" : "disabling");
    return commandDone;
}

void printStatus(const SAaMemAdapterPoolStatus& status)
{
    shellLine("        total size                 = %u", status.totalSize);
    shellLine("        theoretical max. pool size = %u", status.maximumSize);
    shellLine("        total free                 = %u", status.totalFree);
    shellLine("        biggest continuous block   = %u", status.biggestBlock);
    shellLine("        max. used size (peak)      = %u", status.peakUsed);
    shellLine("        biggest free buffer        = %u", status.biggestFree);
    shellLine("        number of allocations      = %u", status.allocations);
    shellLine("        requested byte amount      = %u", status.requested);
}

// On success the query hands over an array of count entries, which this function has to release
// with AaMemUnRef() after the last one is printed. After a failure it returns early and touches
// neither pools nor count.
void queryAll()
{
    SAaMemAdapterPoolStatus* pools;
    size_t count;
    if (AaMemAdapterQuery(AAMEMADAPTER_ALL_POOLS, &pools, &count) != EAaMemAdapterRet_Ok)
        return shellLine("ERROR: AaMemAdapterQuery() failed!)");
    aaShellLine();
    shellLine("FOUND STATUS INFORMATION FOR %i POOLS", int(count));
    // The number in brackets is a running number from 1; it is independent of the pool id printed
    // next to it.
    for (int number = 0; const SAaMemAdapterPoolStatus& status : std::span(pools, count)) {
        aaShellLine();
        shellLine("(%i) Pool Status for Pool Id %i:", ++number, status.poolId);
        printStatus(status);
    }
    AaMemUnRef(&pools);
}

// The status lies on the stack, so unlike in queryAll() there is nothing to release. An unknown
// pool id gets its own message, since it is a mistake in the input and not a failure of the query.
void queryOne(i32 poolId)
{
    SAaMemAdapterPoolStatus status;
    size_t count;
    const u32 result = AaMemAdapterOnePoolQuery(poolId, &status, &count);
    if (result == EAaMemAdapterRet_NoSuchPool)
        return shellLine("ERROR: AaMemAdapterOnePoolQuery() failed with 'given pool id doesn't exist'!");
    if (result != EAaMemAdapterRet_Ok)
        return shellLine("ERROR: AaMemAdapterOnePoolQuery() failed!)");
    aaShellLine();
    shellLine("Pool Status for Pool Id %i:", poolId);
    printStatus(status);
}

// Returns the destination that the words after "-d" and its pool id select.
std::optional<Sink> sinkFor(Words words)
{
    // The number of words is checked before any word is read, so an index can't go past the end.
    // Without words the dump goes to the shell.
    if (words.empty())
        return shellSink();
    if (words.size() == 1 && words[0] == "-l")
        return logSink();
    // Both functions have the same signature, so the option picks one and the file name is passed
    // on. Using data() as a C string is valid because each word ends with a NUL.
    if (words.size() == 2 && (words[0] == "-z" || words[0] == "-g"))
        return (words[0] == "-z" ? zipSink : gzipSink)(words[1].data());
    // An empty result is not yet an error: dump() takes it as a hint that the first word may be a
    // pool id.
    return {};
}

// Interprets the words after the command name. run() picks the operation by the first word and
// passes the rest on, so each method sees just its own arguments. Wrong syntax ends in refuse(),
// which prints the help.
class Mema {
public:
    explicit Mema(const char* command) : command_(command) {}

    i32 run(Words words) const
    {
        // Without words the help counts as success. "-h" followed by more words doesn't match here
        // and ends in refuse(), which prints the same help but returns commandFailed.
        if (words.empty() || (words.size() == 1 && words[0] == "-h")) {
            printHelp(command_);
            return commandDone;
        }
        const Words rest = words.subspan(1);
        return words[0] == "-d"   ? dump(rest)
               : words[0] == "-q" ? query(rest)
               : words[0] == "-s" ? status(rest)
                                  : refuse();
    }

private:
    static constexpr char noPoolId[] = "pool id parameter has to be a valid number";

    // An empty reason prints the help alone, for input where no single word can be blamed.
    i32 refuse(const std::string& reason = {}) const
    {
        if (!reason.empty()) {
            shellLine("ERROR: %s", reason.c_str());
            aaShellLine();
        }
        printHelp(command_);
        return commandFailed;
    }

    i32 query(Words words) const
    {
        if (words.size() > 1)
            return refuse();
        // No word means all pools. A number equal to AAMEMADAPTER_ALL_POOLS has the same effect,
        // since the choice below looks at the value alone.
        const std::optional<i32> poolId = words.empty() ? AAMEMADAPTER_ALL_POOLS : numberIn(words[0]);
        if (!poolId)
            return refuse(noPoolId);
        *poolId == AAMEMADAPTER_ALL_POOLS ? queryAll() : queryOne(*poolId);
        return commandDone;
    }

    // Finds out whether a pool id is given by trying twice. For "0 -z a.zip" the three words
    // select no sink; without the first they are "-z a.zip" and select the zip sink, so "0" must
    // be the pool id. For "-l" the first try succeeds and the dump covers all pools.
    i32 dump(Words words) const
    {
        std::optional<i32> poolId = AAMEMADAPTER_ALL_POOLS;
        std::optional<Sink> sink = sinkFor(words);
        if (!sink) {
            // Dropping the first word is valid here: an empty list selects the shell sink, so a
            // missing sink proves that there is at least one word.
            if (!(sink = sinkFor(words.subspan(1))))
                return refuse();
            if (!(poolId = numberIn(words[0])))
                return refuse(noPoolId);
            // A pool id has a meaning in mode aamem only, so the other modes refuse it, except
            // together with "-g", where the dump goes on.
            const bool isGzip = words.size() > 1 && words[1] == "-g";
            if (!isGzip && effectiveMode() != Mode::AaMem) {
                shellLine(
                    "ERROR: pool id parameter is not relevant, since Alloc. Tracing mode currently is '%s'",
                    nameOf(effectiveMode()));
                return commandFailed;
            }
        }
        // The check comes first and prints its own reason, so the dump isn't even tried when
        // tracing is impossible. In both cases the command returns commandDone.
        if (isTracingPossible() &&
            AaMemAdapterDump(AAMEMADAPTER_DUMP_TYPE_ALLOCATIONS, *poolId, &*sink) != EAaMemAdapterRet_Ok)
            shellLine("ERROR: AaMemAdapterDump() failed!)");
        return commandDone;
    }

    i32 status(Words words) const
    {
        if (words.empty())
            return showStatus();
        // Tested before the number of words, because ON is the one status that takes further
        // arguments.
        if (words[0] == "ON")
            return switchOn(words.subspan(1));
        if (words.size() == 1)
            return words[0] == "OFF" ? setStatus(false)
                                     : refuse("Alloc. Tracing only can be switched ON or OFF");
        if (words.size() > 2)
            return refuse();
        // Two words are left here, such as "OFF malloc", and the message depends on whether the
        // first one was valid.
        return refuse(words[0] == "OFF" ? "Alloc. Tracing only can be switched OFF without further arguments"
                                        : "Alloc. Tracing only can be switched ON (with mode) or OFF");
    }

    // words: nothing, <mode>, mallocToFile <file>, or [aamem | malloc] quar <n>.
    i32 switchOn(Words words) const
    {
        // The quarantine is recognised by the word before the last. "malloc quar 100" has "quar"
        // at index 1, gives length 100 and leaves "malloc" as the mode; "quar 100" leaves no mode
        // at all. "mallocToFile quar 100" is refused, as three words need aamem or malloc in
        // front.
        const size_t count = words.size();
        const bool hasQuarantine = count >= 2 && words[count - 2] == "quar";
        if (count > 3 || (count == 3 && !(hasQuarantine && (words[0] == "aamem" || words[0] == "malloc"))))
            return refuse();
        if (!isAdapterEnabled("ERROR: Alloc. Tracing cannot be turned on"))
            return commandFailed;
        std::optional<i32> length;
        if (hasQuarantine) {
            // A negative number is refused because the length is stored as u32, where -1 would
            // become 4294967295.
            if (!(length = numberIn(words.back())) || *length < 0)
                return refuse("invalid number for quarantine elements");
            words = words.first(count - 2);
        }
        // Two words can remain only when there was no quarantine, and then the second one has to
        // be the file of mallocToFile.
        if (words.size() == 2 && words[0] != "mallocToFile")
            return refuse();
        // The mode is settled before anything else is stored: an unknown mode or a missing wrapper
        // returns from the switch, so the quarantine length and the tracing parameter stay as they
        // were. A mode that was already set is only noted, and the command goes on.
        if (!words.empty()) {
            const char* const mode = words[0].data();
            switch (AaMemAdapter_AllocTracing_SetModeFromString(mode, words.size() == 2 ? words[1].data()
                                                                                        : nullptr)) {
            case EAaMemAdapterModeRet_Unknown:
                return refuse("unknown mode '" + std::string(mode) + "' for Alloc. Tracing");
            case EAaMemAdapterModeRet_NoWrapper:
                shellLine("ERROR: mode '%s' for Alloc. Tracing is not allowed", mode);
                tellMissingWrapper(mode);
                return commandDone;
            case EAaMemAdapterModeRet_AlreadySet:
                shellLine("Note: Alloc. Tracing mode already was '%s'", mode);
            }
        }
        // Stored before setStatus(true), so the length is in place when tracing starts. A failure
        // is reported but doesn't stop the switch.
        if (length && AaConfigRadSetValue(quarantineLengthKey, u32(*length)) != EAaConfigRet_Ok)
            shellLine("ERROR: Could not set RAD tag for quarantine behavior!");
        // If tracing is already on, it uses the new length at once.
        return length && words.empty() && AaMemAdapter_AllocTracing_IsEnabled() ? commandDone
                                                                                : setStatus(true);
    }

    // Points to argv[0] and isn't owned, so the object must not outlive the call of the command.
    const char* command_;
};

} // namespace

// The words are views of the strings in argv, which gives them the NUL that the parsing relies on.
// The temporary vector lives until run() returns, so the spans made from it must not be kept
// longer.
i32 AaMemAdapterShellMemaCommand(i32 argc, char** argv)
{
    return Mema(argv[0]).run(std::vector<std::string_view>(argv + 1, argv + argc));
}

} // namespace aamemadapter

i32 AaMemAdapterAddShellCommands(void)
{
    AaShellAddCommand("mema", "QOX mem adapter services", aamemadapter::AaMemAdapterShellMemaCommand);
    return AaShellAddCommand("mtrace", "Help command for glibc mtrace functionality",
                             aamemadapter::AaMemAdapterShellMtraceCommand);
}
