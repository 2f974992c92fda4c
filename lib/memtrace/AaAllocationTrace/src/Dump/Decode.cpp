// Makes the decoded report: reads the raw files back, counts records with the same backtrace together, and
// replaces return addresses by names.
#include "AaFormat.h"
#include "AaNativePath.h"
#include "Dump/Report.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>
#include <fstream>

namespace aaallocationtrace {
namespace {

using Backtrace = std::vector<void*>;
using HeapText = std::unique_ptr<char, decltype(&free)>;

// One parsed line of a raw file. The backtrace pointer leads into Decoder::backtraces_, so a Trace
// must not outlive its Decoder. Records with equal backtraces hold the same pointer, which lets
// them be grouped without comparing frames.
struct Trace {
    SSingleTraceTimeInfo times;
    uintptr_t pointer;
    size_t size;
    const Backtrace* backtrace;
};

// Sums up the records that share one backtrace. The vector of times can be shorter than count,
// because records without an allocation time are counted but add no time.
struct Entry {
    const Backtrace* backtrace = nullptr;
    u32 count = 0;
    size_t totalSize = 0;
    std::vector<SSingleTraceTimeInfo> times;
};

// Gives the file, symbol, offset and address, such as "libx.so run+16 [0x7f10]". If dladdr finds
// no symbol, the text of backtrace_symbols is used, and if that fails too, the bare address.
std::string decodeBacktrace(void* address)
{
    constexpr size_t longest = 511;
    Dl_info info;
    if (!dladdr(address, &info) || !info.dli_saddr || !info.dli_sname) {
        // backtrace_symbols returns the array and its strings in one heap block, so a single free
        // releases both. The text is copied before that happens.
        const std::unique_ptr<char*, decltype(&free)> symbols(backtrace_symbols(&address, 1), free);
        return symbols ? std::string(*symbols).substr(0, longest) : aaFormat("[%p]", address);
    }
    // Names without a leading underscore are not demangled, because __cxa_demangle also accepts
    // type codes: a C function called "i" would be printed as "int". If demangling fails, the
    // pointer is null and the raw name is printed.
    const HeapText demangled(
        *info.dli_sname == '_' ? abi::__cxa_demangle(info.dli_sname, nullptr, nullptr, nullptr) : nullptr,
        free);
    return aaFormat("%s %s+%zd [%p]", info.dli_fname, demangled ? demangled.get() : info.dli_sname,
                    static_cast<char*>(address) - static_cast<char*>(info.dli_saddr), address)
        .substr(0, longest);
}

class Decoder {
public:
    explicit Decoder(const Config& config) : config_(config) {}
    void readAllFilesToMemory();
    void matchUntracedFreeWithAllocations();
    void keepLastOfEachAddress();
    bool writeReport(bool ofFreed);

private:
    void readFile(std::string path, EPoolType type);
    void processSingleLine(const std::string& line, EPoolType type);
    std::vector<Entry> createUniqueTraces(bool ofFreed) const;
    void writeEntry(ReportText& out, const Entry& entry, bool ofFreed);

    // Held by reference, so the configuration must outlive the decoder.
    const Config& config_;
    // A set keeps its elements in place when others are inserted. The pointers in Trace and Entry
    // rely on this, so a vector would not do here.
    std::set<Backtrace> backtraces_;
    std::vector<Trace> allocations_, frees_;
    // Shared by both reports: an address decoded for the leaks is not looked up again for the
    // history.
    std::unordered_map<void*, std::string> decodedSymbols_;
};

void Decoder::readAllFilesToMemory()
{
    const auto entries = listDumpDirectory(config_, __func__);
    if (!entries)
        return;
    // The pointers refer to elements of entries, which must stay unchanged until the loop below
    // ends.
    std::vector<std::pair<RawFileName, const DirectoryEntry*>> files;
    for (const DirectoryEntry& entry : *entries)
        if (const auto name = readRawFileName(entry.name, program_invocation_short_name);
            name && name->isOwn())
            files.emplace_back(*name, &entry);
    // Directory order says nothing about age. keepLastOfEachAddress() takes a later position in
    // allocations_ to mean a later allocation, so the files must be read from oldest to newest.
    std::ranges::sort(files, {}, [](const auto& file) { return file.first.time; });
    for (const auto& [name, entry] : files) {
        print.dbg("%s(): Reading traces from \"%s\" ", __func__, entry->name.c_str());
        readFile(entry->path, name.type);
    }
    print.dbg("%s(): There were parsed %zu lines !", __func__, allocations_.size() + frees_.size());
}

// Takes the path by value because it is shortened for a packed file: "a.log.xz" is unpacked to
// "a.log", which is then read.
void Decoder::readFile(std::string path, EPoolType type)
{
    static constexpr char step[] = "readAllFilesToMemory";
    if (constexpr std::string_view xz = ".xz"; path.ends_with(xz)) {
        const std::string packed = path;
        path.resize(path.size() - xz.size());
        if (const i32 result = AaFileXzDecompress(packed.c_str(), path.c_str()))
            return print.wrn("%s(): Failed to decompress \"%s\" ,retVal = %d", step, packed.c_str(), result);
        if (const i32 result = AaFileRemove(packed.c_str()))
            return print.wrn("%s(): Failed to remove \"%s\" ,retVal = %d", step, packed.c_str(), result);
    }
    std::ifstream file(aaNativePath(path));
    if (!file)
        return print.err("%s(): Failed to open \"%s\" !", step, path.c_str());
    for (std::string line; std::getline(file, line);)
        processSingleLine(line, type);
    // The content is now in memory. A raw file left in the directory would be picked up by
    // compressToZip() next to the decoded reports.
    if (const i32 result = AaFileRemove(path.c_str()))
        print.wrn("%s(): Failed to remove \"%s\", retVal = %d", step, path.c_str(), result);
}

// Splits a line at its semicolons into two decimal times, a hexadecimal address, a decimal size
// and hexadecimal return addresses. For example, "100;0;7f10;32;4005d0;400710" is a block of 32
// bytes at 0x7f10 with two frames.
void Decoder::processSingleLine(const std::string& line, EPoolType type)
{
    const char* rest = line.c_str();
    // At the end of the line strtoull finds no digits and leaves end at rest, so further calls
    // keep returning 0 and never pass the terminator.
    const auto field = [&](int base) { // returns 0 if the field is missing
        char* end;
        const u64 value = strtoull(rest, &end, base);
        rest = end + (*end == ';');
        return value;
    };
    // The braces matter: they guarantee evaluation from left to right, and each call of field()
    // consumes the next part of the line.
    Trace trace{{time_t(field(10)), time_t(field(10))}, field(16), field(10), nullptr};
    // Drops empty lines and lines that break off before the address.
    if (trace.pointer == 0)
        return;
    // With both times zero, createUniqueTraces() treats the record as not freed and no time stamps
    // are printed.
    if (!config_.allocationTimestampEnabled)
        trace.times = {};
    Backtrace backtrace;
    // Ends at the configured depth, at a zero address or at the end of the line. The depth is
    // tested first, so that no further field is consumed.
    for (u64 address; backtrace.size() < config_.callStackDepth && (address = field(16)) != 0;)
        backtrace.push_back(reinterpret_cast<void*>(address));
    // For a known backtrace, insert() returns the element already stored, so equal backtraces get
    // the same address.
    trace.backtrace = &*backtraces_.insert(std::move(backtrace)).first;
    (type == EPoolType_UnmatchedFree ? frees_ : allocations_).push_back(trace);
}

// A free has no record in the pool if that record was already written to a file. It then belongs to the
// latest earlier allocation of its address.
void Decoder::matchUntracedFreeWithAllocations()
{
    print.dbg("%s(): [ENTRY] Matching free traces with allocations", __func__);
    const auto keyOf = [](const Trace& trace) {
        return std::pair(trace.pointer, trace.times.allocationTime);
    };
    // Sorted by address, then by time, so the allocations of one address are neighbours in order
    // of age. Records that already have a deallocation time are left out.
    std::multimap<std::pair<uintptr_t, time_t>, Trace*> open;
    for (Trace& trace : allocations_)
        if (trace.times.deallocationTime == 0)
            open.emplace(keyOf(trace), &trace);
    u32 matches = 0;
    for (const Trace& freed : frees_) {
        // Finds the first allocation after the free; the one before it is the candidate. With
        // allocations of an address at 10 and 20, a free at 15 takes the one at 10. A free at 20
        // takes the one at 20, since both can fall in the same second.
        auto candidate = open.upper_bound(keyOf(freed));
        // The test for begin() must come first, as there is nothing before it to step back to. The
        // previous element may also belong to a lower address.
        if (candidate == open.begin() || (--candidate)->second->pointer != freed.pointer)
            continue;
        // In a free record, the first time is the moment of the free.
        candidate->second->times.deallocationTime = freed.times.allocationTime;
        // A closed allocation must not be matched by a second free.
        open.erase(candidate);
        ++matches;
    }
    print.dbg("%s(): [EXIT] Matched %u elements", __func__, matches);
}

// Without times, frees can't be matched to records. But only the last block at an address can be live.
void Decoder::keepLastOfEachAddress()
{
    std::set<uintptr_t> later;
    // Walking backwards, the first record seen for an address is its newest and is kept. The kept
    // records gather at the end of the vector: for addresses A, B, A, the last two remain and the
    // first is erased.
    const auto earlier = std::remove_if(allocations_.rbegin(), allocations_.rend(), [&](const Trace& trace) {
        return !later.insert(trace.pointer).second;
    });
    allocations_.erase(allocations_.begin(), earlier.base());
}

std::vector<Entry> Decoder::createUniqueTraces(bool ofFreed) const
{
    std::vector<Entry> entries;
    // Holds positions instead of pointers, because entries may move its elements when it grows.
    std::unordered_map<const Backtrace*, size_t> places;
    for (const Trace& trace : allocations_) {
        if ((trace.times.deallocationTime != 0) != ofFreed)
            continue;
        // The size is read before the new entry is appended, so it is the position that entry will
        // get.
        const auto [place, isNew] = places.try_emplace(trace.backtrace, entries.size());
        Entry& entry = isNew ? entries.emplace_back(Entry{trace.backtrace}) : entries[place->second];
        ++entry.count;
        entry.totalSize += trace.size;
        if (trace.times.allocationTime != 0)
            entry.times.push_back(trace.times);
    }
    // Ascending, so the largest totals stand at the end of the report, next to the summary.
    std::ranges::sort(entries, {}, &Entry::totalSize);
    return entries;
}

void Decoder::writeEntry(ReportText& out, const Entry& entry, bool ofFreed)
{
    out(ofFreed ? "\n%zu bytes were allocated in %u blocks and deallocated\n"
                : "\n%zu bytes in are possibly lost in %u blocks\n",
        entry.totalSize, entry.count);
    // The number grows only with printed lines. A leak whose time can't be converted is skipped
    // without leaving a gap.
    for (int number = 0; const SSingleTraceTimeInfo& times : entry.times) {
        const std::string allocated = localTimeText(times.allocationTime);
        if (ofFreed)
            out("\tallocation;deallocation %d time stamp [%s;%s]\n", ++number, allocated.c_str(),
                localTimeText(times.deallocationTime).c_str());
        else if (!allocated.empty())
            out("\tallocation %d time stamp [%s]\n", ++number, allocated.c_str());
    }
    for (int number = 0; void* address : *entry.backtrace) {
        // A new address gets an empty string here, which marks it as not decoded yet.
        std::string& symbol = decodedSymbols_[address];
        if (symbol.empty())
            symbol = decodeBacktrace(address);
        out("\tbt:[%d] %s \n", ++number, symbol.c_str());
    }
}

// Having nothing to report counts as success, and no file is created then.
bool Decoder::writeReport(bool ofFreed)
{
    const char* const step = ofFreed ? "writeHistoryTracesReportToFile" : "writeLeakReportToFile";
    const std::vector<Entry> entries = createUniqueTraces(ofFreed);
    if (entries.empty())
        return true;
    ReportText out(config_, ofFreed ? historyFile : leaksFile);
    if (!out) {
        print.wrn("%s(): Failed to open %s ", step, out.path());
        return false;
    }
    print.dbg("%s(): There are %zu unique %s which will be written to file.", step, entries.size(),
              ofFreed ? "history traces" : "leaks");
    size_t bytes = 0, blocks = 0;
    for (const Entry& entry : entries) {
        writeEntry(out, entry, ofFreed);
        bytes += entry.totalSize;
        blocks += entry.count;
    }
    out("\n Summary: Total number of %s memory: %zu bytes in %zu blocks\n", ofFreed ? "traced" : "leaked",
        bytes, blocks);
    // Failed writes show up here, so the result decides whether the report counts as written.
    const i32 result = out.close();
    if (result != 0)
        print.wrn("%s(): Failed to close %s retVal=%d", step, out.path(), result);
    return result == 0;
}

} // namespace

// Frees must be settled before the first report, because a record without a deallocation time is
// listed as a leak. Without time stamps no record has one, so a heap profile then gets no history
// file. A failed leak report doesn't prevent the history report.
void dumpDecodedToFile(const Config& config)
{
    Decoder decoder(config);
    decoder.readAllFilesToMemory();
    if (config.allocationTimestampEnabled)
        decoder.matchUntracedFreeWithAllocations();
    else
        decoder.keepLastOfEachAddress();
    if (!decoder.writeReport(false))
        print.err("%s(): Failed to write leak report file, retVal = %u ", __func__,
                  EAaAllocationTraceRet_Error);
    if (config.mode == modeHeapProfile && !decoder.writeReport(true))
        print.err("%s(): Failed to write history traces report file, retVal = %u", __func__,
                  EAaAllocationTraceRet_Error);
    print.dbg("%s(): Decoding traces done ", __func__);
}

} // namespace aaallocationtrace
