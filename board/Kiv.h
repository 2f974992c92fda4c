// The verification engine: the board's keys, signatures and signed lists of hashes, over libcrypto.
// Functions without an error result throw Except. Paths are native.
#pragma once
#include <map>
#include <memory>
#include <openssl/pkcs7.h>
#include <openssl/types.h>
#include <string>
#include <vector>

using String_t = std::string;

class Except {
public:
    explicit Except(String_t text) : text_(std::move(text)) {}
    virtual const char* Text() const { return text_.c_str(); }
    virtual ~Except() = default;

private:
    String_t text_;
};

// Wiped when it is destroyed, because it may hold a key.
struct ByteString : std::vector<unsigned char> {
    using vector::vector;
    ~ByteString();
    size_t Len() const { return size(); }
};

namespace valmora {

ByteString RandomBytes(size_t count);

struct Password {
    String_t text;
};
inline Password CopyPassword(const String_t& text)
{
    return {text};
}

// Returns 0 for an unknown name.
int GetDigestType(const String_t& name);
constexpr int defaultDigestType = 5; // "sha256"

// Encrypt and Decrypt take libcrypto's RSA padding codes. They return more than 0 on success; otherwise
// libcrypto's error queue has the reason.
struct PrivateKey {
    std::shared_ptr<EVP_PKEY> key;

    int Decrypt(const ByteString& input, ByteString& output, int padding) const;
};

struct PublicKey {
    std::shared_ptr<EVP_PKEY> key;

    explicit PublicKey(const PrivateKey& pair) : key(pair.key) {}
    explicit PublicKey(std::shared_ptr<EVP_PKEY> held) : key(std::move(held)) {}
    explicit PublicKey(const String_t& pemPath);
    bool operator==(const PublicKey& other) const;
    int Encrypt(const ByteString& input, ByteString& output, int padding) const;
};

struct X509Certificate {
    std::shared_ptr<X509> certificate;

    explicit X509Certificate(X509* shared); // takes its own reference
    X509Certificate(const String_t& pemPath, const Password& password);
    PublicKey GetPublicKey() const;
    String_t GetEmail() const; // the first address, or an empty string
};

struct X509Store {
    std::shared_ptr<X509_STORE> store;

    // The result of the search for a chain from a certificate to the store.
    struct Ctx {
        int error; // an X.509 verification error code; 0: there is a chain
    };
};

// A signature, stored in DER form. A detached signature does not contain the signed data.
class Pkcs7 {
public:
    // Called for each signer. Both return an X.509 verification error code, or 0 to accept the signer.
    class VerifyCert {
    public:
        virtual ~VerifyCert() = default;
        virtual int CertVerify(const X509Store::Ctx& chain) const { return chain.error; }
        virtual int ApplVerify(const X509Certificate& signer) const = 0;
    };

    Pkcs7(const X509Certificate& signer, const PrivateKey& key, int digestType, bool detached);
    void Sign(const String_t& dataPath);
    void Write(const String_t& path) const; // leaves no partial file

    Pkcs7(const String_t& path, bool detached);
    int Verify(const X509Store& authorities, const VerifyCert& acceptance, const String_t& dataPath) const;

private:
    std::shared_ptr<PKCS7> signature_;
    int flags_;
};

} // namespace valmora

namespace KIV {

namespace Engine {
class Connection {
public:
    static Connection get(); // throws on a board without keys

    // "FOLDER/A&B": file B contains a PEM key. If file A exists, its first line is the pass phrase. Returns a
    // value below 0 on failure.
    int loadPrivateKeyChain(valmora::PrivateKey& key, const String_t& specification) const;

private:
    Connection() = default;
};
} // namespace Engine

// The authorities in a PEM file and in a folder of such files; either name may be empty. Without anyPurpose,
// a signer's certificate must be intended for signing.
struct CertStore : valmora::X509Store {
    CertStore(const String_t& file, const String_t& folder, bool anyPurpose);
};

// A text file with lines "SHA256 PATH", the hash in lower-case hexadecimal. A line "[UNIT]" begins the
// entries for one kind of hardware unit, "[]" the entries for all units (the master).
class HashContainer {
public:
    explicit HashContainer(const String_t& path);
    virtual ~HashContainer() = default;

    // Return false if the file's hash is not the listed one, and throw if the file is not listed. The first
    // form looks up the path from volumeOffset on: in the master, otherwise in all units, where one match is
    // enough. The second form looks in the unit first, then in the master.
    bool Verify(const String_t& path, size_t volumeOffset) const;
    bool Verify(const String_t& hwUnit, const String_t& path, const String_t& pathInside) const;

private:
    using Hashes = std::map<String_t, String_t>;
    Hashes master_;
    std::map<String_t, Hashes> units_;
};

} // namespace KIV
