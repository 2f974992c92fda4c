#include "Crypto.h"
#include <openssl/pem.h>
#include <openssl/rand.h>
#include <openssl/rsa.h>
#include <openssl/x509v3.h>
#include <sys/stat.h>
#include <unistd.h>

ByteString::~ByteString()
{
    OPENSSL_cleanse(data(), size());
}

namespace valmora {

ByteString RandomBytes(size_t count)
{
    ByteString bytes(count);
    if (RAND_priv_bytes(bytes.data(), int(count)) != 1)
        throw Except("no random bytes");
    return bytes;
}

static int transform(EVP_PKEY* key, auto start, auto run, const ByteString& input, ByteString& output,
                     int padding)
{
    const auto context = owned(EVP_PKEY_CTX_new(key, nullptr), EVP_PKEY_CTX_free, "the key is not usable");
    size_t size = size_t(EVP_PKEY_get_size(key));
    output.resize(size);
    int result = start(context.get());
    if (result > 0)
        result = EVP_PKEY_CTX_set_rsa_padding(context.get(), padding);
    if (result > 0)
        result = run(context.get(), output.data(), &size, input.data(), input.size());
    output.resize(result > 0 ? size : 0);
    return result;
}

int PrivateKey::Decrypt(const ByteString& input, ByteString& output, int padding) const
{
    return transform(key.get(), EVP_PKEY_decrypt_init, EVP_PKEY_decrypt, input, output, padding);
}

int PublicKey::Encrypt(const ByteString& input, ByteString& output, int padding) const
{
    return transform(key.get(), EVP_PKEY_encrypt_init, EVP_PKEY_encrypt, input, output, padding);
}

// Always passes a pass phrase, if only an empty one. Otherwise, libcrypto would ask for one on the terminal.
template <class T>
static T* readPem(T* (*read)(FILE*, T**, pem_password_cb*, void*), const String_t& path, String_t phrase = "")
{
    return read(openFile(path, "re", "could not open file").get(), nullptr, nullptr, phrase.data());
}

PublicKey::PublicKey(const String_t& pemPath)
    : key(owned(readPem(PEM_read_PUBKEY, pemPath), EVP_PKEY_free, "reading public key failed: " + pemPath))
{
}

bool PublicKey::operator==(const PublicKey& other) const
{
    return EVP_PKEY_eq(key.get(), other.key.get()) == 1;
}

X509Certificate::X509Certificate(X509* shared)
    : certificate(owned(X509_up_ref(shared) ? shared : nullptr, X509_free, "the certificate is not usable"))
{
}

X509Certificate::X509Certificate(const String_t& pemPath, const Password& password)
    : certificate(owned(readPem(PEM_read_X509, pemPath, password.text), X509_free,
                        "reading certificate failed: " + pemPath))
{
}

PublicKey X509Certificate::GetPublicKey() const
{
    return PublicKey(owned(X509_get_pubkey(certificate.get()), EVP_PKEY_free, "the certificate has no key"));
}

String_t X509Certificate::GetEmail() const
{
    const std::shared_ptr<STACK_OF(OPENSSL_STRING)> all(X509_get1_email(certificate.get()), X509_email_free);
    return sk_OPENSSL_STRING_num(all.get()) > 0 ? sk_OPENSSL_STRING_value(all.get(), 0) : "";
}

} // namespace valmora

namespace KIV::Engine {

Connection Connection::get()
{
    static constexpr char keyRoot[] = "/etc/keys.d";
    if (struct stat status; stat(keyRoot, &status) || !S_ISDIR(status.st_mode))
        throw Except(String_t("the board has no keys in ") + keyRoot);
    return {};
}

int Connection::loadPrivateKeyChain(valmora::PrivateKey& key, const String_t& specification) const
{
    const size_t nameAt = specification.rfind('/') + 1, split = specification.find('&', nameAt);
    if (split == specification.npos)
        return -1;
    const String_t phrasePath = specification.substr(0, split);
    const String_t keyPath = specification.substr(0, nameAt) + specification.substr(split + 1);
    String_t phrase;
    if (access(phrasePath.c_str(), F_OK) == 0)
        readLine(openFile(phrasePath, "re", "could not open file").get(), phrase);
    EVP_PKEY* loaded = valmora::readPem(PEM_read_PrivateKey, keyPath, phrase);
    if (!loaded)
        return -1;
    key.key.reset(loaded, EVP_PKEY_free);
    return 0;
}

} // namespace KIV::Engine
