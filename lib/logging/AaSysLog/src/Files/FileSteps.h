// Functions for all code that handles log files. Paths are volume paths. Failure prints begin with caller.
#pragma once
#include "AaFile.h"
#include "AaZip.h"
#include <string>
#include <string_view>
#include <vector>

namespace aaSysLog {

constexpr u32 largeXzBuffer = 0x100000, smallXzBuffer = 16384, fastXz = 0;

struct ListedFile {
    std::string name;
    std::string path;
    u64 size;
};
// The regular files whose names begin with prefix, sorted by name. Empty if the folder doesn't exist.
std::vector<ListedFile> listFiles(const std::string& folder, std::string_view prefix = "");

inline bool contains(std::string_view text, std::string_view part)
{
    return text.find(part) != text.npos;
}
std::string withoutSlash(std::string folder);
std::string baseName(const std::string& path);
std::string zipName(const char* name,
                    const char* whenNone); // appends ".zip" unless name already contains it
std::string inRam(const char* name);       // an absolute path stays as it is

std::string contentOf(const std::string& volumePath); // empty when it cannot be read
bool ensureFolder(const char* caller, const std::string& folder);
bool removeFile(const char* caller, const std::string& path);
bool syncFile(const std::string& path); // also makes its name permanent
// The copy gets its name only when it is complete and on the disk, so a power failure leaves no partial copy.
bool copyFile(const char* caller, const std::string& from, const std::string& to);
bool moveFile(const char* caller, const std::string& from,
              const std::string& to); // on failure, the source stays
// For the callbacks of snapshot files: the first deletes a file, the second has nothing to do.
int deleteCollected(const char* caller, const std::string& path);
int leaveAsItIs(const char*, const void*);

// An open zip archive.
class Zip {
public:
    enum Mode { create = 0, append = 2 };

    explicit Zip(const std::string& path, Mode mode = create) : handle_(AaZipOpen(path.c_str(), mode)) {}
    ~Zip() { close(); }
    Zip(const Zip&) = delete;
    Zip& operator=(const Zip&) = delete;

    explicit operator bool() const { return handle_ != nullptr; }
    zipFile get() const { return handle_; }
    // Both return 0 or an error. Added files are in the archive only if close() succeeds.
    i32 add(const std::string& path);
    i32 close();

private:
    zipFile handle_;
};

// Adds a file if it exists. Returns false if it is not in the container afterwards.
bool addToContainer(const char* caller, zipFile container, const std::string& path);

} // namespace aaSysLog
