// The devices of the device set: startup log files, standard output, the log collector.
#include "AaGuards.h"
#include "AaLogCollector.h"
#include "LocalDeviceSet.h"
#include "SelfPrint.h"
#include "Lines/SyslogLines.h"
#include <cerrno>
#include <sys/uio.h>
#include <unistd.h>

void CSyslogDeviceFile::construct(const char* fileName, u32 maximumSize)
{
    close();
    fileName_ = fileName;
    maximumSize_ = maximumSize;
}

i32 CSyslogDeviceFile::open()
{
    if (file_.emplace(fileName_, aaSysLog::TextFile::plain))
        return 0;
    selfPrint(Dbg, "%s(): file %s open failed", "CSyslogDeviceFile_Open", fileName_.c_str());
    return -1;
}

i32 CSyslogDeviceFile::close()
{
    file_.reset();
    return 0;
}

i32 CSyslogDeviceFile::write(u32 length, const char* data)
{
    constexpr char name[] = "CSyslogDeviceFile_Write";
    if (file_ && !file_->writeLines({data, length}, maximumSize_))
        selfPrint(Dbg, "%s(): Maximum file size reached", name);
    else if (file_ && file_->flush())
        return i32(length);
    else // the file ends here; otherwise, every block would print that the volume is full
        selfPrint(Wrn, "%s(): file %s can't be written, it ends here", name, fileName_.c_str());
    close();
    return -1;
}

i32 CSyslogDeviceLogCol::write(u32 length, const char* data)
{
    AaLogCollectorSyslogWrite(data, length);
    return i32(length);
}

void aaSyslogWriteToConsole(const char* data, u32 length)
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
}
