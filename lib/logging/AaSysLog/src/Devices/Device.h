// An output device of the device manager. It takes packets of lines; each line ends in a NUL.
#pragma once
#include "Storage/Layout.h"
#include <string>

namespace aaSysLog::devices {

enum EVariant : u32 {
    EVariant_File = 1, // also the compressed file
    EVariant_Sic = 2,
    EVariant_CompressedSic = 3,
    EVariant_Udp = 4, // also the remote syslog device
    EVariant_CompressedUdp = 5,
    EVariant_Sim = 6,
    EVariant_RemoteServer = 8, // only as the current output
    EVariant_StringSearch = 9,
    EVariant_SnapshotFreezeFile = 10,
    EVariant_NoOutput = 12, // output mode 0
    EVariant_Removed = 13   // the old device is gone, there is no new one yet
};

enum EWriteResult : u32 { EWriteResult_Ok = 0, EWriteResult_Full = 1, EWriteResult_Failed = 2 };

class Device {
public:
    explicit Device(u32 logDomain) : logDomain_(logDomain) {}
    virtual ~Device();
    Device(const Device&) = delete;
    Device& operator=(const Device&) = delete;

    virtual std::string getName() const { return name_; } // "name=UDP variant=4 type=1 domain=33 ..."
    virtual EVariant getVariant() const = 0;
    virtual u32 getType() const { return 1; } // 0: takes packets of its own domain only
    virtual bool isConstructed() const { return true; }
    virtual EWriteResult write(const char* data, u32 length) = 0; // any result except Ok removes the device
    virtual void flushBuffer() {}
    u32 getLogDomain() const { return logDomain_; }

protected:
    struct Unnamed {}; // selects a base constructor that leaves setName to the derived class

    // Every device's constructor calls this once.
    void setName(const char* className, const char* format, ...) AA_PRINTF(3, 4);

private:
    std::string name_;
    u32 logDomain_;
};

constexpr u32 everyDomain = AASYSLOG_DOMAIN_COUNT; // the log domain of a device that takes every packet

struct SPacketsConfiguration { // for the compressing devices
    u32 maxPacketSize;
    u32 recommendedPacketSize;
    u32 maxPacketsCount;
};

} // namespace aaSysLog::devices
