// Logs a command's lines and their output, line by line, as debug prints of the command's feature.
#pragma once
#include "Shell.h"
#include <string_view>

// Records what this thread prints while the object exists. With featureId -1 it records nothing.
class ExecutionLog {
public:
    explicit ExecutionLog(i32 featureId);
    ~ExecutionLog();
    ExecutionLog(const ExecutionLog&) = delete;
    ExecutionLog& operator=(const ExecutionLog&) = delete;

    static ExecutionLog* current(); // NULL while nothing is recorded
    void write(std::string_view text);
    void write(const char* format, va_list arguments) AA_PRINTF(2, 0);

private:
    void logLine(std::string_view text);

    u32 featureId_;
    size_t pendingLength_ = 0;
    char pending_[511]; // the line that has not ended yet
};
