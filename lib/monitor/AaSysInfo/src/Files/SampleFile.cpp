/*
 * Writes the rows of one series into a plain CSV file and packs it when its period ends. A caller
 * uses turnTo with the number of the period and then write for each row; turnTo closes the old
 * file and opens the next when the number changes. Each write ends in append, which flushes the
 * row and, after a failure, sets nextTry_. Until that time, open and write return at once unless
 * the volume has room again.
 */
#include "Files/SampleFile.h"
#include "AaFileVolumes.h"
#include "AaFileXz.h"
#include "AaGuards.h"
#include "AaNativePath.h"
#include "AaPro.h"

namespace aaSysInfo {

constexpr u64 pause = 3600 * aaSecond; // between tries on a full volume

// The process id keeps processes of the same name apart: "ProcessCpu", "app" and 77 give
// "ProcessCpu_app_77".
std::string processSeries(const char* prefix, const std::string& name, i32 pid)
{
    return aaFormat("%s_%s_%u", prefix, name.c_str(), pid);
}

i32 compress(const std::string& source, const std::string& destination)
{
    constexpr u32 bufferSize = 64 * kiB, fastestPreset = 0;
    return AaFileXzCompressExt(source.c_str(), destination.c_str(), bufferSize, fastestPreset);
}

FileHandler::FileHandler(std::string folder, std::string filePrefix)
    : folder_(std::move(folder)), filePrefix_(std::move(filePrefix))
{
    // Processes and containers choose their names, but the volumes only accept portable ones.
    for (char& letter : filePrefix_)
        if (const char text[] = {letter, '\0'}; letter == '/' || !aaFileCheckPortableName(text))
            letter = '_';
}

FileHandler::~FileHandler()
{
    const AaCancelGuard cancel;
    if (file_)
        AaFileClose(file_);
}

// True while the volume is full. That can last for months; each failed write costs several lines in the log,
// and there are many series.
bool FileHandler::isHopeless() const
{
    constexpr u64 enough = 64 * kiB;
    // The volume is asked for its room only during a pause. With nextTry_ at 0 or in the past, a
    // write is tried in any case.
    return aaNow() < nextTry_ && aaRoomIn(folder_, enough) < enough;
}

bool FileHandler::open(std::string_view header, u32 sequenceNo)
{
    if (isHopeless())
        return false;
    if (file_) {
        print.wrn("%s: Failed previus file was not closed activeFileName=%s", __func__,
                  activeFileName_.c_str());
        return false;
    }
    sequenceNo_ = sequenceNo;
    // FileManager reads the number from between the last two underscores, so the time must not
    // contain one. Number 12 is written as "_0012_".
    std::string name = aaFormat("%s%s_%04d_%s.csv", folder_.c_str(), filePrefix_.c_str(), sequenceNo,
                                TimeFormat::getCompactTime().c_str());
    file_ = AaFileOpen(name.c_str(), "w");
    if (!file_) {
        nextTry_ = aaNow() + pause;
        print.wrn("%s: Failed in AaFileOpen( activeFileName=%s, \"w\" )", __func__, name.c_str());
        return false;
    }
    activeFileName_ = std::move(name);
    if (append(__func__, header))
        return true;
    // The volume is full. Without its header, the file would be useless; the next row makes a new one.
    AaFileClose(std::exchange(file_, nullptr));
    AaFileRemove(std::exchange(activeFileName_, {}).c_str());
    return false;
}

// After a failed open there is no file, so isAt is false and the next call tries again with the
// same number.
bool FileHandler::turnTo(std::string_view header, u32 sequenceNo)
{
    if (isAt(sequenceNo))
        return true;
    if (file_)
        close();
    return open(header, sequenceNo);
}

bool FileHandler::write(std::string_view line)
{
    if (AaProCeShutdownInProgressGet() || isHopeless())
        return false;
    if (file_) // a failed write may have ended within a row
        return append(__func__, (nextTry_ ? "\n" : "") + std::string(line));
    print.wrn("%s: Tried to write to a closed file, activeFileName=%s", __func__, activeFileName_.c_str());
    return false;
}

bool FileHandler::append(const char* function, std::string_view text)
{
    const bool whole = AaFileWrite(text.data(), 1, text.size(), file_) == text.size();
    // A write error may show only when the buffer is flushed, so both results decide whether the
    // row counts as written.
    const int result = AaFileFlush(file_);
    nextTry_ = whole && result == 0 ? 0 : aaNow() + pause;
    if (!nextTry_)
        return true;
    print.wrn("%s: Failed in AaFileFlush activeFileName=%s ret=%d", function, activeFileName_.c_str(),
              result);
    return false;
}

i64 FileHandler::close()
{
    if (!file_) {
        print.wrn("%s: Failed file is not open activeFileName=%s", __func__, activeFileName_.c_str());
        return -1;
    }
    // The packed name is derived from activeFileName_, so it has to be taken before the exchange
    // empties that.
    const std::string packed = getActiveCompressedFileName(), plain = std::exchange(activeFileName_, {});
    if (const int result = AaFileClose(std::exchange(file_, nullptr)))
        print.wrn("%s: Failed in AaFileClose activeFileName=%s ret=%d", __func__, plain.c_str(), result);
    if (const i32 result = compress(plain, packed))
        print.wrn("%s: Failed in AaFileXzCompressExt src=%s dest=%s ret=%d", __func__, plain.c_str(),
                  packed.c_str(), result);
    else if (const EAaFileRet removal = AaFileRemove(plain.c_str()))
        print.wrn("%s: Failed in AaFileRemove activeFileName=%s ret=%d", __func__, plain.c_str(), removal);
    // If packing failed, the plain file is kept for the node's next start.
    const i64 size = AaFileGetSizeOf(packed.c_str());
    if (size < 0)
        print.wrn("%s: Failed in AaFileGetSizeOf xzFileName=%s", __func__, packed.c_str());
    return size;
}

// Closes here, before the base destructor runs, which then finds no open file.
ExternalFileHandler::~ExternalFileHandler()
{
    const AaCancelGuard cancel;
    if (isOpen())
        close();
}

} // namespace aaSysInfo
