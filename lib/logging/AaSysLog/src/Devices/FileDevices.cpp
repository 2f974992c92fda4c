#include "AaFileTraces.h"
#include "AaFileXz.h"
#include "PlainDevices.h"
#include "SelfPrint.h"
#include "Lines/SyslogLines.h"

namespace aaSysLog::devices {

namespace {

constexpr u32 xzBuffer = 0x100000;

// Passes each line to write, which returns whether the line is in the file.
template <class Write>
EWriteResult writeLines(const char* className, const char* data, u32 length, u32& size, u32 maximumSize,
                        Write&& write)
{
    SyslogLines lines(data, length);
    for (std::string_view line; lines.next(line);) {
        if (u64(size) + line.size() > maximumSize) {
            selfPrint(Dbg, "%s(): Maximum file size reached", className);
            return EWriteResult_Full;
        }
        if (!line.empty() && !write(line))
            return EWriteResult_Failed;
        size += u32(line.size());
    }
    return EWriteResult_Ok;
}

} // namespace

DeviceFile::DeviceFile(u32 domain, const std::string& fileName, u32 maximumSize)
    : Device(domain), file_(AaFileOpen(fileName.c_str(), "w")), maximumSize_(maximumSize)
{
    if (file_)
        aaFileLeaveUntraced(file_);
    else
        selfPrint(Dbg, "%s(): file %s open failed", "DeviceFile", fileName.c_str());
    setName("DeviceFile", "name=File variant=%u type=%u domain=%u fileName=%s maximumSize=%u currentSize=%u",
            EVariant_File, 0, domain, fileName.c_str(), maximumSize, 0);
}

DeviceFile::~DeviceFile()
{
    if (file_)
        AaFileClose(file_);
}

EWriteResult DeviceFile::write(const char* data, u32 length)
{
    return writeLines("DeviceFile", data, length, size_, maximumSize_, [this](std::string_view line) {
        return AaFileWrite(line.data(), 1, line.size(), file_) == line.size();
    });
}

void DeviceFile::flushBuffer()
{
    AaFileFlush(file_);
}

DeviceCompressedFile::DeviceCompressedFile(u32 domain, const std::string& fileName, u32 maximumSize)
    : Device(domain), file_(AaFileXzOpenExt(fileName.c_str(), "w", xzBuffer, 0)), maximumSize_(maximumSize)
{
    if (!file_)
        selfPrint(Dbg, "%s(): file %s open failed", "DeviceCompressedFile", fileName.c_str());
    setName("DeviceCompressedFile",
            "name=CompressedFile variant=%u type=%u domain=%u fileName=%s maximumSize=%u currentSize=%u",
            EVariant_File, 0, domain, fileName.c_str(), maximumSize, 0);
}

DeviceCompressedFile::~DeviceCompressedFile()
{
    if (file_)
        AaFileXzClose(file_);
}

EWriteResult DeviceCompressedFile::write(const char* data, u32 length)
{
    return writeLines("DeviceCompressedFile", data, length, size_, maximumSize_,
                      [this](std::string_view line) {
                          return AaFileXzWrite(line.data(), u32(line.size()), file_) == line.size();
                      });
}

} // namespace aaSysLog::devices
