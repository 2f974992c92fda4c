/*
 * Collects lines in memory and appends them to numbered files. The first write opens a time window
 * by starting a timer; when the timer's message leads to timeWindowTimeout, the window is closed
 * and its text goes through flushBuffer to fileWrite. A file that would grow past logSize is
 * compressed and listed in closedFiles_, and the next number begins. The class has no lock of its
 * own, so its callers must take turns.
 */
#include "DeviceSystem.h"
#include "AaFileXz.h"
#include "AaFormat.h"
#include "AaSysTimer.h"
#include "Print/UtcClock.h"
#include "SelfPrint.h"
#include "Service/Handlers.h"
#include "SystemFiles.h"
#include "SystemLog.h"

namespace aaSysLog::systemPrinting {

// currentFile_ gets a name only if the folders are ready, and isConstructed() tests just that. No
// file exists yet, because the first write creates it.
DeviceSystem::DeviceSystem(const Settings& settings, u32 featureId, std::string featureName)
    : settings_(settings), featureId_(featureId), featureName_(std::move(featureName)),
      folder_(withoutSlash(settings.path) + '/' + runtimeFolderName + '/')
{
    selfPrint(Inf, "%s: Created %s", __func__, description().c_str());
    if (prepareFolder())
        openNextFile();
}

// The order matters: the pending prints must reach the active file before it is compressed. For a
// device whose folders failed, these steps find nothing to do.
DeviceSystem::~DeviceSystem()
{
    selfPrint(Inf, "%s: deleting system device", __func__);
    timeWindowTimeout();
    closeAndCompressFile();
    selfPrint(Inf, "%s: Removed %s", __func__, description().c_str());
}

std::string DeviceSystem::description() const
{
    constexpr u32 variant = 11, type = 0;
    return aaFormat(
        "name=System variant=%u type=%u domain=%u logPath=%s logSize=%u timeWindow=%u[us] timeWindowSize=%u",
        variant, type, AASYSLOG_DOMAIN_SYSTEM, folder_.c_str(), settings_.logSize, settings_.timeWindow,
        settings_.timeWindowSize);
}

bool DeviceSystem::prepareFolder()
{
    constexpr char name[] = "DeviceSystem";
    // The base folder comes first, because the runtime folder lies in it.
    for (auto [kind, folder] : {std::pair{"base", settings_.path.c_str()}, {"runtime", folder_.c_str()}})
        if (const i32 result = AaFileDirExists(folder) ? 0 : AaFileCreateDir(folder)) {
            selfPrint(Err, "%s: Failed to create system log %s directory %s, ret = %d", name, kind, folder,
                      result);
            return false;
        }
    // The general log (id 0) removes the leftovers of all features too, so it has to be created
    // before any feature log writes there. A feature log removes only files with its own name.
    for (const ListedFile& file : listFiles(folder_, filePrefix))
        if (featureId_ == 0 || featureOf(file.name) == featureName_) {
            selfPrint(Wrn, "%s(): Unexpected system log exists: %s", name, file.path.c_str());
            removeFile(name, file.path);
        }
    return true;
}

void DeviceSystem::write(std::string_view line)
{
    if (timer_ == 0) // also for a discarded print, because only the window's end stops the discarding
        createTimer();
    // The sum must stay below the limit: with a timeWindowSize of 1000 and 900 bytes gathered, a
    // line of 99 bytes fits and one of 100 does not. Once a print is discarded, later ones are
    // discarded too, even short ones, until the window ends.
    if (discardedPrints_ == 0 && window_.size() + line.size() < settings_.timeWindowSize) {
        window_ += line;
        return;
    }
    const u32 size = u32(line.size() + 1);
    selfPrint(Wrn,
              "%s: SYSTEM buffer is overloaded, discarding print writeBufferUsedSize=%u printSize=%u "
              "timeWindowSize=%u discardedPrints=%u",
              __func__, u32(window_.size()), size, settings_.timeWindowSize, discardedPrints_);
    selfPrint(Wrn, "%s: Discarding print[%u]=%.*s", __func__, size, int(line.size()), line.data());
    // The first discarded print writes out what was gathered before it. window_ is then empty, but
    // it takes no prints while the count is above 0.
    if (discardedPrints_++ == 0)
        flushBuffer();
}

// The message carries featureId_, by which performDeviceTimeout can find the device again. It does
// not hold a pointer, so the device may be gone when the message arrives.
void DeviceSystem::createTimer()
{
    const u32 delay = settings_.timeWindow;
    if (u32 result = aaSyslogStartTimer(
            timer_,
            AaMessage::with(AASYSLOG_SYSTEM_TIME_WINDOW_TIMEOUT_IND_MSG, featureId_, aaSyslogLocalAddress()),
            delay))
        selfPrint(Wrn, "%s(): AaSysTimermCreate FAILED retVal = %d delay=%u[us]", __func__, result, delay);
    else
        selfPrint(Dbg, "%s(): AASYSLOG_SYSTEM_TIME_WINDOW_TIMEOUT_IND_MSG created delay=%u", __func__, delay);
}

// timer_ becomes 0 here, so the next print opens a new window. If prints were discarded, window_
// was already flushed at the first of them, so the overload line follows the prints that came
// before the gap.
void DeviceSystem::timeWindowTimeout()
{
    if (timer_ != 0)
        AaMessage(AaSysTimermDelete(std::exchange(timer_, 0))).reset();
    saveOverloadInfo();
    flushBuffer();
}

void DeviceSystem::saveOverloadInfo()
{
    if (discardedPrints_ == 0)
        return;
    // std::exchange sets the count back to 0, and this is what lets write() gather prints again.
    const std::string text =
        aaFormat("SYSTEM log was overloaded, discardedPrints=%u", std::exchange(discardedPrints_, 0));
    char line[defaultPrintLength];
    const u32 length =
        CSyslogPrint_FormatThePrintEarly(line, sizeof line, aaUtcNow(), Wrn, text.data(), u32(text.size()));
    if (activeFileSize_ > settings_.logSize) // a log that gets only these lines must not grow forever either
        openNextFile();
    fileWrite({line, length});
}

void DeviceSystem::flushBuffer()
{
    if (window_.empty())
        return;
    if (window_.size() > settings_.logSize)
        selfPrint(Wrn,
                  "%s: used buffer(%u) within time window bigger than maximum size of a singe log file(%u), "
                  "dropping the newest prints",
                  __func__, u32(window_.size()), settings_.logSize);
    // With a logSize of 1000, an active file of 700 bytes and a window of 400, the sum of 1100
    // starts a new file. An empty file is not replaced, since the next one would have no more
    // room.
    if (activeFileSize_ != 0 && activeFileSize_ + window_.size() > settings_.logSize)
        openNextFile();
    // window_ is cleared even if the write fails, so that text is lost rather than written twice.
    fileWrite(std::string_view(window_).substr(0, settings_.logSize));
    window_.clear();
}

// The file is opened and closed for each write, so between writes others can read the full text by
// its path.
void DeviceSystem::fileWrite(std::string_view text)
{
    const char* path = currentFile_.c_str();
    SAaFileStream* file = AaFileOpen(path, "a");
    if (!file)
        return selfPrint(Wrn, "%s(): AaFileOpen FAILED file=%s", __func__, path);
    selfPrint(Dbg, "%s(): AaFileOpen SUCCEEDED activeFileName=%s  fileSequenceNumber=%u", __func__, path,
              fileSequenceNumber_);
    const u32 written = u32(AaFileWrite(text.data(), 1, text.size(), file));
    // Counts the bytes that were really written, so the size stays true after a partial write.
    activeFileSize_ += written;
    if (written == text.size())
        selfPrint(Dbg, "%s(): SYSTEM log file updated fileName=%s bytesWritten=%u activeFileSize=%u",
                  __func__, path, written, activeFileSize_);
    else
        selfPrint(Wrn, "%s(): AaFileWrite FAILED bytesWritten=%u numberOfBytesToWrite=%u fileName=%s",
                  __func__, written, u32(text.size()), path);
    if (const u32 result = u32(AaFileClose(file)))
        selfPrint(Wrn, "%s(): AaFileClose FAILED ret=%u activeFileSize=%u fileName=%s", __func__, result,
                  activeFileSize_, path);
}

// The old file must be closed first, because closeAndCompressFile works on currentFile_ and
// activeFileSize_. For the feature "abc" and number 3 the name is "systemlog_abc_3.log", for the
// general log "systemlog_3.log".
void DeviceSystem::openNextFile()
{
    closeAndCompressFile();
    const std::string feature = featureName_.empty() ? "" : '_' + featureName_;
    currentFile_ =
        aaFormat("%s%s%s_%u.log", folder_.c_str(), filePrefix, feature.c_str(), fileSequenceNumber_++);
    activeFileSize_ = 0;
}

void DeviceSystem::closeAndCompressFile()
{
    constexpr char name[] = "addFileToList";
    if (activeFileSize_ == 0) // the first write creates the file
        return;
    const char* plain = currentFile_.c_str();
    selfPrint(Inf, "%s(): adding file to list: %s", __func__, plain);
    // Makes room before the new entry is added, so the list holds at most logCount files. The
    // active file comes on top of these.
    if (closedFiles_.size() >= settings_.logCount)
        removeLastFile();
    const std::string packed = currentFile_ + ".xz";
    if (const u32 result = u32(AaFileXzCompressExt(plain, packed.c_str(), largeXzBuffer, fastXz))) {
        selfPrint(Wrn,
                  "%s(): AaFileXzCompressExt FAILED ret=%u activeFileName=%s activeFileSize=%u "
                  "compressedFileName=%s",
                  name, result, plain, activeFileSize_, packed.c_str());
        // The uncompressed file stays in the list, so its text is still found and it is removed in
        // its turn.
        closedFiles_.push_back(currentFile_);
        return;
    }
    selfPrint(Dbg, "%s(): AaFileXzCompressExt SUCCEEDED activeFileName=%s compressedFileName=%s", name, plain,
              packed.c_str());
    closedFiles_.push_back(packed);
    removeFile(name, currentFile_);
}

void DeviceSystem::removeLastFile()
{
    // Adds 1 if there is more than one file: of the files 1, 2 and 3 the second is removed, and a
    // single file is removed itself. The list must not be empty, which holds because a logCount of
    // 0 is refused when a log is activated.
    const auto file = closedFiles_.begin() + (closedFiles_.size() > 1);
    if (const i32 result = AaFileRemove(file->c_str()))
        selfPrint(Wrn, "%s(): AaFileRemove FAILED ret=%d fileName=%s", __func__, result, file->c_str());
    else
        selfPrint(Dbg, "%s(): last SYSTEM part file removed fileName=%s activeFileList.size()=%zd", __func__,
                  file->c_str(), closedFiles_.size() - 1);
    closedFiles_.erase(file);
}

} // namespace aaSysLog::systemPrinting
