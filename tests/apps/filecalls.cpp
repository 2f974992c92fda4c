// Makes the calls of the file service that its input names, one a line with tabs between the words, and
// prints each result. "NULL" is the null pointer.
#include "AaConfigTag.h"
#include "AaFileCopy.h"
#include "AaFileGz.h"
#include "AaFileListing.h"
#include "AaFileTar.h"
#include "AaFileVerification.h"
#include "AaFileXz.h"
#include "AaZipContainer.h"
#include "Partner.h"
#include <functional>
#include <map>

using Words = std::vector<std::string>;

struct Argument {
    const std::string& word;
    operator const char*() const { return word == "NULL" ? nullptr : word.c_str(); }
    operator u32() const { return u32(std::stoul(word)); }
};

template <class Result, class... Parameters>
static std::function<long(const Words&)> caller(Result (*function)(Parameters...))
{
    return [function](const Words& words) {
        return [&]<size_t... i>(std::index_sequence<i...>)
        {
            return long(function(static_cast<Parameters>(Argument{words.at(i + 1)})...));
        }
        (std::index_sequence_for<Parameters...>());
    };
}

// Copies through two streams, in pieces of this size. Returns -2 if a stream cannot be opened, otherwise the
// result of closing the destination.
static int pour(const char* source, const char* destination, const char* mode, u32 piece)
{
    SAaFileStream* from = AaFileOpen(source, "r");
    SAaFileStream* to = from ? AaFileOpen(destination, mode) : nullptr;
    std::vector<char> buffer(piece);
    for (size_t count; to && (count = AaFileRead(buffer.data(), 1, piece, from));)
        AaFileWrite(buffer.data(), 1, count, to);
    if (from)
        AaFileClose(from);
    return to ? AaFileClose(to) : -2;
}

// Opens a file with a lock. Returns 0 if that succeeds, 1 if the file is locked already, otherwise -1.
static SAaFileStream* held;
static int lock(const char* path, const char* mode)
{
    int isLocked = 0;
    SAaFileStream* stream = AaFileOpenWithLock(path, mode, &isLocked);
    held = stream ? stream : held;
    return stream ? 0 : isLocked ? 1 : -1;
}

static int unlock()
{
    return AaFileClose(held);
}

// Returns the error code, or -1 if the other results contradict it. Without a target, the container's
// entry is found by the file's path.
static int checkHash(const char* container, const char* signature, const char* file, const char* target,
                     const char* unit)
{
    u32 error = 99;
    void* context = AaFileVerifyHashInit(container, signature, &error);
    if (!context)
        return error ? int(error) : -1;
    const u32 good = target ? AaFileVerifyHashFlat(context, file, target, unit, &error)
                            : AaFileVerifyHash(context, file, &error);
    AaFileVerifyHashCleanup(&context);
    return good == (error == 0) ? int(error) : -1;
}

static long tarItems(const Words& words)
{
    std::vector<const char*> items;
    for (size_t i = 3; i < words.size(); ++i)
        items.push_back(words[i].c_str());
    return AaFileTarItemArray(words[1].c_str(), items.data(), u32(items.size()), Argument{words[2]});
}

int main()
{
    qoxApplicationStart();
#define CALL(function)                                                                                       \
    {                                                                                                        \
#function, caller(function)                                                                          \
    }
    const std::map<std::string, std::function<long(const Words&)>> calls = {CALL(pour),
                                                                            CALL(lock),
                                                                            CALL(unlock),
                                                                            CALL(checkHash),
                                                                            {"tarItems", tarItems},
                                                                            CALL(AaFileForceUnlock),
                                                                            CALL(AaFileGetSizeOf),
                                                                            CALL(AaFileRemove),
                                                                            CALL(AaFileListDirToFile),
                                                                            CALL(AaFileCopy),
                                                                            CALL(AaFileCopyPreserve),
                                                                            CALL(AaFileCopyDir),
                                                                            CALL(AaFileCopyDirExt),
                                                                            CALL(AaFileCopyDirPreserve),
                                                                            CALL(AaFileNativeCopy),
                                                                            CALL(AaFileGzCompress),
                                                                            CALL(AaFileGzDecompress),
                                                                            CALL(AaFileIsGz),
                                                                            CALL(AaFileIsGzOffset),
                                                                            CALL(AaFileXzCompress),
                                                                            CALL(AaFileXzCompressExt),
                                                                            CALL(AaFileXzDecompress),
                                                                            CALL(AaFileIsXz),
                                                                            CALL(AaFileCompressListedFiles),
                                                                            CALL(AaZipContainerCreateArchive),
                                                                            CALL(AaZipContainerExtract),
                                                                            CALL(AaFileTarItem),
                                                                            CALL(AaFileTarGzipItem),
                                                                            CALL(AaFileTarExtract),
                                                                            CALL(AaFileTarGzipExtract),
                                                                            CALL(AaFileTarExtractOffset),
                                                                            CALL(AaFileTarGzipExtractOffset),
                                                                            CALL(AaFileSign),
                                                                            CALL(AaFileSignP7),
                                                                            CALL(AaFileVerify),
                                                                            CALL(AaFileVerifyP7),
                                                                            CALL(AaFileVerifyExternalSign),
                                                                            CALL(AaConfigTagPublicSetString),
                                                                            CALL(AaConfigTagSetString)};
    converse("up", [&](const std::string& line) {
        const Words words = wordsOf(line);
        std::cout << calls.at(words.at(0))(words);
    });
    qoxApplicationStop();
}
