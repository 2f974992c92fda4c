// The folders of the sample files: "runtime/" for this run of the node, "pm_1/" and "pm_2/" for the two
// before. A second tree of the same shape waits for files to upload. Each folder is a zip archive in
// snapshots.
#pragma once
#include "AaFile.h"
#include <string>
#include <vector>

namespace aaSysInfo {

// The first of these objects in the process moves the generations on and offers them to snapshots, the last
// withdraws them.
class Generations {
public:
    Generations();
    ~Generations();
    Generations(const Generations&) = delete;
    Generations& operator=(const Generations&) = delete;
};

const std::string& getRuntimeLogFolder();
const std::string& getPm1LogFolder();
const std::string& getPm2LogFolder();

// The regular files of a folder, by name.
struct Listing {
    explicit Listing(const std::string& folder);

    struct File {
        std::string name;
        u64 size;
    };
    EAaFileRet result;
    std::vector<File> files;
};

} // namespace aaSysInfo
