// Owners of libcrypto and stdio objects.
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

// Called before any other use of libcrypto, because every operation begins with a file. It keeps libcrypto
// from cleaning up in exit(), while other threads still use it.
inline std::shared_ptr<FILE> openFile(const String_t& path, const char* mode, const char* failure)
{
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    return owned<FILE>(
        fopen(path.c_str(), mode), [](FILE* file) { fclose(file); }, failure + (": " + path));
}

// Reads a line without its line feed. Returns false at the end of the file and after an error.
inline bool readLine(FILE* file, String_t& line)
{
    line.clear();
    int c;
    while ((c = getc(file)) != EOF && c != '\n')
        line += char(c);
    return c != EOF || !line.empty();
}
