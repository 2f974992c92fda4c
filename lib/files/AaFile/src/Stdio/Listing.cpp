// Lists folders. The whole walk uses one path buffer: each name is appended to it and removed again.
#include "AaFileHelpers.h"
#include "AaFilePrint.h"
#include "Stdio.h"
#include <cerrno>
#include <climits>
#include <cstring>
#include <dirent.h>
#include <new>
#include <sys/stat.h>

namespace {

// The limit counts the whole native path in path_, with the mount path and a folder's final slash,
// not the volume path stored in the node. A path of 240 characters is kept and one of 241 is left
// out.
constexpr size_t maxPortablePath = 240;

// The text of its volume path follows each node in memory.
using Node = SAaFileDirNode;

// One Walk serves one listing: start() fills path_, readDirectory() and addEntry() call each other
// down the tree, and toArray() hands the nodes over. Until that last step the Walk owns the nodes,
// so giving up at any point loses no memory.
class Walk {
public:
    Walk(const char* prefix, const char* mountPath, bool recursive, bool withAllItems)
        : recursive_(recursive), withAllItems_(withAllItems), prefix_(prefix),
          prefixLength_(std::strlen(prefix)), mountLength_(std::strlen(mountPath))
    {
    }
    ~Walk()
    {
        // The successor is read before the node is released, because the link lies in the memory
        // that is being given back.
        while (Node* node = first_) {
            first_ = node->next;
            AaMemUnRef(&node);
        }
    }
    // A copy would hold the same list, and both destructors would release its nodes.
    Walk(const Walk&) = delete;
    Walk& operator=(const Walk&) = delete;

    // Replaces several slashes by one.
    bool start(const char* mountPath, const char* relative)
    {
        if (mountLength_ >= sizeof path_)
            return tooLong(mountPath, relative);
        std::memcpy(path_, mountPath, mountLength_ + 1);
        length_ = mountLength_;
        for (; *relative; ++relative) {
            // The test looks at the path built so far, so it also covers the seam: "/mnt/" and
            // "/a//b" give "/mnt/a/b".
            if (*relative == '/' && length_ && path_[length_ - 1] == '/')
                continue;
            // Two places must stay free after the current length, which leaves room for the
            // terminator and for the slash that readDirectory() may add to the finished path.
            if (length_ + 2 >= sizeof path_)
                return tooLong(mountPath, relative);
            path_[length_++] = *relative;
        }
        path_[length_] = '\0';
        return true;
    }

    bool readDirectory(bool isTop);
    bool toArray(SAaFileDirNode**& array, u32& count);
    bool skipped() const { return skipped_; }

private:
    bool tooLong(const char* mountPath, const char* relative) const
    {
        return print.fail(false,
                          "%s(): Absolute path is larger than OS supported size (%d) (\"%s\" + \"%s\")",
                          "createPathNode", PATH_MAX, mountPath, relative);
    }
    // Each level of the recursion adds its own message while the failure travels up, so the log
    // shows the chain of folders that led to it.
    bool failedAt(const char* step, const char* name) const
    {
        return print.fail(false,
                          "%s(): Failed %s for \"%s\"! absPath = \"%s\", recursive = %s, withAllItems = %s",
                          "stdioListDir", step, name, path_, truth(recursive_), truth(withAllItems_));
    }
    bool append(const char* text, size_t length);
    // Also used by append() to lengthen the path. The text up to the new length must then already
    // be in the buffer.
    void cut(size_t length)
    {
        length_ = length;
        path_[length_] = '\0';
    }
    bool addEntry(const char* name);
    bool isLeftOut(const char* name);
    Node* newNode(size_t nameAt);

    char path_[PATH_MAX];
    size_t length_ = 0;
    // Status of the entry in work, shared by all levels of the recursion. newNode() must copy it
    // before readDirectory() descends, because the entries below overwrite it.
    struct stat status_;
    bool recursive_, withAllItems_;
    // Tells the caller that the listing is incomplete. Links that are left out do not set it, and
    // neither do entries whose status cannot be read.
    bool skipped_ = false;
    // Only the pointer is kept, so the caller's text must live as long as the Walk.
    const char* prefix_;
    size_t prefixLength_, mountLength_;
    // New nodes go to the front, so the list runs from the last entry found to the first.
    Node* first_ = nullptr;
    u32 count_ = 0;
};

bool Walk::append(const char* text, size_t length)
{
    // Equality is refused too, because the terminator needs the last byte of the buffer.
    if (length_ + length >= sizeof path_)
        return print.fail(false, "%s(): Cannot accomodate new element %s alongside path %s", "stdioListDir",
                          text, path_);
    std::memcpy(path_ + length_, text, length);
    cut(length_ + length);
    return true;
}

// Whether the listing leaves out this entry. Without withAllItems, it contains only entries with a portable
// volume path, and no links.
bool Walk::isLeftOut(const char* name)
{
    static constexpr char function[] = "evalAndAllocNode";
    if (withAllItems_)
        return false;
    if (S_ISLNK(status_.st_mode)) {
        print.inf("%s(): found link %s, which will be ignored in listing!", function, path_);
        return true;
    }
    if (length_ > maxPortablePath) {
        print.wrn(
            "%s(): Listing will ignore path %s which is larger than portable aafile path size (%d > %d)!",
            function, path_, int(length_), int(maxPortablePath));
        // Sets the mark and returns true in one step, so that the listing ends with
        // EAaFileRet_NotPortable but still goes on with the other entries.
        return skipped_ = true;
    }
    if (!aaFileCheckPortableName(name)) {
        print.wrn("%s(): found non-portable chars in path %s, which will be ignored in listing!", function,
                  path_);
        return skipped_ = true;
    }
    return false;
}

// Builds the node and its text in one block, so a single release frees both. With prefix "/x/",
// mount path "/mnt/x/" and path_ "/mnt/x/a/b.txt", the relative part is 14 - 7 = 7 characters
// long, the stored path is "/x/a/b.txt", and name points 3 + (9 - 7) = 5 characters into it, at
// "b.txt".
Node* Walk::newNode(size_t nameAt)
{
    static constexpr char function[] = "evalAndAllocNode";
    const size_t relativeLength = length_ - mountLength_;
    const size_t size = sizeof(Node) + prefixLength_ + relativeLength + 1;
    void* block = AaMemAlloc(AAMEM_POOL_BDM, u32(size));
    if (!block)
        return print.fail(nullptr, "%s(): AaMemAlloc() failed to allocate %d bytes for \"%s\"!", function,
                          int(size), path_);
    auto* node = new (block) Node{};
    node->path = reinterpret_cast<char*>(node + 1);
    std::memcpy(node->path, prefix_, prefixLength_);
    // The extra byte is the terminator of path_, which also ends the stored path.
    std::memcpy(node->path + prefixLength_, path_ + mountLength_, relativeLength + 1);
    node->name = node->path + prefixLength_ + (nameAt - mountLength_);
    aaFileConvertStat(&status_, &node->stat);
    print.dbg("%s(): added AaFile path \"%s\"", function, node->path);
    return node;
}

bool Walk::addEntry(const char* name)
{
    const size_t nameAt = length_;
    if (!append(name, std::strlen(name)))
        return false;
    // lstat describes a link itself and not its target, so a link to a folder is no directory here
    // and the walk cannot leave the tree or run in circles through it.
    if (lstat(path_, &status_)) {
        const int error = errno;
        print.wrn("%s(): failed call of stat on %s Reason: %s (errno %d)", "stdioListDir", path_,
                  strerror(error), error);
        // An entry without status is passed over and the walk goes on, since it may have vanished
        // after readdir() returned it.
        return true;
    }
    const bool isDirectory = S_ISDIR(status_.st_mode);
    // The slash goes on before the checks and before the node is built, so a folder's stored path
    // and name end with '/'.
    if (isDirectory && !append("/", 1))
        return false;
    if (isLeftOut(path_ + nameAt))
        return true; // also leaves out everything below it
    Node* node = newNode(nameAt);
    if (!node)
        return failedAt("during evaluation", name);
    // The folder is linked in before its contents, and each new node goes to the front, so the
    // contents end up ahead of their folder: folder "a/" with file "a/b" gives "a/b", "a/".
    // Removal depends on this order.
    node->next = first_;
    first_ = node;
    ++count_;
    if (recursive_ && isDirectory && !readDirectory(false))
        return failedAt("recursive evaluation", name);
    return true;
}

bool Walk::readDirectory(bool isTop)
{
    static constexpr char function[] = "stdioListDir";
    print.dbg("%s(): [ENTRY]: absPath = \"%s\", recursive = %s, withAllItems = %s", function, path_,
              truth(recursive_), truth(withAllItems_));
    DIR* directory = opendir(path_);
    if (!directory) {
        const int error = errno;
        // The node of such a folder is already in the list and stays there. For the top folder the
        // same error makes the listing fail.
        if (error == ENOENT && !isTop) // it has been removed meanwhile
            return true;
        return print.fail(false, "%s(): cannot open directory %s, Reason: %s (errno = %d)", function, path_,
                          strerror(error), error);
    }
    const u32 before = count_;
    // Folders reached through addEntry() already end with a slash. Only the top folder may need
    // one.
    bool good = path_[length_ - 1] == '/' || append("/", 1);
    const size_t length = length_;
    while (good) {
        // readdir() returns null both at the end and on an error, and only errno tells them apart.
        // It must be reset on each round because addEntry() may have changed it.
        errno = 0;
        const dirent* entry = readdir(directory);
        if (!entry) {
            good = errno == 0;
            if (!good)
                print.err("%s(): readdir() failed for absPath = \"%s\", recursive = %s, withAllItems = %s",
                          function, path_, truth(recursive_), truth(withAllItems_));
            break;
        }
        const char* name = entry->d_name;
        if (std::strcmp(name, ".") && std::strcmp(name, ".."))
            good = addEntry(name);
        // Takes off the entry's name and whatever deeper levels added, so the next name starts at
        // the same place.
        cut(length);
    }
    if (closedir(directory)) {
        const int error = errno;
        print.dbg("%s(): Closing directory %s failed. Reason %s (errno %d)", function, path_, strerror(error),
                  error);
    }
    print.dbg("%s() [EXIT]: %s, path %s, found nodes (nfiles) = %d, all found nodes (*nfilesp) = %d",
              function, outcome(good), path_, int(count_ - before), int(count_));
    return good;
}

// The last entry found comes first. One more pointer, NULL, ends the array.
bool Walk::toArray(SAaFileDirNode**& array, u32& count)
{
    // For an empty list the array stays null and the count 0, as the caller has set them, and this
    // counts as success.
    if (!first_)
        return true;
    // Three nodes need four pointers, the last one for the NULL.
    const size_t size = (size_t(count_) + 1) * sizeof(Node*);
    array = static_cast<Node**>(AaMemAlloc(AAMEM_POOL_BDM, u32(size)));
    if (!array)
        return print.fail(false, "%s(): AaMemAlloc() failed to allocate %d bytes for dnode directory array!",
                          "AaFileStdio_ListDir", int(size));
    count = count_;
    Node** to = array;
    for (Node* node = first_; node; node = node->next)
        *to++ = node;
    *to = nullptr;
    // The nodes now belong to the array. Without this line the destructor would release what the
    // caller has just received.
    first_ = nullptr;
    return true;
}

} // namespace

EAaFileRet AaFileStdio_ListDir(SAaFileDirNode*** array, u32* count, const char* prefix, const char* mountPath,
                               const char* relative, bool recursive, bool withAllItems)
{
    // Declared before the Walk and so destroyed after it, which keeps the guard in place while the
    // destructor releases leftover nodes.
    AaCancelGuard whole;
    *array = nullptr;
    *count = 0;
    // On the heap, because threads with small stacks list folders too.
    std::unique_ptr<Walk> walk(new (std::nothrow) Walk(prefix, mountPath, recursive, withAllItems));
    if (!walk || !walk->start(mountPath, relative)) {
        print.inf("%s(): Could not create path node (%s %s %s)", __func__, prefix, mountPath, relative);
        return EAaFileRet_Error;
    }
    if (!walk->readDirectory(true) || !walk->toArray(*array, *count))
        return EAaFileRet_Error;
    // The array is delivered in both cases. EAaFileRet_NotPortable only adds that something was
    // left out.
    return walk->skipped() ? EAaFileRet_NotPortable : EAaFileRet_Ok;
}
