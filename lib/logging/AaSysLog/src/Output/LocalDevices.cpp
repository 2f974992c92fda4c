// The devices of the device set: startup log files, standard output, the log collector.
#include "AaFileTraces.h"
#include "AaGuards.h"
#include "AaLogCollector.h"
#include "LocalDeviceSet.h"
#include "SelfPrint.h"
#include "Lines/SyslogLines.h"
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <sys/uio.h>
#include <unistd.h>

namespace {

template <class Device>
i32 registerDevice(CSyslogOutput& output, const char* name, Device* device)
{
    SAaSysLogDevice record{};
    strncpy(record.name, name, sizeof record.name - 1);
    record.open = [](void* context) { return static_cast<Device*>(context)->open(); };
    record.close = [](void* context) { return static_cast<Device*>(context)->close(); };
    record.write = [](void* context, u32 length, const char* data) {
        return static_cast<Device*>(context)->write(length, data);
    };
    record.context = device;
    return output.registerDevice(&record);
}

} // namespace

i32 CSyslogDeviceFile::registerIn(CSyslogOutput& output, const char* name)
{
    return registerDevice(output, name, this);
}
i32 CSyslogDeviceSim::registerIn(CSyslogOutput& output, const char* name)
{
    return registerDevice(output, name, this);
}
i32 CSyslogDeviceLogCol::registerIn(CSyslogOutput& output, const char* name)
{
    return registerDevice(output, name, this);
}

CSyslogDeviceFile::~CSyslogDeviceFile()
{
    close();
}

void CSyslogDeviceFile::construct(const char* fileName, u32 maximumSize)
{
    close();
    fileName_.assign(fileName, strnlen(fileName, 239));
    maximumSize_ = maximumSize;
    written_ = 0;
}

i32 CSyslogDeviceFile::open()
{
    close();
    written_ = 0;
    file_ = AaFileOpen(fileName_.c_str(), "w");
    if (!file_) {
        selfPrint(Dbg, "%s(): file %s open failed", "CSyslogDeviceFile_Open", fileName_.c_str());
        return -1;
    }
    aaFileLeaveUntraced(file_);
    return 0;
}

i32 CSyslogDeviceFile::close()
{
    if (file_)
        AaFileClose(file_);
    file_ = nullptr;
    return 0;
}

i32 CSyslogDeviceFile::write(u32 length, const char* data)
{
    SyslogLines lines(data, length);
    for (std::string_view line; lines.next(line);) {
        if (u64(written_) + line.size() > maximumSize_) {
            selfPrint(Dbg, "%s(): Maximum file size reached", "CSyslogDeviceFile_Write");
            close();
            return -1;
        }
        if (!file_ || AaFileWrite(line.data(), 1, line.size(), file_) != line.size())
            return 0; // the device set tries again
        written_ += u32(line.size());
    }
    if (AaFileFlush(file_) != 0) { // otherwise, every block would print that the volume is full
        selfPrint(Wrn, "%s(): file %s can't be written, it ends here", "CSyslogDeviceFile_Write",
                  fileName_.c_str());
        close();
        return -1;
    }
    return i32(length);
}

i32 CSyslogDeviceSim::open()
{
    setvbuf(stdout, nullptr, _IOLBF, 0);
    return 0;
}

i32 CSyslogDeviceSim::write(u32 length, const char* data)
{
    AaCancelGuard cancel;
    SyslogLines lines(data, length);
    for (std::string_view line; lines.next(line);) {
        if (line.size() < 2)
            continue;
        // The carriage return becomes a blank. Not written through stdio, because signal handlers also print
        // here.
        const iovec parts[] = {{const_cast<char*>(line.data()), line.size() - 2},
                               {const_cast<char*>(" \n"), 2}};
        while (writev(STDOUT_FILENO, parts, 2) < 0 && errno == EINTR) {
        }
    }
    return i32(length);
}

i32 CSyslogDeviceLogCol::open()
{
    return 0;
}

i32 CSyslogDeviceLogCol::write(u32 length, const char* data)
{
    AaLogCollectorSyslogWrite(data, length);
    return i32(length);
}
