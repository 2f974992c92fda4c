// What client and server share beside the messages: prints, settings and temporary names.
#pragma once
#include "AaFileTransfer.h"
#include "Protocol.h"
#include <atomic>
#include <string>

namespace sicftp {

constexpr AaResultPrint print{{aaRadKey("AaFileSicFtp")}};
constexpr u32 microsecondsPerSecond = 1'000'000;
constexpr u32 defaultClientTimeout = 30 * microsecondsPerSecond;

const char* resultName(i32 code);
const char* resultText(i32 code);

// From the tags, but never 0 and never more than a message can carry.
struct Sizes {
    u32 chunk, block;
};
Sizes readSizes();

// The exported settings are plain words that any thread may read.
inline std::atomic_ref<u32> shared(u32& setting)
{
    return std::atomic_ref(setting);
}

constexpr char partSuffix[] = ".part", outdatedSuffix[] = ".outdated";
// Empty when it would not fit into a name field.
std::string createTmpFileName(const std::string& name, const char* suffix);

// For a temporary file. Also false when another transfer has made the destination meanwhile.
AaFileWriteLock lockPart(const std::string& name, const char* destination);
// Gives a whole temporary file its final name. What an abandoned upload has left of it goes.
Result renamePart(const char* function, const char* name, const char* destination);

} // namespace sicftp
