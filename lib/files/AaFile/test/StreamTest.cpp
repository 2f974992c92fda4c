/*
 * Tests the file calls on real files in the temporary folders that the Volumes fixture mounts:
 * path translation, open modes, error reports, lines, positions and sizes. Later tests add faults
 * and races: a size limit that makes writes fail, child processes that read while the parent moves
 * their volume, and a thread that competes to create a file. Tests move a volume by setting its
 * configuration tag. The last one needs no volume and works directly on a mount path record.
 */
#include "AaConfigRad.h"
#include "AaDescriptor.h"
#include "AaFileHelpers.h"
#include "AaFileStreams.h"
#include "Volumes.h"
#include <cerrno>
#include <csignal>
#include <fcntl.h>
#include <sys/resource.h>
#include <thread>

using AaFile = Volumes;

static std::string absolute(const char* path)
{
    char* native = AaFileGetAbsPath(path);
    std::string result = native ? native : "none";
    // The text was copied into result above, so the native path can be released here.
    AaMemUnRef(&native);
    return result;
}

TEST_F(AaFile, PathsLeadToTheirVolumes)
{
    // Translation and notation are separate questions: "/ram/a b" has a native path although its
    // notation is invalid. A doubled slash at the start counts as one, while one further inside is
    // kept, as in "ram//x".
    const struct {
        const char* path;
        std::string native;
        bool isValid;
    } cases[] = {{"/ram/a/b", native("ram/a/b"), true},
                 {"//rom", native("rom/"), true},
                 {"/ram", native("ram/"), true},
                 {"//ram//x", native("ram//x"), true},
                 {"/ffs/x", native("ffs/x"), true},
                 {"/ram/a b", native("ram/a b"), false},
                 {"/ffs1/x", "none", false},   // not mounted
                 {"/safe/x", "/safe/x", true}, // the default of its tag
                 {"/tmp/x", "none", false},
                 {"/ramx/y", "none", false},
                 {"/", "none", false},
                 {"", "none", false},
                 {"x", "none", false}}; // no default volume yet
    for (const auto& c : cases) {
        EXPECT_EQ(c.native, absolute(c.path)) << c.path;
        EXPECT_EQ(c.isValid, AaFileIsValidPathNotation(c.path)) << c.path;
    }
    EXPECT_EQ("none", absolute(nullptr));

    // Static storage makes all values start at zero and keeps both arrays alive after the test
    // body ends.
    static u32 values[0x56];
    static const char* names[std::size(values)];
    std::fill_n(names, std::size(names), "parameter");
    AaConfigRadSetMaxDomainCount(2);
    AaConfigRadSetDomain(1, "QOX", values, std::size(values), names);
    for (const auto& [value, path] : {std::pair{1u, native("ram/x")},
                                      {2u, native("rom/x")},
                                      {4u, native("ffs/x")},
                                      {13u, std::string("none")},
                                      {14u, std::string("none")}}) {
        // 0x10055 combines domain 1 with index 0x55, the last of the 0x56 values registered above.
        // The value decides which volume a path without a leading slash belongs to, so "x" moves
        // from ram to rom to ffs, and has no path for 13 and 14.
        AaConfigRadSetValue(0x10055, value);
        EXPECT_EQ(path, absolute("x")) << value;
    }
}

TEST_F(AaFile, ModesDecideWhatAStreamMayDo)
{
    const struct {
        const char* mode;
        bool opens, reads, writes;
    } cases[] = {{"r", true, true, false},      {"rb", true, true, false},  {"r+", true, true, true},
                 {"rb+", true, true, true},     {"r+b", true, true, true},  {"a", true, false, true},
                 {"ab+", true, true, true},     {"w", true, false, true},   {"wb+", true, true, true},
                 {"rw", false, false, false},   {"x", false, false, false}, {"wx", false, false, false},
                 {"r+bb", false, false, false}, {"", false, false, false}};
    for (const auto& c : cases) {
        // Each case needs fresh content, because the "w" modes empty the file and the writing
        // modes change it.
        write("ram/file", "text");
        SAaFileStream* stream = AaFileOpen("/ram/file", c.mode);
        ASSERT_EQ(c.opens, stream != nullptr) << c.mode;
        if (!stream)
            continue;
        char byte = 'x';
        EXPECT_EQ(c.writes, AaFileWrite(&byte, 1, 1, stream)) << c.mode;
        // An update stream must be repositioned between a write and a read. Going back to the
        // start also gives "wb+" something to read, namely the byte it has just written.
        EXPECT_EQ(0, AaFileSeek(stream, 0, AAFILE_SEEK_SET));
        EXPECT_EQ(c.reads, AaFileRead(&byte, 1, 1, stream)) << c.mode;
        EXPECT_EQ(0, AaFileClose(stream));
    }
}

TEST_F(AaFile, OpenReportsWhyItFailed)
{
    std::filesystem::create_directory(native("ram/folder"));
    const std::string longName = "/ram/" + std::string(256, 'n');
    // A reason of 0 means that the open was refused without a system error: for a folder, a volume
    // that is not mounted, or a name with "*". The name of 256 characters is one longer than the
    // usual limit of 255.
    for (const auto& [path, mode, reason] : {std::tuple{"/ram/missing", "r", ENOENT},
                                             {"/ram/no/file", "w", ENOENT},
                                             {longName.c_str(), "w", ENAMETOOLONG},
                                             {"/ram/folder", "r", 0},
                                             {"/ram/folder", "w", 0},
                                             {"/ffs3/x", "w", 0},
                                             {"/ram/a*", "w", 0}}) {
        // Starting at -1 shows that the call stores a reason in every case, even if that is 0.
        int error = -1;
        EXPECT_EQ(nullptr, AaFileOpenErrno(path, mode, &error)) << path;
        EXPECT_EQ(reason, error) << path;
    }
}

TEST_F(AaFile, LinesPositionsAndSizes)
{
    write("ram/file", "ab\ncd");
    SAaFileStream* stream = AaFileOpen("/ram/file", "r");
    char line[10];
    EXPECT_STREQ("ab\n", AaFileReadLine(line, sizeof line, stream));
    EXPECT_EQ(5, AaFileGetSize(stream));
    // Still 3, just after "ab\n", so asking for the size must not move the position.
    EXPECT_EQ(3, AaFileTell(stream));
    // The last line has no newline. The call returns NULL at the end of the file, yet the buffer
    // holds "cd".
    EXPECT_EQ(nullptr, AaFileReadLine(line, sizeof line, stream));
    EXPECT_STREQ("cd", line);
    EXPECT_EQ(0, AaFileSeek(stream, -5, AAFILE_SEEK_END));
    // The size includes the terminator: 2 leaves room for one character, and 1 below for none.
    // After "a" the position is 1, and skipping "b" leads to the newline at 2.
    EXPECT_STREQ("a", AaFileReadLine(line, 2, stream));
    EXPECT_EQ(0, AaFileSeek(stream, 1, AAFILE_SEEK_CUR));
    EXPECT_STREQ("\n", AaFileReadLine(line, 2, stream));
    EXPECT_STREQ("", AaFileReadLine(line, 1, stream));
    for (int origin : {-1, 3})
        EXPECT_EQ(-1, AaFileSeek(stream, 0, origin));
    EXPECT_EQ(0, AaFileClose(stream));
    EXPECT_EQ(5, AaFileGetSizeOf("/ram/file"));
    EXPECT_EQ(-1, AaFileGetSizeOf("/ram/missing"));
    EXPECT_EQ(-1, AaFileClose(nullptr));
}

// After a failed write, stdio drops the data, and closing then succeeds.
TEST_F(AaFile, CloseReportsLostData)
{
    // By default this signal ends the process. Ignored, it lets a write beyond the limit fail with
    // an error instead.
    signal(SIGXFSZ, SIG_IGN);
    // Only the soft limit is lowered. The hard limit stays infinite, so the soft one can be raised
    // again.
    const rlimit limit = {10000, RLIM_INFINITY}, none = {RLIM_INFINITY, RLIM_INFINITY};
    const std::string data(4096, 'x');
    // Four writes of 4000 bytes make 16000, which is beyond the limit of 10000. In the second
    // round the limit is lifted before closing, so the final flush could succeed, but the close
    // must still report the data lost earlier.
    for (const bool spaceComesBack : {false, true}) {
        SAaFileStream* stream = AaFileOpen("/ram/file", "w");
        ASSERT_EQ(0, setrlimit(RLIMIT_FSIZE, &limit));
        for (int i = 0; i < 4; ++i)
            AaFileWrite(data.data(), 1, data.size() - 96, stream);
        if (spaceComesBack)
            setrlimit(RLIMIT_FSIZE, &none);
        const int result = AaFileClose(stream);
        setrlimit(RLIMIT_FSIZE, &none);
        EXPECT_EQ(-1, result) << spaceComesBack;
    }
}

TEST_F(AaFile, OnlyTheRamVolumeKeepsItsFirstFolder)
{
    // The ram volume is already mounted, so this change must have no effect, whereas ffs follows
    // its tag at once.
    AaConfigTagSetString("sys.fs.temp.path", "/elsewhere/");
    EXPECT_EQ(native("ram/x"), absolute("/ram/x"));
    AaConfigTagSetString("sys.fs.ffs.path", "/elsewhere");
    EXPECT_EQ("/elsewhere/x", absolute("/ffs/x"));
    AaConfigTagSetString("sys.fs.ffs.path", "");
    EXPECT_EQ("none", absolute("/ffs/x"));

    // 255 characters in all. A shorter folder such as "/elsewhere" gets a slash before the "x",
    // but here it follows directly.
    const std::string full = "/" + std::string(254, 'p');
    AaConfigTagSetString("sys.fs.ffs.path", full.c_str()); // no room for a slash
    EXPECT_EQ(full + "x", absolute("/ffs/x"));
    u32 online = 0;
    AaConfigTagGetU32("sys.fs.temp.online", &online);
    EXPECT_EQ(1u, online);
}

AA_CHILD(opensWhileVolumesMove)
{
    AaFileEeStartup();
    u32 length = 0;
    char* path = nullptr;
    AaConfigTagGetString("sys.fs.persistent.path", &path, &length);
    // The parent expects this line from each reader before it starts to move the volume.
    puts(path);
    AaMemUnRef(&path);
    for (int i = 0; i < 20000; ++i) {
        SAaFileStream* stream = AaFileOpen("/ffs/file", "r");
        char text[3] = {};
        if (!stream || AaFileRead(text, 1, 2, stream) != 2 || AaFileClose(stream))
            return 1;
    }
    return 0;
}

TEST_F(AaFile, VolumesCanMoveWhileTheyAreRead)
{
    // The names differ in length, so a mixture of the two paths would lead to neither folder. Both
    // hold the same file, so an open must succeed wherever the volume is at that moment.
    const std::string places[] = {native("a"), native("a-place-with-a-long-name")};
    for (const std::string& place : places) {
        std::filesystem::create_directory(place);
        ASSERT_EQ(0, aaSafeFileWrite(place + "/file", "ok"));
    }
    AaConfigTagSetString("sys.fs.ffs.path", (places[0] + "/").c_str());
    SAaFileStream* old = AaFileOpen("/ffs/kept", "w");
    TestProcess readers[] = {{"opensWhileVolumesMove"}, {"opensWhileVolumesMove"}};
    for (TestProcess& reader : readers)
        EXPECT_EQ(native("rom/"), reader.readLine());
    // -1000 marks a reader that has no result yet, and the moves go on until both have one. Asking
    // only every 1000 moves keeps the moves frequent.
    int results[] = {-1000, -1000};
    for (int i = 0; results[0] == -1000 || results[1] == -1000; ++i) {
        AaConfigTagSetString("sys.fs.ffs.path", (places[i % 2] + "/").c_str());
        if (i % 1000 == 0)
            for (int reader : {0, 1})
                if (results[reader] == -1000)
                    results[reader] = readers[reader].wait(0);
    }
    EXPECT_EQ(0, results[0]);
    EXPECT_EQ(0, results[1]);
    // An open stream stays with the file it was opened on, so this text lands in the first folder
    // however often the volume has moved since.
    EXPECT_EQ(3u, AaFileWrite("old", 1, 3, old));
    EXPECT_EQ(0, AaFileClose(old));
    EXPECT_EQ("old", read("a/kept"));
}

TEST_F(AaFile, APrivateFileIsNeverOneThatAnotherUserCreatesMeanwhile)
{
    // The rival creates the file with access for others and closes it at once. When the test ends,
    // even by a failed assertion, the destructor of the jthread requests the stop and joins.
    std::jthread other([path = native("ram/file")](std::stop_token end) {
        while (!end.stop_requested())
            AaDescriptor(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0606));
    });
    const AaFilePrivacy privacy;
    for (int round = 0; round < 1000; ++round)
        if (const AaFileStream stream(AaFileOpen("/ram/file", "w")); stream) {
            struct stat status;
            ASSERT_EQ(0, fstat(fileno(stream->filePtr), &status));
            // The lowest three bits are the permissions of others. A file made by the rival would
            // have some of them set, unless the umask removes them. Rounds in which the open fails
            // are skipped.
            ASSERT_EQ(0u, status.st_mode & 7) << round;
        }
}

// If a writer dies while it writes, readers get the former path.
TEST(AaFileMountPath, SurvivesItsWriter)
{
    SAaFileMountPath path = {};
    aaFileMountPathWrite(path, "/first/");
    // An odd version marks a write that has begun but not ended. The text becomes "/secst/", half
    // new and half old, so the reader must take the previous path. The next write must then
    // recover from the odd version.
    path.version |= 1;
    std::copy_n("/first/", 8, path.previous);
    std::copy_n("/sec", 4, path.text);
    char text[AAFILE_MOUNT_PATH_SIZE];
    aaFileMountPathRead(path, text);
    EXPECT_STREQ("/first/", text);
    aaFileMountPathWrite(path, "/third/");
    aaFileMountPathRead(path, text);
    EXPECT_STREQ("/third/", text);
}
