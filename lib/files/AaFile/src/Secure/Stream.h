// A file of the encrypted volume:
//
//     8 bytes  N, big-endian, 1 to 512
//     N bytes  the file's own random key, sealed with the board's public key (RSA, OAEP)
//     rest     the data, AES-256-CBC with padding; key and IV are derived from the file's key
//
// A stream goes through it once, reading or writing. After a failure it gives and takes nothing more, and a
// file that was being written gets no last block, so that it does not pass for whole.
#pragma once
#include "AaFileStreams.h"
#include <openssl/evp.h>

struct SecureStream : SAaFileStream {
    static constexpr size_t chunkSize = 4096;

    EVP_CIPHER_CTX* cipher;
    int available; // plain bytes in the buffer
    int position;  // those that have been handed out
    bool isAtEnd;
    u8 ciphertext[chunkSize + EVP_MAX_BLOCK_LENGTH];
    u8 plaintext[chunkSize + 2 * EVP_MAX_BLOCK_LENGTH];

    int descriptor() const { return fileno(filePtr); }
};

// As the volume table's open, for the attributes read or write alone.
bool AaFileSecureOpen(const char* mountPath, SecureStream& stream, const char* relative, const char* mode,
                      u32 attributes, int* error);
extern const SAaFileStreamOperations secureOperations;

// Whether the file can be opened and does not have this layout.
bool aaFileSecureIsPlain(const char* nativePath);
