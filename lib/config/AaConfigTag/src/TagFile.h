// The XML files with tags: the early one, the persistent one, and "/tmp/rat_psconfig.xml".
#pragma once
#include "AaConfigTagData.h"
#include <string>
#include <vector>

using TagList = std::vector<SAaConfigTagData>; // in the order of the file

enum class TagFileState {
    Read,
    Missing,    // or empty
    Unreadable, // exists but cannot be read, or memory is short, so it may contain tags
    Unparsable
};
TagFileState aaTagFileParse(const char* path, TagList& tags);

// Return false if the name or text could not be read back unchanged.
bool aaTagNameCanBeWritten(const char* name);
bool aaTagTextCanBeWritten(const char* text);
std::string aaTagFileText(const TagList& tags);

// Change the persistent tag file. value points to a u16, a u32 or a text, according to type.
EAaConfigRet setConfigTagPersistent(const char* name, const void* value, u32 type);
EAaConfigRet deleteConfigTagPersistent(const char* name);
