// Common to client and server, apart from the messages: prints, settings and temporary names.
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

// The values of the tags. They are never 0 and never exceed the size of a message.
struct Sizes {
    u32 chunk, block;
};
Sizes readSizes();

// Accesses an exported setting, which other threads may read and write.
inline std::atomic_ref<u32> shared(u32& setting)
{
    return std::atomic_ref(setting);
}

constexpr char partSuffix[] = ".part", outdatedSuffix[] = ".outdated";
// Returns an empty text if the name would not fit into a message.
std::string createTmpFileName(const std::string& name, const char* suffix);

// Locks a temporary file, and removes the rest of an abandoned upload. The lock is also empty if another
// transfer has created the destination meanwhile.
AaFileWriteLock lockPart(const std::string& name, const char* destination);
// Gives a complete temporary file its final name.
Result renamePart(const char* function, const char* name, const char* destination);

} // namespace sicftp
