// The XML files of tags: the early one, the persistent one, and "/tmp/rat_psconfig.xml".
#pragma once
#include "AaConfigTagData.h"
#include <string>
#include <vector>

using TagList = std::vector<SAaConfigTagData>; // in the order of the file

enum class TagFileState {
    Read,
    Missing,    // or empty
    Unreadable, // there, but it cannot be read: it may hold tags
    Unparsable
};
TagFileState aaTagFileParse(const char* path, TagList& tags);

// False when the reader would not give the name or the text back.
bool aaTagNameCanBeWritten(const char* name);
bool aaTagTextCanBeWritten(const char* text);
std::string aaTagFileText(const TagList& tags);

// Changes the persistent tag file. The value is the type's own: u16, u32 or text.
EAaConfigRet aaPersistentTagSet(const char* name, const void* value, u32 type);
EAaConfigRet aaPersistentTagDelete(const char* name);
