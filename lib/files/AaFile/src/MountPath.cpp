#include "AaFileMountPath.h"
#include <algorithm>
#include <atomic>
#include <cstring>

// The texts are copied word by word. Each store publishes the stores before it, so a reader who sees a new
// word also sees the new version.
using Words = u64[AAFILE_MOUNT_PATH_SIZE / sizeof(u64)];

static void load(char* from, Words& to)
{
    auto* source = reinterpret_cast<u64*>(from);
    for (u64& word : to)
        word = std::atomic_ref(*source++).load(std::memory_order_acquire);
}

static void store(const Words& from, char* to)
{
    auto* target = reinterpret_cast<u64*>(to);
    for (u64 word : from)
        std::atomic_ref(*target++).store(word, std::memory_order_release);
}

void aaFileMountPathRead(SAaFileMountPath& path, char (&text)[AAFILE_MOUNT_PATH_SIZE])
{
    std::atomic_ref version(path.version);
    Words words;
    u32 before;
    do {
        before = version.load(std::memory_order_acquire);
        load(before % 2 ? path.previous : path.text, words);
    } while (version.load(std::memory_order_relaxed) != before);
    std::memcpy(text, words, sizeof text);
    text[sizeof text - 1] = '\0';
}

void aaFileMountPathWrite(SAaFileMountPath& path, std::string_view text)
{
    std::atomic_ref version(path.version);
    Words words = {};
    u32 now = version.load(std::memory_order_relaxed);
    if (now % 2 == 0) { // otherwise, a writer died, and previous is still the last complete text
        load(path.text, words);
        store(words, path.previous);
        version.store(++now, std::memory_order_release);
    }
    std::memset(words, 0, sizeof words);
    std::memcpy(words, text.data(), std::min<size_t>(text.size(), AAFILE_MOUNT_PATH_SIZE - 1));
    store(words, path.text);
    version.store(now + 1, std::memory_order_release);
}
