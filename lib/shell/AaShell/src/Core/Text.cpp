#include "Shell.h"
#include <cctype>
#include <cstring>

char* AaShellUtilsTrimWhitespaces(char* text)
{
    auto isSpace = [](char c) { return isspace(static_cast<unsigned char>(c)) != 0; };
    while (isSpace(*text))
        ++text;
    char* end = text + strlen(text);
    while (end > text && isSpace(end[-1]))
        --end;
    *end = 0;
    return text;
}

char* AaShellUtilsCopyStringAtPosition(char* position, u64* remaining, const char* text)
{
    const size_t length = strlen(text);
    if (*remaining < 2 || *remaining <= length)
        return position;
    memcpy(position, text, length + 1);
    *remaining -= length;
    return position + length;
}

bool aaShellContains(const char* text, const char* pattern, bool caseInsensitive)
{
    return !pattern || (caseInsensitive ? strcasestr(text, pattern) : strstr(text, pattern));
}
