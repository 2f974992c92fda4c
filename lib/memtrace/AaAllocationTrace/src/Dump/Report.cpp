/*
 * Writes a report's text files through xz streams and manages the dump directory that holds them.
 * Each writer opens a ReportText, checks it, prints into it and learns from close() whether the
 * writes succeeded. Cleaning and archiving work on a copied directory listing, so they can delete
 * files while they walk through it. Archiving picks files by name, so the files meant for the
 * archive must be closed before compressToZip() runs.
 */
#include "Dump/Report.h"
#include "AaFile.h"
#include "AaFormat.h"
#include "AaGuards.h"
#include "AaZipContainer.h"

#include <fstream>

namespace aaallocationtrace {
namespace {
constexpr u32 xzBufferSize = 16384, xzPreset = 0;
}

// The second initializer calls path(), so path_ must stay declared before stream_. A failed
// opening is not thrown: it leaves the stream null, which callers test through operator bool.
ReportText::ReportText(const Config& config, const ReportFile& file)
    : path_(config.fileLocation + "/" + file.nameFor(program_invocation_short_name)),
      stream_(AaFileXzOpenExt(path(), "w", xzBufferSize, xzPreset))
{
}

// Needs an open stream; the writers test that once, before their first line.
void ReportText::operator()(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    const std::string text = aaFormatV(format, arguments);
    va_end(arguments);
    AaFileXzWrite(text.data(), u32(text.size()), stream_); // close() reports failures
}

i32 ReportText::close()
{
    // The stream is cleared before the result is known, so the destructor does nothing after an
    // explicit close(), and a second call returns 0.
    return stream_ ? AaFileXzClose(std::exchange(stream_, nullptr)) : 0;
}

std::string localTimeText(time_t time)
{
    tm local;
    char text[128];
    // Builds the string from a pointer and a length. If localtime_r fails or the text doesn't fit,
    // the length is 0 and the uninitialized buffer is not read.
    return {text, localtime_r(&time, &local) ? strftime(text, sizeof text, "%c", &local) : 0};
}

// An empty optional means that the listing failed, while an empty vector means that the directory
// has no entries.
std::optional<std::vector<DirectoryEntry>> listDumpDirectory(const Config& config, const char* caller)
{
    SAaFileDirNode** nodes = nullptr;
    u32 count = 0;
    if (AaFileListDir(&nodes, &count, config.fileLocation.c_str(), 0) != EAaFileRet_Ok) {
        print.err("%s(): Failed to obtain list of files in %s ", caller, config.fileLocation.c_str());
        return {};
    }
    std::vector<DirectoryEntry> entries;
    for (u32 i = 0; i < count; ++i)
        entries.push_back({nodes[i]->name, nodes[i]->path});
    // The names and paths have been copied into strings above, so the nodes are no longer needed.
    if (nodes)
        AaFileFreeListDirArray(&nodes);
    return entries;
}

// Keeps raw files of other running processes of the same program. Those with this process's own
// pid are deleted, since a pid can be reused, so this must run before the process writes raw files
// itself.
void removeLeftovers(const Config& config)
{
    const char* const program = program_invocation_short_name;
    // A failed listing is treated as an empty one. value_or() returns a vector by value, which the
    // loop keeps alive.
    for (const auto& [name, path] :
         listDumpDirectory(config, __func__).value_or(std::vector<DirectoryEntry>()))
        if (const auto raw = readRawFileName(name, program);
            belongsToReport(name, program) || (raw && !aaThreadAlive(raw->pid)))
            AaFileRemove(path.c_str());
}

void generateSummaryFile(const Config& config, const RawFolder& folder)
{
    ReportText out(config, summaryFile);
    print.dbg("%s(): Generating summary file %s", __func__, out.path());
    if (!out)
        return print.wrn("%s(): Failed to open summary log file %s", __func__, out.path());
    out("Allocation tracing start time: %s\n", localTimeText(config.startTime).c_str());
    // The stop time is the moment of this call, and the usage figures below are also read now.
    out("Allocation tracing stop time: %s\n\n", localTimeText(time(nullptr)).c_str());
    out("Configuration:\n");
    out("ERadQox_AaAllocationTraceMode  %u\n", config.mode);
    out("ERadQox_AaAllocationTracePoolMemoryQuota  %u\n", config.poolMemoryQuota);
    out("ERadQox_AaAllocationTracePoolCount  %u\n", config.poolCount);
    out("ERadQox_AaAllocationTraceCompressedPoolMemoryQuota  %u\n", config.compressedPoolMemoryQuota);
    out("ERadQox_AaAllocationTraceCallStackDepth  %u\n", config.callStackDepth);
    out("ERadQox_AaAllocationTraceAllocationTimestampEnabled  %u\n", config.allocationTimestampEnabled);
    out("%s  %s\n", fileLocationTag, config.fileLocation.c_str());
    out("\nMemory quota summary:\n");
    out("Memory required to store dumps: %lu\n", folder.usage.load());
    out("Amount of bytes lost is at least: %lu\n", folder.lostBytes());
    if (out.close() != 0)
        print.err("%s(): Failed close summary file", __func__);
}

// Libraries are loaded at addresses that can differ from run to run. The map tells which file a
// return address belonged to.
void writeMapsToFile(const Config& config)
{
    ReportText out(config, mapsFile);
    print.dbg("%s(): Writing maps file to %s ", __func__, out.path());
    if (!out)
        return print.wrn("%s(): Failed to open %s ", __func__, out.path());
    std::ifstream maps("/proc/self/maps");
    for (std::string line; std::getline(maps, line);)
        out("%s\n", line.c_str());
    if (out.close() != 0)
        print.wrn("%s(): Failed to close xzstream %s ", __func__, out.path());
}

bool compressToZip(const Config& config, const std::string& zipPath)
{
    const auto entries = listDumpDirectory(config, __func__);
    if (!entries)
        return false;
    const zipFile archive = AaZipOpen(zipPath.c_str(), AAZIP_CREATE);
    if (!archive) {
        print.err("%s(): Failed to open zip file %s ", __func__, zipPath.c_str());
        return false;
    }
    // One bad file doesn't end the loop: the others are still archived, and the caller learns of
    // the failure from the result.
    bool isWhole = true;
    for (const auto& [name, path] : *entries) {
        if (!belongsToReport(name, program_invocation_short_name))
            continue;
        if (AaZipContainerAddFileToContainer(archive, path.c_str()) != 0) {
            print.wrn("%s(): Failed to add %s to zip \"%s\" ", __func__, path.c_str(), zipPath.c_str());
            isWhole = false;
        }
        if (AaFileRemove(path.c_str()) != EAaFileRet_Ok) {
            print.wrn("%s(): Failed to remove \"%s\"", __func__, path.c_str());
            isWhole = false;
        }
    }
    // The archive is closed even if a file failed, so that the rest can still be used.
    if (AaZipClose(archive) == 0)
        return isWhole;
    print.err("%s(): Failed to close zip file %s ", __func__, zipPath.c_str());
    AaFileRemove(zipPath.c_str()); // it can't be read and would block the next report
    return false;
}

} // namespace aaallocationtrace
