// An xz file with the output of commands, each below a line that names it.
#pragma once
#include "AaFileXz.h"
#include <string>
#include <vector>

namespace aaSysInfo {

// What stands between the delimiters, without empty pieces.
std::vector<std::string> pieces(std::string_view text, char delimiter);

class CommandDump {
public:
    explicit CommandDump(const char* fileName);
    ~CommandDump();
    CommandDump(const CommandDump&) = delete;
    CommandDump& operator=(const CommandDump&) = delete;

    // The words of the command go to the program as they are: no shell sees them.
    void run(const std::string& command);

private:
    TAaXzFile* stream_;
};

} // namespace aaSysInfo
