// Writes the output of commands into an xz file, each below a line that names the command.
#pragma once
#include "AaFileXz.h"
#include <string>
#include <vector>

namespace aaSysInfo {

// The parts of text between the delimiters; empty parts are left out.
std::vector<std::string> pieces(std::string_view text, char delimiter);

class CommandDump {
public:
    explicit CommandDump(const char* fileName);
    ~CommandDump();
    CommandDump(const CommandDump&) = delete;
    CommandDump& operator=(const CommandDump&) = delete;

    // Starts the program with the words of the command as its arguments. No shell interprets them.
    void run(const std::string& command);

private:
    TAaXzFile* stream_;
};

} // namespace aaSysInfo
