// The folders of the sample files: "runtime/" for this run of the node, "pm_1/" and "pm_2/" for the two runs
// before. A second tree with the same folders holds files to upload. In snapshots, each folder is a zip
// archive.
#pragma once
#include "AaFile.h"
#include <string>
#include <vector>

namespace aaSysInfo {

// The first object of this class in a process renames the folders of earlier runs and registers all folders
// for snapshots. The last object unregisters them.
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

// The regular files of a folder, sorted by name.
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
