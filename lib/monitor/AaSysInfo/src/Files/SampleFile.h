// One series of samples. Each period has a CSV file "PREFIX_NNNN_TIME.csv", which is compressed when it is
// closed.
#pragma once
#include "AaFile.h"
#include "Common.h"
#include <string_view>

namespace aaSysInfo {

constexpr char systemMemoryFilePrefix[] = "SystemMemory";
constexpr char processMemoryFilePrefix[] = "ProcessMemory";
constexpr char systemCpuFilePrefix[] = "SystemCpu";
constexpr char processCpuFilePrefix[] = "ProcessCpu";
constexpr char systemSyscomFilePrefix[] = "MessagePoolUsage";
constexpr char systemSyscomReportFilePrefix[] = "MessagePoolUsageReport";
constexpr char lxcInfoFilePrefix[] = "LxcInfo";
constexpr char compressionSufix[] = ".xz";

// The first files of a run are never removed, so their number is not used again.
constexpr u32 firstSequenceNo = 1, lastSequenceNo = 9999;
constexpr u32 nextSequenceNo(u32 number)
{
    return number >= lastSequenceNo ? firstSequenceNo + 1 : number + 1;
}

std::string processSeries(const char* prefix, const std::string& name, i32 pid);
// Compresses fast rather than well. Returns 0 or an error.
i32 compress(const std::string& source, const std::string& destination);

class FileHandler {
public:
    FileHandler(std::string folder, std::string filePrefix);
    ~FileHandler(); // does not compress the file; the node's next start does
    FileHandler(const FileHandler&) = delete;
    FileHandler& operator=(const FileHandler&) = delete;

    bool open(std::string_view header, u32 sequenceNo);
    // Closes the file of an earlier period and opens one for this period, also after a failure.
    bool turnTo(std::string_view header, u32 sequenceNo);
    bool write(std::string_view line);
    // Returns the size of the compressed file, or a negative value on failure.
    i64 close();

    bool isOpen() const { return file_; }
    bool isAt(u32 sequenceNo) const { return file_ && sequenceNo_ == sequenceNo; }
    u32 getSequenceNo() const { return sequenceNo_; }
    std::string getActiveCompressedFileName() const { return activeFileName_ + compressionSufix; }

private:
    bool isHopeless() const;
    bool append(const char* function, std::string_view text);

    u64 nextTry_ = 0; // after a failure; earlier if there is room
    std::string folder_, filePrefix_, activeFileName_;
    u32 sequenceNo_ = 0;
    SAaFileStream* file_ = nullptr;
};

// The file of something that comes and goes, such as a process. It is compressed when this object is
// destroyed.
class ExternalFileHandler : public FileHandler {
public:
    using FileHandler::FileHandler;
    ~ExternalFileHandler();
};

} // namespace aaSysInfo
