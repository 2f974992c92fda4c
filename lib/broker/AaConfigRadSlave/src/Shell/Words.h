// Reads the words of a "rad" command line. For a wrong word, it prints an error and returns nothing.
#pragma once
#include "Target.h"

namespace AaConfig::Rad::Shell {

std::optional<u32> parseNumber(const char* text, unsigned long most = 0xFFFFFFFF);
// Names are those of this process, even if another one is asked for its values.
const char* domainName(u32 domain); // NULL: not registered
std::optional<u32> findDomain(const std::string& name);
// Returns the target's parameters named "domain/tag" or, with bySubString, those of all domains with "tag".
Params findParams(const Target& target, const std::string& pattern, bool bySubString, bool defaults);

void printHelp(const char* command);
void printReadHelp(const char* command);
void printWriteHelp(const char* command);

} // namespace AaConfig::Rad::Shell
