/*
 * Tests the calls for folders, names and links against a real file system. The fixture Volumes
 * supplies the volumes: write(), read() and native() take names such as "ram/d", while the calls
 * under test take "/ram/d". Most tests build a tree with std::filesystem, run the calls, and then
 * look at the result from outside. The last ones cover cancelled threads, locks held while an
 * archive is unpacked, and the limit for links in one archive.
 */
#include "AaFileCopy.h"
#include "AaFileEnclosure.h"
#include "AaFileHelpers.h"
#include "AaFileListing.h"
#include "AaFileWriteLock.h"
#include "Volumes.h"
#include <algorithm>
#include <sys/stat.h>
#include <thread>

namespace fs = std::filesystem;

class AaFileDirectory : public Volumes {
protected:
    // Returns the paths of a listing in the order of its array, or the error code.
    using List = EAaFileRet(SAaFileDirNode***, u32*, const char*, u32);
    // An error is returned as a list with its number as the one text, so that callers compare both
    // outcomes in the same way.
    static std::vector<std::string> list(List* call, const char* path, bool recursive)
    {
        SAaFileDirNode** array = nullptr;
        // Neither zero nor a likely count, so a call that succeeds without setting it is noticed.
        u32 count = 77;
        const EAaFileRet result = call(&array, &count, path, recursive);
        if (result)
            return {std::to_string(result)};
        std::vector<std::string> paths;
        for (u32 i = 0; i < count; ++i) {
            paths.push_back(array[i]->path);
            EXPECT_TRUE(paths.back().ends_with(array[i]->name));
            // Only folders have a '/' at the end of their path.
            EXPECT_EQ(S_ISDIR(array[i]->stat.mode), paths.back().ends_with('/'));
        }
        // An empty listing has no array at all, and AaFileFreeListDirArray() must accept that too.
        EXPECT_EQ(count == 0, array == nullptr);
        AaFileFreeListDirArray(&array);
        EXPECT_EQ(nullptr, array);
        return paths;
    }
    // A file system returns names in no fixed order, so results are sorted before they are
    // compared.
    static std::vector<std::string> sorted(std::vector<std::string> paths)
    {
        std::sort(paths.begin(), paths.end());
        return paths;
    }
};

using Paths = std::vector<std::string>;

TEST_F(AaFileDirectory, Listing)
{
    EXPECT_EQ(Paths(), list(AaFileListDir, "/ram", false));
    fs::create_directories(native("ram/d/sub/deep"));
    fs::create_directories(native("ram/d/not portable"));
    for (const char* file : {"ram/d/ok", "ram/d/with space", "ram/d/sub/g", "ram/d/not portable/child"})
        write(file, "text");
    fs::create_symlink("ok", native("ram/d/link"));

    // AaFileListDir leaves out the link and the names with a space. The doubled slashes of the
    // argument don't appear in the results.
    EXPECT_EQ((Paths{"/ram/d/ok", "/ram/d/sub/"}), sorted(list(AaFileListDir, "//ram//d", false)));
    // The folder "not portable" is left out together with its child, although the name of the
    // child is portable.
    EXPECT_EQ((Paths{"/ram/d/ok", "/ram/d/sub/", "/ram/d/sub/deep/", "/ram/d/sub/g"}),
              sorted(list(AaFileListDir, "/ram/d/", true)));
    // AaFileListDirExt lists links and unportable names as well.
    const Paths all = list(AaFileListDirExt, "/ram/d", true);
    EXPECT_EQ((Paths{"/ram/d/link", "/ram/d/not portable/", "/ram/d/not portable/child", "/ram/d/ok",
                     "/ram/d/sub/", "/ram/d/sub/deep/", "/ram/d/sub/g", "/ram/d/with space"}),
              sorted(all));
    auto at = [&](const char* path) { return std::find(all.begin(), all.end(), path); };
    EXPECT_LT(at("/ram/d/sub/g"), at("/ram/d/sub/")); // contents come before their folder

    // The code depends on the cause: an unportable path, a missing folder on a known volume, and
    // an unknown volume give three different numbers. The Ext variant accepts the unportable path.
    EXPECT_EQ(Paths{"-36"}, list(AaFileListDir, "/ram/d/not portable", false));
    EXPECT_EQ(Paths{"/ram/d/not portable/child"}, list(AaFileListDirExt, "/ram/d/not portable", false));
    EXPECT_EQ(Paths{"-1"}, list(AaFileListDir, "/ram/missing", false));
    EXPECT_EQ(Paths{"-19"}, list(AaFileListDir, "/nowhere", false));
    SAaFileDirNode** array;
    // Without a place for the count, both calls refuse, but with different codes.
    EXPECT_EQ(EAaFileRet_InvalidParameter, AaFileListDir(&array, nullptr, "/ram", 0));
    EXPECT_EQ(EAaFileRet_Error, AaFileListDirExt(&array, nullptr, "/ram", 0));
}

TEST_F(AaFileDirectory, LongPathsAreLeftOutOrRefused)
{
    fs::path folder = native("ram");
    // 15 folders of 250 characters with their slashes make 3765 characters, which still stays
    // below the 4096 of a Linux path if the path of the volume is short.
    for (int i = 0; i < 15; ++i)
        folder /= std::string(250, 'x');
    fs::create_directories(folder);
    // AaFileListDir leaves out even the outermost folder, while AaFileListDirExt returns all 15.
    EXPECT_EQ(Paths(), list(AaFileListDir, "/ram", true));
    EXPECT_EQ(15u, list(AaFileListDirExt, "/ram", true).size());
    EXPECT_EQ(Paths{"-1"}, list(AaFileListDirExt, ("/ram/" + std::string(4096, 'y')).c_str(), false));
    // Removal must reach the innermost folder, whose path AaFileListDir doesn't report.
    EXPECT_EQ(EAaFileRet_Ok, AaFileRemoveDir(("/ram/" + std::string(250, 'x')).c_str()));
    EXPECT_TRUE(fs::is_empty(native("ram")));
}

TEST_F(AaFileDirectory, CreatingRemovingAndAsking)
{
    EXPECT_EQ(EAaFileRet_Ok, AaFileCreateDir("/ram/d"));
    // Only an existing folder yields AlreadyExists. A missing parent, or a file that has the name,
    // is a plain error.
    EXPECT_EQ(EAaFileRet_AlreadyExists, AaFileCreateDir("/ram/d"));
    EXPECT_EQ(EAaFileRet_Error, AaFileCreateDir("/ram/no/d"));
    write("ram/d/file", "text");
    EXPECT_EQ(EAaFileRet_Error, AaFileCreateDir("/ram/d/file"));
    fs::create_symlink("missing", native("ram/dangling"));
    fs::create_directory_symlink("d", native("ram/link"));
    // A link counts as a file even if its target is missing. A link to a folder counts as both,
    // which makes the two questions independent of each other.
    const struct {
        const char* path;
        bool isFile, isDirectory;
    } cases[] = {{"/ram/d", false, true},        {"/ram/d/file", true, false}, {"/ram/dangling", true, false},
                 {"/ram/link", true, true},      {"/ram/none", false, false},  {"/no/volume", false, false},
                 {"/ram/d/file/x", false, false}};
    for (const auto& c : cases) {
        EXPECT_EQ(c.isFile, AaFileExists(c.path)) << c.path;
        EXPECT_EQ(c.isDirectory, AaFileDirExists(c.path)) << c.path;
    }
    EXPECT_EQ(EAaFileRet_Ok, AaFileRemove("/ram/d/file"));
    EXPECT_EQ(EAaFileRet_Error, AaFileRemove("/ram/d/file"));
    EXPECT_EQ(0u, AaFileIsFsMounted("/ram/d"));
    EXPECT_EQ(2u, AaFileIsFsMounted("/ram/dangling"));
    write("ram/one", "1");
    // One byte of content takes a whole block, so this is the used space and not the length. It
    // presumes blocks of 4096 bytes below the volume.
    EXPECT_EQ(4096, AaFileGetUsedDiskSizeOf("/ram/one"));
}

TEST_F(AaFileDirectory, RemovalStaysBelowItsFolder)
{
    fs::create_directories(native("ram/outside"));
    write("ram/outside/kept", "text");
    fs::create_directories(native("ram/tree/a/b"));
    write("ram/tree/a/file with space", "text");
    // Both links lead to the folder "outside": one from within the tree, the other directly by the
    // name that is removed. Its file must survive both removals.
    fs::create_directory_symlink(native("ram/outside"), native("ram/tree/a/link"));
    fs::create_directory_symlink("outside", native("ram/top"));

    // Paths that end in "." or ".." are refused before anything is removed, which the next check
    // confirms. Inside a path, ".." is accepted, as "/ram/outside/../tree" shows.
    for (const char* path : {"/ram/tree/..", "/ram/tree/a/../", "/ram/tree/.", "/ram/missing"})
        EXPECT_EQ(EAaFileRet_Error, AaFileRemoveDir(path)) << path;
    EXPECT_TRUE(fs::exists(native("ram/tree/a/file with space")));
    EXPECT_EQ(EAaFileRet_Ok, AaFileRemoveDir("/ram/top/")); // the link alone
    EXPECT_EQ(EAaFileRet_Ok, AaFileRemoveDir("/ram/outside/../tree"));
    EXPECT_FALSE(fs::exists(native("ram/tree")));
    // symlink_status() looks at the link itself, whereas exists() on the path would ask for its
    // target.
    EXPECT_FALSE(fs::exists(fs::symlink_status(native("ram/top"))));
    EXPECT_EQ("text", read("ram/outside/kept"));
}

TEST_F(AaFileDirectory, Renaming)
{
    write("ram/file", "text");
    write("ram/other", "other");
    fs::create_directory(native("ram/d"));
    write("ram/d/x", "x");
    // One character more than the 255 that Linux allows for a name. The text must outlive the
    // table, which keeps a pointer to it.
    const std::string longName = "/ram/" + std::string(256, 'n');
    // The order counts: the refused cases must leave "/ram/file" in place for the later ones. The
    // last one succeeds and replaces "/ram/other", which then has the text of the file.
    const struct {
        const char *from, *to;
        int result;
    } cases[] = {{"/ram/file", "/rom/file", EAaFileRet_CrossVolume},
                 {"/ram/missing", "/ram/new", EAaFileRet_NotFound},
                 {"/ram/file", longName.c_str(), EAaFileRet_NameTooLong},
                 {"/ram/file", "/ram/d", EAaFileRet_IsDirectory},
                 {"/ram/d", "/ram/file", EAaFileRet_NotDirectory},
                 {"/ram/d", "/ram/d/inside", EAaFileRet_InvalidParameter},
                 {"/ram/file", "/ram/a b", EAaFileRet_NotPortable},
                 {"/ram/file", "/nowhere/x", EAaFileRet_NotFound},
                 {"/ram/file", "/ram//other", EAaFileRet_Ok}};
    for (const auto& c : cases)
        EXPECT_EQ(c.result, AaFileRename(c.from, c.to)) << c.from << " " << c.to;
    EXPECT_EQ("text", read("ram/other"));
}

TEST_F(AaFileDirectory, Links)
{
    write("rom/target", "text");
    EXPECT_EQ(0, AaFileCreateSymbLink("/rom/target", "/ram/link"));
    // An existing link is not replaced.
    EXPECT_EQ(-1, AaFileCreateSymbLink("/rom/target", "/ram/link"));
    EXPECT_EQ(-1, AaFileCreateSymbLink("/nowhere/target", "/ram/other"));
    EXPECT_TRUE(AaFileIsSymbLink("/ram/link"));
    EXPECT_FALSE(AaFileIsSymbLink("/rom/target"));
    char target[200];
    EXPECT_EQ(0, AaFileGetAbsTargetPath("/ram/link", target, sizeof target));
    EXPECT_EQ(native("rom/target"), target);
    // The buffer needs one character more than the target for the terminating zero. With exactly
    // the length, the call fails and leaves an empty text instead of a shortened one.
    const u32 length = u32(native("rom/target").size());
    EXPECT_EQ(0, AaFileGetAbsTargetPath("/ram/link", target, length + 1));
    EXPECT_EQ(-1, AaFileGetAbsTargetPath("/ram/link", target, length));
    EXPECT_STREQ("", target);
    EXPECT_EQ(-1, AaFileGetAbsTargetPath("/rom/target", target, sizeof target));
    EXPECT_TRUE(aaFileIsFiletype("/ram/link", AaFileType::Link));

    fs::create_directory(native("ram/size"));
    write("ram/size/five", "12345");
    // The sum of the file lengths, not the space on the disk as in AaFileGetUsedDiskSizeOf().
    EXPECT_EQ(5, aaFileGetDirSize("/ram/size"));
    EXPECT_TRUE(aaFileIsSeekInVolumePossible("/ram/x"));
    EXPECT_FALSE(aaFileIsSeekInVolumePossible("/safe/x"));
}

TEST_F(AaFileDirectory, ThreadsThatEndInsideCallsLeaveNothingOpen)
{
    const auto openFiles = [] {
        // The folder that is being counted is open itself, but in both counts, so it doesn't
        // affect the comparison.
        return std::distance(fs::directory_iterator("/proc/self/fd"), fs::directory_iterator());
    };
    write("ram/file", std::string(60000, 'x'));
    const auto before = openFiles();
    for (int i = 0; i < 100; ++i) {
        pthread_t thread;
        pthread_create(
            &thread, nullptr,
            [](void*) -> void* {
                // pthread_testcancel() makes sure that the thread can end in each round, even if
                // the calls themselves have no such point.
                for (;; pthread_testcancel()) {
                    AaFileCopy("/ram/file", "/ram/copy");
                    AaFileListDirToFile("/ram/", "/rom/list", "w", AAFILE_LIST_LONG, true);
                }
            },
            nullptr);
        // The waits grow from 500 to 4163 microseconds, so that the threads are cancelled at
        // different points of the two calls.
        std::this_thread::sleep_for(std::chrono::microseconds(500 + 37 * i));
        pthread_cancel(thread);
        // Waits until the thread has ended and its cleanup is done. Only then can the files be
        // counted.
        pthread_join(thread, nullptr);
    }
    EXPECT_EQ(before, openFiles());
}

TEST_F(AaFileDirectory, PeersFollowNoLinkOutOfAFolderThatAnArchiveIsUnpackedInto)
{
    fs::create_directories(native("ram/in/d"));
    fs::create_symlink("/", native("ram/in/d/link"));
    fs::create_symlink("/", native("ram/link"));
    // Both paths lead through a link to "/", but only the first link lies in the folder that is
    // locked below.
    const auto held = [&](bool isForPeer) {
        const AaFileEnclosure ram(native("ram"), isForPeer);
        return std::pair(ram.holds("in/d/link/etc"), ram.holds("link/etc"));
    };
    {
        // Holds the lock until the end of the block. Meanwhile a peer may not use the link inside
        // the folder, but links elsewhere still work, and without isForPeer nothing changes. After
        // the block, both paths are held again.
        const AaFileUnpacking archive(native("ram/in"));
        EXPECT_EQ(std::pair(false, true), held(true));
        EXPECT_EQ(std::pair(true, true), held(false));
    }
    EXPECT_EQ(std::pair(true, true), held(true));
}

TEST_F(AaFileDirectory, LinksOfAnArchiveTakeLittleMemory)
{
    AaFileEnclosure enclosure(native("ram"));
    const std::string target(4000, 'x');
    // All links together would need 400 MB for their targets. add() has to refuse before that, but
    // not before 10'000 links, which is about 40 MB.
    constexpr u32 many = 100'000;
    u32 count = 0;
    while (count < many && enclosure.add(std::to_string(count), target))
        ++count;
    EXPECT_LT(10'000, count);
    EXPECT_GT(many, count);
}
