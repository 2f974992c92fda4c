// A file of the encrypted volume:
//
//     8 bytes  N, big-endian, 1 to 512
//     N bytes  the file's own random key, encrypted with the board's public key (RSA, OAEP)
//     rest     the data, AES-256-CBC with padding; key and IV are derived from the file's key
//
// A stream reads or writes the file once, from start to end. After a failure, all further calls fail, and a
// file that was being written gets no last block, so that it can't be taken for complete.
#pragma once
#include "AaFileStreams.h"
#include <openssl/evp.h>

struct SecureStream : SAaFileStream {
    static constexpr size_t chunkSize = 4096;

    EVP_CIPHER_CTX* cipher;
    int available; // plain bytes in the buffer
    int position;  // the number of them already returned
    bool isAtEnd;
    u8 ciphertext[chunkSize + EVP_MAX_BLOCK_LENGTH];
    u8 plaintext[chunkSize + 2 * EVP_MAX_BLOCK_LENGTH];

    int descriptor() const { return fileno(filePtr); }
};

// Like the open function of SAaFileVolumeOperations. attributes must be either read or write.
bool AaFileSecureOpen(const char* mountPath, SecureStream& stream, const char* relative, const char* mode,
                      u32 attributes, int* error);
extern const SAaFileStreamOperations secureOperations;

// Returns whether the file can be opened and does not have this layout.
bool aaFileSecureIsPlain(const char* nativePath);
