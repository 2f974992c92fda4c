// Compresses closed files. They wait in a queue for at most three EUs, which end when the queue is empty.
#include "AaConfigRad.h"
#include "AaFileXz.h"
#include "AaPro.h"
#include "FileSet.h"
#include <deque>

namespace aaLogCollector {

namespace {
constexpr char name[] = "AaLogColCompressTask";
constexpr u32 mostWorkers = 3, stackSize = 1024, xzBufferSize = 0x100000, xzPreset = 0;
constexpr TAaProEuPriority priority = 24;

struct Queue {
    std::mutex lock;
    std::deque<std::string> paths;
    u32 workers = 0;
};

Queue& queue()
{
    static Queue& all = *new Queue;
    return all;
}

// Returns the next path, or an empty string when the calling worker has to end.
std::string next()
{
    const AaMutexLock held(queue().lock);
    if (queue().paths.empty()) {
        --queue().workers;
        return {};
    }
    std::string path = std::move(queue().paths.front());
    queue().paths.pop_front();
    return path;
}

void compressNow(const char* path)
{
    const std::string packed = std::string(path) + ".xz", unfinished = packed + ".tmp";
    const size_t folder = packed.rfind('/') + 1;
    print.inf("%s: started; filename %s; path %s, type %d", name, path + folder,
              packed.substr(0, folder).c_str(), packed.ends_with(".bin.xz") ? Traces : Lines);
    if (const i32 result = AaFileXzCompressExt(path, unfinished.c_str(), xzBufferSize, xzPreset))
        return print.err("%s: failed to compress %s, errno %d", name, path, result);
    if (const EAaFileRet result = AaFileRename(unfinished.c_str(), packed.c_str()))
        return print.err("%s: failed to rename %s to %s, errno %d", name, unfinished.c_str(), packed.c_str(),
                         result);
    if (const EAaFileRet result = AaFileRemove(path))
        print.err("%s: failed to remove %s, errno %d", name, path, result);
    print.inf("%s: done compressing %s to %s", name, path, packed.c_str());
}

u32 work(void*)
{
    for (std::string path; !(path = next()).empty();)
        if (AaFileExists(path.c_str())) // it may have been deleted to make room
            compressNow(path.c_str());
    return 0;
}
} // namespace

void compress(const std::string& path)
{
    if (AaConfigRadGetValue(aaRadKey("AaLogCollectorCompressionDisable")))
        return;
    {
        const AaMutexLock held(queue().lock);
        queue().paths.push_back(path);
        if (queue().workers == mostWorkers)
            return;
        ++queue().workers;
    }
    if (TAaProEuId eu;
        AaProEuCreateAndStart(&eu, name, work, stackSize, priority, nullptr, 0) == EAaProEuRetVal_NoError)
        return;
    print.err("%s: failed to start log collector compressor task", __func__);
    const AaMutexLock held(queue().lock);
    --queue().workers;
}

} // namespace aaLogCollector
