// Packs a folder of sample files into a zip archive when a snapshot asks for it.
#pragma once
#include <string>

namespace aaSysInfo {

constexpr char snapshotFolder[] = "/ram/";

struct PrepareCallbackParams {
    std::string folder;
    std::string logicalName;
    bool withDumps = false; // adds listings, mounts and the output of the operator's commands

    std::string archivePath() const { return snapshotFolder + logicalName; }
};

int prepareCallback(const char* fileName, const void* params);
int storeCallback(const char* fileName, const void* params);
int deleteCallback(const char* fileName, const void* params);

} // namespace aaSysInfo
