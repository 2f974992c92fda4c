/*
 * Encrypts and decrypts the data part of a file in chunks of 4096 bytes, on top of the plain stdio
 * operations. Writing sends each chunk through the cipher context straight to the file, and
 * closing adds the padded last block. Reading serves callers from the plaintext buffer and refills
 * it when it is used up. The context carries the CBC state from one call to the next, so the data
 * must pass in order, and seeking is refused.
 */
#include "Stream.h"
#include "AaAssert.h"
#include "AaFilePrint.h"
#include "Stdio/Stdio.h"
#include <algorithm>

namespace {

SecureStream& secure(SAaFileStream* stream)
{
    AA_ASSERT(0 != stream);
    return *static_cast<SecureStream*>(stream);
}

// Prints an error and marks the stream as failed. Every format ends with the file's path and descriptor.
bool fail(SecureStream& stream, const char* format, auto... arguments)
{
    print.err(format, arguments..., stream.absPath, stream.descriptor());
    stream.failed = true;
    return false;
}

bool store(SecureStream& stream, int count)
{
    // A small write may produce no full block yet. The count is then 0, fwrite returns 0, and that
    // is a success.
    return fwrite(stream.ciphertext, 1, size_t(count), stream.filePtr) == size_t(count);
}

size_t AaFileSecure_Write(const void* buffer, size_t size, size_t count, SAaFileStream* common)
{
    SecureStream& stream = secure(common);
    const size_t total = size * count;
    // A write of 5000 bytes runs as chunks of 4096 and 904. In a new stream the second gives only
    // 896 bytes of ciphertext, and the context keeps the other 8 for the next write or for
    // finishFile().
    for (size_t done = 0; done < total && !stream.failed; done += stream.chunkSize) {
        int produced = 0;
        if (!EVP_EncryptUpdate(stream.cipher, stream.ciphertext, &produced,
                               static_cast<const u8*>(buffer) + done,
                               int(std::min(stream.chunkSize, total - done))))
            fail(stream, "%s(): encryption failed. file %s, fd %d", __func__);
        else if (!store(stream, produced))
            fail(stream, "%s(): write error. Reason: %s, errno %d, (from %i bytes). file %s, fd %d", __func__,
                 strerror(errno), errno, produced);
    }
    // The result is all or nothing: after a failure it is 0, even if earlier chunks have reached
    // the file.
    return stream.failed || total == 0 ? 0 : count;
}

bool refill(const char* function, SecureStream& stream)
{
    // The buffer is emptied first, so that a failure below can't leave old plaintext to be
    // returned again.
    stream.position = stream.available = 0;
    const size_t count = fread(stream.ciphertext, 1, stream.chunkSize, stream.filePtr);
    if (ferror(stream.filePtr))
        return fail(stream, "%s(): read error. Reason: %s, file %s, fd %d", function, strerror(errno));
    int produced = 0, last = 0;
    // With padding on, the context holds back the last full block, as it may be the final one. The
    // first full chunk therefore gives 4080 bytes and later ones 4096.
    if (!EVP_DecryptUpdate(stream.cipher, stream.plaintext, &produced, stream.ciphertext, int(count)))
        return fail(stream, "%s(): decryption failed. file %s fd %d", function);
    // fread comes back short only at the end or on an error, which is excluded above. If the
    // ciphertext ends exactly at a chunk's end, one more refill reads 0 bytes and releases the
    // block held back.
    stream.isAtEnd = count < stream.chunkSize;
    if (stream.isAtEnd && !EVP_DecryptFinal_ex(stream.cipher, stream.plaintext + produced, &last))
        return fail(stream, "%s(): final decryption failed. file %s fd %d", function);
    stream.available = produced + last;
    return true;
}

size_t AaFileSecure_Read(void* buffer, size_t size, size_t count, SAaFileStream* common)
{
    SecureStream& stream = secure(common);
    const size_t total = size * count;
    if (total == 0 || stream.failed)
        return 0;
    size_t done = 0;
    while (done < total && (stream.position < stream.available || !stream.isAtEnd)) {
        // After a failed refill the call returns 0, even if it has already copied some bytes into
        // the caller's buffer.
        if (stream.position == stream.available && !refill(__func__, stream))
            return 0;
        const size_t part = std::min(total - done, size_t(stream.available - stream.position));
        std::memcpy(static_cast<u8*>(buffer) + done, stream.plaintext + stream.position, part);
        stream.position += int(part);
        done += part;
    }
    // Only whole elements count. With size 4 and 10 bytes left, all 10 are copied and used up, but
    // the result is 2. size can't be 0 here, because total would have been 0.
    return done / size;
}

// Writes the last block. The sync at the beginning of every close comes too early for it, so it needs another
// one.
bool finishFile(const char* function, SecureStream& stream)
{
    if (stream.failed)
        return false;
    int produced = 0;
    // This gives a block of 16 bytes even if nothing was written or the data ended on a block
    // boundary, since the reader needs padding to remove.
    if (!EVP_EncryptFinal_ex(stream.cipher, stream.ciphertext, &produced))
        return fail(stream, "%s(): final encryption failed. file %s, fd %d", function);
    // The block must leave stdio's buffer before the sync, which can only reach what the kernel
    // already has.
    if (!store(stream, produced) || fflush(stream.filePtr))
        return fail(stream, "%s(): write error. Reason %s (from %i bytes). file %s, fd %d", function,
                    strerror(errno), produced);
    return aaFileSync(&stream) == 0;
}

int AaFileSecure_Close(SAaFileStream* common)
{
    SecureStream& stream = secure(common);
    // A stream opened for reading has nothing to finish. For a written one the outcome is kept, so
    // that the file is closed in either case and the caller still gets -1.
    const bool isWhole = stream.attributes == AAFILE_ATTR_READ || finishFile(__func__, stream);
    OPENSSL_cleanse(stream.plaintext, sizeof stream.plaintext);
    EVP_CIPHER_CTX_free(stream.cipher);
    const int result = stdioStreamOperations.close.load()(&stream);
    if (result)
        print.err("%s: AaFileStdio_fclose() failed! (ret=%d)", __func__, result);
    return isWhole ? result : -1;
}

int notSupported(const char* function, SAaFileStream* stream)
{
    return print.fail(-1, "%s(): Operation not supported for secure streams (file %s, fd %d).", function,
                      stream->absPath, secure(stream).descriptor());
}

} // namespace

// The entries are matched by position. The last three go to the plain operations, so a flush
// doesn't write the up to 15 bytes that the cipher context still holds.
constinit const SAaFileStreamOperations secureOperations = {
    AaFileSecure_Close,
    AaFileSecure_Read,
    AaFileSecure_Write,
    +[](SAaFileStream* stream, i64, int) { return notSupported("AaFileSecure_Fseek", stream); },
    +[](SAaFileStream* stream) -> i64 { return notSupported("AaFileSecure_Ftell", stream); },
    +[](SAaFileStream* stream) { return stdioStreamOperations.flush.load()(stream); },
    +[](SAaFileStream* stream) { return stdioStreamOperations.sync.load()(stream); },
    +[](SAaFileStream* stream) { return stdioStreamOperations.getSize.load()(stream); }};
