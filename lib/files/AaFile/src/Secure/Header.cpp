// Opens encrypted files. Each file begins with its own key, which is encrypted with the board's key. For
// writing, this key is made before the file is opened, so that a board without keys destroys no file.
#include "AaDescriptor.h"
#include "AaFileKeys.h"
#include "AaFilePrint.h"
#include "Stdio/Stdio.h"
#include "Stream.h"
#include <endian.h>
#include <fcntl.h>
#include <openssl/aes.h>
#include <openssl/err.h>
#include <openssl/rsa.h>

namespace {

// An RSA result is as long as the key's modulus, so 512 bytes has room for board keys of up to
// 4096 bits. makeKey() and readHead() apply the same limit, and aaFileSecureIsPlain() uses it to
// tell the layouts apart.
constexpr size_t fileKeySize = 128, maxSealedSize = 512;
// The head of a file doesn't record this count, so with another value the existing files could no
// longer be decrypted.
constexpr int derivationRounds = 5;

// The oldest error in libcrypto's queue.
struct CryptoError {
    // This must stay declared before text, because the constructor's body formats the code that
    // this initializer takes out of the queue.
    unsigned long code = ERR_get_error();
    char text[121];
    CryptoError() { ERR_error_string_n(code, text, sizeof text); }
};

class Opening {
public:
    Opening(SecureStream& stream, std::string path, bool writes)
        : stream_(stream), path_(std::move(path)), writes_(writes),
          function_(writes ? "aaFileSecureInitForWrite" : "aaFileSecureInitForRead")
    {
        // The queue belongs to the thread and may still hold errors of earlier calls. CryptoError
        // takes the oldest one, so without this it could report a failure that has nothing to do
        // with this file.
        ERR_clear_error();
    }
    bool beforeFile() { return !writes_ || guarded(&Opening::makeKey); }
    bool withFile()
    {
        // The && binds tighter than the ?:, so unseal() belongs to the reading branch only, while
        // startCipher() follows both branches. It needs key_, which makeKey() has set for writing
        // and unseal() sets for reading.
        return (writes_ ? writeHead() : readHead() && guarded(&Opening::unseal)) && startCipher();
    }

private:
    // makeKey() can fail before there is a file. The caller must therefore pass a stream whose
    // filePtr is null, so that the print shows -1.
    int descriptor() const { return stream_.filePtr ? stream_.descriptor() : -1; }
    // Prints an error. Every format begins with the function's name and ends with the file's path and
    // descriptor.
    bool fail(const char* format, auto... arguments) const
    {
        return print.fail(false, format, function_, arguments..., path_.c_str(), descriptor());
    }
    // At the end of the file fread leaves errno alone, so its text would describe some older
    // failure.
    const char* readFailure() const { return ferror(stream_.filePtr) ? strerror(errno) : "end of file"; }

    bool guarded(bool (Opening::*step)(const valmora::PrivateKey&));
    bool makeKey(const valmora::PrivateKey& boardKey);
    bool unseal(const valmora::PrivateKey& boardKey);
    bool writeHead();
    bool readHead();
    bool startCipher();

    SecureStream& stream_;
    const std::string path_;
    const bool writes_;
    const char* const function_;
    ByteString key_, sealed_;
};

bool Opening::guarded(bool (Opening::*step)(const valmora::PrivateKey&))
{
    // The key stays owned by aaFilePrivateKey(), and the step only borrows it.
    const valmora::PrivateKey* boardKey = aaFilePrivateKey("aaFileSecureLoadPrivKey", AaFileKey::Volume);
    if (!boardKey)
        return fail("%s(): failed to load private key! file %s, fd %d");
    try {
        // The step runs inside the try block, so an Except from making, encrypting or decrypting
        // the file key also ends as a logged false and doesn't reach the caller of
        // AaFileSecureOpen().
        return (this->*step)(*boardKey);
    } catch (const Except& except) {
        return fail("%s(): caught exception when trying to load private key! (Exception: %s). file %s, fd %d",
                    except.Text());
    }
}

bool Opening::makeKey(const valmora::PrivateKey& boardKey)
{
    key_ = valmora::RandomBytes(fileKeySize);
    print.dbg("%s(): length of unencrypted file key = %zu", function_, key_.Len());
    if (const int result = valmora::PublicKey(boardKey).Encrypt(key_, sealed_, RSA_PKCS1_OAEP_PADDING);
        result < 1) {
        const CryptoError error;
        return fail("%s(): Encrypt() failed with error code = %d, openssl error = %lu (%s), file %s, fd %d",
                    result, error.code, error.text);
    }
    // This is checked while the old file is still untouched. Otherwise a board key of, say, 8192
    // bits would give 1024 bytes, and readHead() would refuse the file that had just replaced the
    // old one.
    return sealed_.Len() <= maxSealedSize ||
           fail("%s(): a key size of %zu could not be read again! file %s, fd %d", sealed_.Len());
}

bool Opening::unseal(const valmora::PrivateKey& boardKey)
{
    // The length of the result comes from the file and is not compared with fileKeySize.
    // startCipher() refuses an empty one.
    if (const int result = boardKey.Decrypt(sealed_, key_, RSA_PKCS1_OAEP_PADDING); result < 1) {
        const CryptoError error;
        return fail("%s(): Decrypt() failed with error code = %d, openssl error = %lu (%s). file %s, fd %d",
                    result, error.code, error.text);
    }
    print.dbg("%s(): length of unencrypted file key = %zu", function_, key_.Len());
    return true;
}

bool Opening::writeHead()
{
    print.dbg("%s(): length of encrypted file key = %zu file %s, fd %d", function_, sealed_.Len(),
              path_.c_str(), descriptor());
    // With a 2048-bit board key the length is 256, stored as the bytes 00 00 00 00 00 00 01 00.
    const u64 length = htobe64(sealed_.Len());
    if (fwrite(&length, sizeof length, 1, stream_.filePtr) != 1)
        return fail("%s(): write error when writing encrypted file key len! (Reason: %s) file %s, fd %d",
                    strerror(errno));
    // The key is written as one element, so the result is 1 or 0 and a partial write counts as a
    // failure.
    return fwrite(sealed_.data(), sealed_.Len(), 1, stream_.filePtr) == 1 ||
           fail("%s(): write error when writing file key to stream! (Reason: %s) file %s, fd %d",
                strerror(errno));
}

bool Opening::readHead()
{
    u64 length;
    if (fread(&length, sizeof length, 1, stream_.filePtr) != 1)
        return fail("%s(): read error for encrypted file key len! (Reason: %s) file %s, fd %d",
                    readFailure());
    length = be64toh(length);
    // The length comes from the file, so it is checked before it decides how much memory sealed_
    // gets.
    if (length == 0 || length > maxSealedSize)
        return print.fail(false, "%s(): Invalid key size found! file \"%s\" key size %zu", function_,
                          path_.c_str(), size_t(length));
    print.dbg("%s(): read length of encrypted file key = %zu", function_, size_t(length));
    sealed_.resize(length);
    return fread(sealed_.data(), length, 1, stream_.filePtr) == 1 ||
           fail("%s(): read error for encrypted file key! (Reason: %s) file %s, fd %d", readFailure());
}

bool Opening::startCipher()
{
    const EVP_CIPHER* aes = EVP_aes_256_cbc();
    // EVP_BytesToKey fills only what the cipher needs, which for AES-256-CBC is 32 bytes of key
    // and 16 of IV. The buffers have the largest sizes of any cipher.
    ByteString key(EVP_MAX_KEY_LENGTH), iv(EVP_MAX_IV_LENGTH);
    // There is no salt, so key and IV depend on the file key alone and nothing more has to be
    // stored. EVP_BytesToKey doesn't refuse empty input, hence the separate check.
    if (key_.empty() || !EVP_BytesToKey(aes, EVP_sha1(), nullptr, key_.data(), int(key_.Len()),
                                        derivationRounds, key.data(), iv.data()))
        return fail("%s(): failed to make openssl key and iv! (file %s, fd %d)");
    // From here the stream holds the context. If the next call fails, AaFileSecureOpen() frees it.
    stream_.cipher = EVP_CIPHER_CTX_new();
    return (stream_.cipher &&
            EVP_CipherInit_ex(stream_.cipher, aes, nullptr, key.data(), iv.data(), writes_)) ||
           fail("%s(): failed to initialize stream context for %s. file %s, fd %d",
                writes_ ? "encryption" : "decryption");
}

} // namespace

bool aaFileSecureIsPlain(const char* nativePath)
{
    // O_NONBLOCK keeps the open from waiting for a writer if the path is a FIFO.
    const AaDescriptor file(open(nativePath, O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file)
        return false;
    u64 length;
    if (read(file.get(), &length, sizeof length) != sizeof length)
        return true;
    length = be64toh(length);
    if (length == 0 || length > maxSealedSize)
        return true;
    // Padding adds 1 to 16 bytes, so even a file without data has one block after the head. With a
    // 256-byte key the head takes 264 bytes: a size of 280 leaves 16 and fits the layout, while
    // 270 leaves 6 and 264 leaves 0, which both count as plain. Only sizes are compared, nothing
    // is decrypted.
    const i64 dataSize = lseek(file.get(), 0, SEEK_END) - i64(sizeof length + length);
    return dataSize <= 0 || dataSize % AES_BLOCK_SIZE != 0;
}

bool AaFileSecureOpen(const char* mountPath, SecureStream& stream, const char* relative, const char* mode,
                      u32 attributes, int* error)
{
    Opening opening(stream, std::string(mountPath) + relative, attributes == AAFILE_ATTR_WRITE);
    // The order matters, as opening with mode "w" empties an existing file. If the key can't be
    // made, the function returns before that and leaves *error unset.
    if (!opening.beforeFile() || !AaFileStdio_Open(mountPath, &stream, relative, mode, attributes, error))
        return false;
    if (opening.withFile()) {
        // Until here the stream has the plain operations from AaFileStdio_Open(), so a half-opened
        // stream can't be used for encrypted data.
        stream.operations = &secureOperations;
        return true;
    }
    // The context is still null if the head failed, provided that the caller passed a stream with
    // a null cipher. EVP_CIPHER_CTX_free accepts null.
    EVP_CIPHER_CTX_free(stream.cipher);
    // This is still the plain close. The secure one would try to write a last block with a context
    // that is already freed.
    stream.operations->close.load()(&stream);
    return false;
}
