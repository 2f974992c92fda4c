#include "ExecutionLog.h"
#include "AaFormat.h"
#include "CommandTable.h"
#include <algorithm>
#include <cstdio>
#include <cstring>

static constinit thread_local ExecutionLog* recording = nullptr;

ExecutionLog::ExecutionLog(i32 featureId) : featureId_(u32(featureId))
{
    recording = featureId == -1 ? nullptr : this;
}

ExecutionLog::~ExecutionLog()
{
    if (pendingLength_)
        logLine("");
    recording = nullptr;
}

ExecutionLog* ExecutionLog::current()
{
    return recording;
}

void ExecutionLog::logLine(std::string_view text)
{
    AaSysLogPrintE(Dbg, featureId_, "%.*s%.*s", int(pendingLength_), pending_, int(text.size()), text.data());
    pendingLength_ = 0;
}

// Leaves out empty lines.
void ExecutionLog::write(std::string_view text)
{
    for (size_t end; (end = text.find_first_of("\r\n")) != text.npos; text.remove_prefix(end + 1))
        if (end || pendingLength_)
            logLine(text.substr(0, end));
    const size_t length = std::min(text.size(), sizeof pending_ - pendingLength_);
    memcpy(pending_ + pendingLength_, text.data(), length);
    pendingLength_ += length;
}

void ExecutionLog::write(const char* format, va_list arguments)
{
    write(aaFormatV(format, arguments));
}

i32 AaShellEnableCommandLogging(const char* name, u32 featureId, u32 logBufferSize)
{
    if (!aaShellIsStarted()) {
        print.err("%s: not initialized", __func__);
        return 1;
    }
    if (!name) {
        print.err("%s: Invalid snapshot file name", __func__);
        return 2;
    }
    if (!logBufferSize) {
        print.err("%s: Invalid logBufferSize", __func__);
        return 2;
    }
    if (featureId == u32(-1)) {
        print.err("%s: Invalid featureId", __func__);
        return 2;
    }
    if (const i32 result = AaShellCommandFeatureIdSet(name, featureId))
        return result;
    char fileName[128];
    snprintf(fileName, sizeof fileName, "AaShell%.79sCommandHistory.log", name);
    const u32 status =
        AaSysLogRegisterRingBufferAndAddToSnapshot(featureId, logBufferSize, Dbg, 1, 0, fileName);
    if (status == 0)
        return 0;
    print.err("%s: AaSysLogRegisterRingBufferAndAddToSnapshot failed, status %d", __func__, i32(status));
    if (AaShellCommandFeatureIdSet(name, u32(-1)))
        print.err("%s: cannot clear featureId on command %s ", __func__, name);
    return 2;
}

i32 AaShellDisableCommandLogging(const char* name)
{
    if (!aaShellIsStarted()) {
        print.err("%s: not initialized", __func__);
        return 1;
    }
    if (!name) {
        print.err("%s: Invalid snapshot file name", __func__);
        return 2;
    }
    const i32 featureId = AaShellCommandFeatureIdGet(name);
    if (featureId == -1) {
        print.err("%s: command logging was not registered (command=%s)", __func__, name);
        return 3;
    }
    const i32 result = AaShellCommandFeatureIdSet(name, u32(-1));
    if (result == 0)
        AaSysLogUnRegisterRingBuffer(u32(featureId));
    return result;
}
