// What the files of the tag service share.
#pragma once
#include "AaConfigTag.h"

bool aaTagNameIsValid(const char* name);
bool aaTagValueIsValid(const void* value, u32 length);
bool aaTagTypeIsValid(u32 type);

// Sets a tag of this process and calls its observers; the arguments are valid.
EAaConfigRet aaTagSetData(const char* name, const void* value, u32 length, u32 type, u32 isPublic);
