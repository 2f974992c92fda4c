// What the words of a "rad" command line mean. A wrong one is told to the operator and gives nothing.
#pragma once
#include "Target.h"

namespace AaConfig::Rad::Shell {

std::optional<u32> parseNumber(const char* text, unsigned long most = 0xFFFFFFFF);
// Names are this process's, whoever is asked.
const char* domainName(u32 domain); // NULL: not registered
std::optional<u32> findDomain(const std::string& name);
// The target's parameters named "domain/tag"; by substring also "tag" in all domains.
Params findParams(const Target& target, const std::string& pattern, bool bySubString, bool defaults);

void printHelp(const char* command);
void printReadHelp(const char* command);
void printWriteHelp(const char* command);

} // namespace AaConfig::Rad::Shell
