// Splits command lines without a shell.
#pragma once
#include <string>
#include <vector>

// Splits at blanks. A word that begins with a quote ends at the next quote of the same kind; the quotes are
// removed.
std::vector<std::string> splitWords(const char* text);

// The parts of a command like A=1 "B=x y" /opt/bin/tool: environment variables and program.
struct RawCommand {
    std::vector<std::string> environment;
    std::string program;
};
RawCommand parseRawCommand(const char* command);

// Returns the last part of a command's path: "tool".
std::string commandName(const char* command);
