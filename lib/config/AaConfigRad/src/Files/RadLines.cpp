// Reads and parses single lines of R&D parameter files.
#include "AaConfigRadFiles.h"
#include "Print.h"
#include <cstdlib>
#include <cstring>

char* (*aaConfigRadReadLine)(char*, u32, SAaFileStream*) = AaConfigRadReadLine;
u32 (*aaConfigRadParseLine)(const char*, u32*, u32*, u32*) = AaConfigRadParseLine;

char* AaConfigRadReadLine(char* buffer, u32 size, SAaFileStream* stream)
{
    if (!buffer || !size || !stream) {
        print.err("%s: Invalid parameter: buffer : %p, size : %u, stream : %p", __func__,
                  static_cast<void*>(buffer), size, static_cast<void*>(stream));
        return nullptr;
    }
    std::memset(buffer, 0, size);
    char c;
    if (AaFileRead(&c, 1, 1, stream) != 1 || c == 0) {
        print.dbg("%s: File end reached", __func__);
        return nullptr;
    }
    u32 length = 0;
    do {
        if (c == '\n')
            break;
        if (length + 2 < size)
            buffer[length++] = c;
    } while (AaFileRead(&c, 1, 1, stream) == 1);
    if (length && buffer[length - 1] == '\r')
        buffer[--length] = 0;
    if (size > 1)
        buffer[length] = '\n';
    return buffer;
}

static const char* skipBlanks(const char* text)
{
    return text + std::strspn(text, " \t");
}

u32 AaConfigRadParseLine(const char* line, u32* index, u32* value, u32* domain)
{
    *index = *value = *domain = 0;
    auto error = [=] {
        *index = *value = *domain = 0;
        print.err("%s: Error when parsing line: %s", "AaConfigRadParseLine", line);
        return RadLine_Error;
    };
    const char* at = skipBlanks(line);
    if (*at == 0 || *at == '\n' || *at == '\r')
        return RadLine_Empty;
    if (*at == '#')
        return RadLine_Comment;

    char* end;
    const u32 key = u32(std::strtoul(at, &end, 0));
    if (end == at)
        return error();
    at = skipBlanks(end);
    if (*at != '=')
        return error();
    at = skipBlanks(at + 1);
    const u32 number = u32(std::strtoul(at, &end, 0));
    if (end == at)
        return error();
    at = skipBlanks(end);
    if (*at && !std::strchr("\n\r#", *at))
        return error();
    *domain = key >> 16;
    *index = key & 0xFFFF;
    *value = number;
    print.dbg(*at ? "%s: Parsed line: %s" : "%s: Parsed line: %s (last line)", __func__, line);
    return *at ? RadLine_Parameter : RadLine_LastParameter;
}
