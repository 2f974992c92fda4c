// Owners for what libcrypto and stdio hand out.
#pragma once
#include "Kiv.h"
#include <cstdio>
#include <openssl/crypto.h>

template <class T>
std::shared_ptr<T> owned(T* object, void (*release)(T*), const String_t& failure)
{
    if (!object)
        throw Except(failure);
    return {object, release};
}

// Everything that the engine does begins with a file. libcrypto must not tear itself down in exit(), while
// other threads still use it.
inline std::shared_ptr<FILE> openFile(const String_t& path, const char* mode, const char* failure)
{
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    return owned<FILE>(
        fopen(path.c_str(), mode), [](FILE* file) { fclose(file); }, failure + (": " + path));
}

// Without its line feed. False at the end of the file and after an error.
inline bool readLine(FILE* file, String_t& line)
{
    line.clear();
    int c;
    while ((c = getc(file)) != EOF && c != '\n')
        line += char(c);
    return c != EOF || !line.empty();
}
