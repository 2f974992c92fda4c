#include "PlainDevices.h"
#include "SelfPrint.h"

namespace aaSysLog::devices {

DeviceFile::DeviceFile(u32 domain, const std::string& fileName, u32 maximumSize, TextFile::Type type)
    : Device(domain), className_(type == TextFile::xz ? "DeviceCompressedFile" : "DeviceFile"),
      file_(fileName, type), maximumSize_(maximumSize)
{
    if (!file_)
        selfPrint(Dbg, "%s(): file %s open failed", className_, fileName.c_str());
    setName(className_, "name=%s variant=%u type=%u domain=%u fileName=%s maximumSize=%u currentSize=%u",
            className_ + sizeof "Device" - 1, EVariant_File, 0, domain, fileName.c_str(), maximumSize, 0);
}

EWriteResult DeviceFile::write(const char* data, u32 length)
{
    if (file_.writeLines({data, length}, maximumSize_))
        return file_ ? EWriteResult_Ok : EWriteResult_Failed;
    selfPrint(Dbg, "%s(): Maximum file size reached", className_);
    return EWriteResult_Full;
}

} // namespace aaSysLog::devices
