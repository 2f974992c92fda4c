// Words of a command line without a shell.
#pragma once
#include <string>
#include <vector>

// Splits at blanks. A word that begins with a quote runs to the next one of its kind, without the quotes.
std::vector<std::string> splitWords(const char* text);

// A=1 "B=x y" /opt/bin/tool: what goes into the environment, and the program.
struct RawCommand {
    std::vector<std::string> environment;
    std::string program;
};
RawCommand parseRawCommand(const char* command);

// "tool": the last part of a command's text.
std::string commandName(const char* command);
