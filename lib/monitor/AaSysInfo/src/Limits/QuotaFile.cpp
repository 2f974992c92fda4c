/*
 * Turns the XML text of the quota file into a SystemQuota. The text is read in one piece and
 * parsed into a tree, from which parseXml collects the memory, process, directory and CPU
 * sections. The lookup helpers accept a null parent, so a missing section passes through the same
 * calls as an empty one and leaves the defaults in place. Sections are therefore optional, while a
 * damaged list of entries discards the whole result.
 */
#include "Limits/QuotaFile.h"
#include "AaFileHelpers.h"
#include "AaXml.h"
#include "Files/CommandDump.h"
#include <charconv>

namespace aaSysInfo {
namespace {

using Node = AaGpuXmlNode;
constexpr char parsing[] = "parseXml", reading[] = "parseSysInfoXml";
// A larger file is refused: the buffer stops at this size, so the read comes out shorter than the
// file.
constexpr i64 largestFile = 1024 * kiB;

// The children come as a pointer to a pointer, which is followed only after the check that there
// are any.
Node* firstChild(Node* parent)
{
    return parent && parent->AaGpuXmlHasChildren() ? *parent->AaGpuXmlGetFirstChildren() : nullptr;
}

// Looks at direct children and returns the first with this name, or null. Later ones with the same
// name are left to the caller.
Node* findXmlTag(Node* parent, std::string_view name)
{
    Node* child = firstChild(parent);
    while (child && child->AaGpuXmlGetName() != name)
        child = child->AaGpuXmlGetNext();
    return child;
}

// Stays silent for a null parent, so a missing section is not reported again for the tags it would
// have held.
Node* expectTag(Node* parent, const char* name)
{
    Node* child = findXmlTag(parent, name);
    if (parent && !child)
        print.dbg("%s: failed to find tag: %s in node: %s", parsing, name, parent->AaGpuXmlGetName().c_str());
    return child;
}

// Returns a number from 0 to the largest i32. Text after the number is ignored.
template <class Number>
std::optional<Number> numberIn(const std::string& text, const std::string& what)
{
    // from_chars accepts neither leading white space nor a plus sign, so both are skipped here.
    // For blank text the search returns npos, which min turns into the end of the text, and the
    // conversion then fails on an empty range.
    const size_t start = std::min(text.find_first_not_of(" \t\r\n+"), text.size());
    Number value;
    // As i32, " +85%" gives 85 and "85.7" also gives 85, while "-5" fails the second test. The
    // comparisons also turn away a float that is infinite or not a number.
    if (std::from_chars(text.data() + start, text.data() + text.size(), value).ec == std::errc() &&
        value >= 0 && double(value) <= INT32_MAX)
        return value;
    print.wrn("%s: %.64s has no usable number and is passed over: %.64s", parsing, what.c_str(),
              text.c_str());
    return {};
}

// Stores the value in target. Returns false if there is none.
template <class Number, class Target>
bool take(Node* parent, const char* name, Target& target)
{
    const Node* child = findXmlTag(parent, name);
    // Number decides how the text is read, Target how it is stored. Read as i32, "85.7" becomes 85
    // even in a float target; read as float, it keeps its fraction.
    const auto value = child ? numberIn<Number>(child->AaGpuXmlGetValue(), name) : std::nullopt;
    // Without a usable value the target is not touched, which is how the defaults survive.
    if (value)
        target = Target(*value);
    return value.has_value();
}

// Returns true if at least one limit was set. A null node sets none.
bool handleMemorySystemNode(Node* system, SystemMemoryQuota& quota)
{
    u32 count = 0;
    for (const auto& [name, limit] : {std::pair("maxUsedSystemMemory", &quota.maxUsedSystemMemory),
                                      {"maxUsedRam", &quota.maxUsedRam},
                                      {"maxUsedRom", &quota.maxUsedRom},
                                      {"maxUsedRpram", &quota.maxUsedRpram}})
        if (take<i32>(system, name, *limit)) {
            print.dbg("%s: Set memory quota %s=%u%%", __func__, name, *limit);
            ++count;
        }
    print.dbg("%s: found %u tags in %s/%s node", __func__, count, "memory", "system");
    return count;
}

bool handleCpuSystemNode(Node* system, SystemCPUQuota& quota)
{
    u32 count = 0;
    for (const auto& [name, limit] : {std::pair("maxUsedTotalCpu", &quota.maxUsedTotalCpu),
                                      {"maxUsedNormalCpu", &quota.maxUsedNormalCpu}})
        if (take<i32>(system, name, *limit)) {
            print.dbg("%s: Set cpu quota %s=%0.1f%%", __func__, name, *limit);
            ++count;
        }
    // The sample count is enough for a true result, even without a limit.
    if (take<i32>(system, "samples", quota.samples)) {
        print.dbg("%s: Set cpu quota cpuSamples=%u", __func__, quota.samples);
        ++count;
    }
    print.dbg("%s: found %u tags in %s/%s node", __func__, count, "CPU", "system");
    return count;
}

// The first element of this kind and all its later siblings are entries. Returns false if one has no name.
bool handleEntries(Node* list, const char* kind, std::vector<NamedQuota>& entries)
{
    // A null list has no entries and counts as success.
    for (Node* entry = findXmlTag(list, kind); entry; entry = entry->AaGpuXmlGetNext()) {
        const Node* name = findXmlTag(entry, "name");
        // One entry without a name makes parseXml give up the whole configuration, whereas one
        // with an unusable limit is just left out.
        if (!name) {
            print.wrn("%s: failed to find name attribute for %s configuration", __func__, kind);
            print.dbg("%s: error parsing tags in: %s/%s", parsing, "memory", list->AaGpuXmlGetName().c_str());
            return false;
        }
        // The limit is the entry's own value and the name comes from inside it: an entry named app
        // with the value 500 gives app a limit of 500 KiB.
        if (const auto limit = numberIn<i32>(entry->AaGpuXmlGetValue(), name->AaGpuXmlGetValue()))
            entries.push_back({name->AaGpuXmlGetValue(), u32(*limit)});
    }
    print.dbg("%s: found %zu tags", __func__, entries.size());
    return true;
}

// Returns the cores of a set. If one cannot be read, the set has no cores but stays in the list, because
// indications name a set by its place.
std::vector<u32> coresIn(const std::string& name)
{
    std::vector<u32> cores;
    // "ClusterCPU_0#2#3" gives the cores 0, 2 and 3. Without an underscore the whole name is taken
    // as the list, which fails at its first letter and gives no cores.
    const size_t underscore = name.find('_');
    for (const std::string& piece :
         pieces(underscore == name.npos ? name : name.substr(underscore + 1), '#')) {
        const auto core = numberIn<i32>(piece, name);
        if (!core)
            return {};
        cores.push_back(u32(*core));
    }
    return cores;
}

void scanForCpuClusterConfiguration(Node* cpu, SystemCPUQuota& quota)
{
    for (Node* element = firstChild(cpu); element; element = element->AaGpuXmlGetNext()) {
        const std::string name = element->AaGpuXmlGetName();
        if (!name.starts_with("ClusterCPU"))
            continue;
        print.dbg("%s: found one element cluster cpu node %s", __func__, name.c_str());
        // Values that the element does not set keep the defaults: no limits and one sample.
        CpuClusterConfig set{coresIn(name)};
        take<float>(element, "maxUsedTotalCpu", set.maxTotal);
        take<float>(element, "maxUsedNormalCpu", set.maxNormal);
        take<i32>(element, "samples", set.samples);
        print.dbg("%s: Add new cluster configuration[id=%zu] maxTotal=%0.1f%% maxNormal=%0.1f%% samples=%u",
                  __func__, quota.clusters.size(), set.maxTotal, set.maxNormal, set.samples);
        // The size before push_back is the index that the new set is about to get, so these lines
        // must stay above it.
        for (size_t position = 0; const u32 core : set.cores)
            print.dbg("%s: Add new cluster configuration[id=%zu] cpuVector[%zu]=%u", __func__,
                      quota.clusters.size(), position++, core);
        quota.clusters.push_back(std::move(set));
    }
    if (quota.clusters.empty())
        print.dbg("%s: failed to find cpu cluster configuration", parsing);
}

std::optional<SystemQuota> parseXml(Node* document)
{
    Node* service = findXmlTag(document, "service");
    if (!service) {
        print.dbg("%s: failed to find tag: %s", parsing, "service");
        return {};
    }
    SystemQuota quota;
    Node *memory = findXmlTag(service, "memory"), *cpu = findXmlTag(service, "CPU");
    if (!memory || !cpu)
        print.dbg("%s: failed to find node: %s", parsing, memory ? "CPU" : "memory");
    // Either section may be null here. Its tags are then not found either, and the other section
    // is still evaluated.
    Node *processes = expectTag(memory, "processes"), *fs = findXmlTag(memory, "fs");
    if (!handleEntries(processes, "process", quota.processes) || !handleEntries(fs, "dir", quota.fs))
        return {};
    // Both results are stored before they are combined. Calls placed directly in the condition
    // below would skip the CPU limits as soon as a memory limit was found.
    const bool memoryLimits = handleMemorySystemNode(expectTag(memory, "system"), quota.memory);
    const bool cpuLimits = handleCpuSystemNode(expectTag(cpu, "system"), quota.cpu);
    scanForCpuClusterConfiguration(cpu, quota.cpu);
    // A list of processes or directories counts by being there, even if none of its entries was
    // usable.
    if (memoryLimits || cpuLimits || processes || fs)
        return quota;
    print.dbg("%s: no configuration found in %s node", parsing, "service");
    return {};
}

} // namespace

std::optional<SystemQuota> parseQuotaText(const std::string& text)
{
    AaGpuXmlParser parser(0);
    // Owns the tree. The nodes used in parseXml point into it, while the returned quota holds its
    // own strings and numbers and may outlive it.
    const std::unique_ptr<Node> document(parser.AaGpuXmlParse(text));
    if (document)
        return parseXml(document.get());
    print.wrn("%s: XML parsing failed parser result=%d", reading, parser.AaGpuXmlGetLastResult());
    return {};
}

std::optional<SystemQuota> parseSysInfoXml(const char* filePath)
{
    if (!AaFileExists(filePath)) {
        print.dbg("%s: xml quota file doesn't exist filePath=%s", reading, filePath);
        return {};
    }
    // A special file is not opened at all and is then handled like one that failed to open.
    const AaFileStream file(aaFileIsSpecial(filePath) ? nullptr : AaFileOpen(filePath, "r"));
    if (!file) {
        print.wrn("%s: File open failed filePath=%s", reading, filePath);
        return {};
    }
    const i64 size = AaFileGetSize(file.get());
    std::string text(size_t(std::clamp<i64>(size, 0, largestFile)), '\0');
    // An empty file skips the read and leaves the decision to the parser. A negative size gives an
    // empty buffer, whose read cannot match it, so it ends here too.
    if (size && i64(AaFileRead(text.data(), 1, text.size(), file.get())) != size) {
        print.wrn("%s: File read failed filePath=%s", reading, filePath);
        return {};
    }
    return parseQuotaText(text);
}

} // namespace aaSysInfo
