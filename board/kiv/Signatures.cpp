#include "Crypto.h"
#include <openssl/x509v3.h>
#include <strings.h>
#include <unistd.h>

namespace {

// A digest type is a position in this table, counted from 1.
constexpr const char* digestNames[] = {"sha1", "sha224", "sha384", "sha512", "sha256"};

// A file that libcrypto reads in pieces. libcrypto takes a read error for the end of the file.
struct Data {
    std::shared_ptr<FILE> file;
    std::shared_ptr<BIO> input;

    explicit Data(const String_t& path)
        : file(openFile(path, "rbe", "could not open file")),
          input(owned(BIO_new_fp(file.get(), BIO_NOCLOSE), BIO_free_all, "no memory"))
    {
    }
    bool wasReadWhole() const { return feof(file.get()) && !ferror(file.get()); }
};

valmora::X509Store::Ctx findChain(X509_STORE* store, X509* signer, STACK_OF(X509) * intermediates)
{
    const auto search = owned(X509_STORE_CTX_new(), X509_STORE_CTX_free, "no memory");
    if (X509_STORE_CTX_init(search.get(), store, signer, intermediates) == 1 &&
        X509_verify_cert(search.get()) == 1)
        return {X509_V_OK};
    const int error = X509_STORE_CTX_get_error(search.get());
    return {error == X509_V_OK ? X509_V_ERR_UNSPECIFIED : error};
}

} // namespace

namespace valmora {

int GetDigestType(const String_t& name)
{
    for (size_t i = 0; i < std::size(digestNames); ++i)
        if (strcasecmp(name.c_str(), digestNames[i]) == 0)
            return int(i) + 1;
    return 0;
}

Pkcs7::Pkcs7(const X509Certificate& signer, const PrivateKey& key, int digestType, bool detached)
    : flags_(PKCS7_BINARY | (detached ? PKCS7_DETACHED : 0))
{
    if (digestType < 1 || size_t(digestType) > std::size(digestNames))
        throw Except("unknown digest type");
    signature_ = owned(PKCS7_sign(nullptr, nullptr, nullptr, nullptr, flags_ | PKCS7_PARTIAL), PKCS7_free,
                       "creating PKCS7 failed");
    if (!PKCS7_sign_add_signer(signature_.get(), signer.certificate.get(), key.key.get(),
                               EVP_get_digestbyname(digestNames[digestType - 1]), flags_))
        throw Except("adding PKCS7 signer failed");
}

void Pkcs7::Sign(const String_t& dataPath)
{
    const Data data(dataPath);
    if (PKCS7_final(signature_.get(), data.input.get(), flags_) != 1 || !data.wasReadWhole())
        throw Except("signing failed: " + dataPath);
}

void Pkcs7::Write(const String_t& path) const
{
    const auto file = openFile(path, "wbe", "writing PKCS7 file failed");
    if (i2d_PKCS7_fp(file.get(), signature_.get()) == 1 && fflush(file.get()) == 0 &&
        fsync(fileno(file.get())) == 0)
        return;
    unlink(path.c_str());
    throw Except("writing PKCS7 file failed: " + path);
}

Pkcs7::Pkcs7(const String_t& path, bool detached)
    : flags_(PKCS7_BINARY | (detached ? PKCS7_NO_DUAL_CONTENT : 0))
{
    static constexpr char failure[] = "reading PKCS7 file failed";
    signature_ = owned(d2i_PKCS7_fp(openFile(path, "rbe", failure).get(), nullptr), PKCS7_free,
                       failure + (": " + path));
}

// libcrypto checks that each signer has signed this data. This function decides which signers are accepted.
int Pkcs7::Verify(const X509Store& authorities, const VerifyCert& acceptance, const String_t& dataPath) const
{
    const Data data(dataPath);
    if (PKCS7_verify(signature_.get(), nullptr, nullptr, data.input.get(), nullptr,
                     flags_ | PKCS7_NOVERIFY) != 1 ||
        !data.wasReadWhole())
        return 0;
    const auto signers = owned<STACK_OF(X509)>(
        PKCS7_get0_signers(signature_.get(), nullptr, 0), [](STACK_OF(X509) * all) { sk_X509_free(all); },
        "the signature has no signer");
    for (int i = 0; i < sk_X509_num(signers.get()); ++i) {
        X509* signer = sk_X509_value(signers.get(), i);
        if (acceptance.CertVerify(findChain(authorities.store.get(), signer, signature_->d.sign->cert)) ||
            acceptance.ApplVerify(X509Certificate(signer)))
            return 0;
    }
    return sk_X509_num(signers.get()) > 0;
}

} // namespace valmora

KIV::CertStore::CertStore(const String_t& file, const String_t& folder, bool anyPurpose)
{
    store = owned(X509_STORE_new(), X509_STORE_free, "no memory");
    if (X509_STORE_load_locations(store.get(), file.empty() ? nullptr : file.c_str(),
                                  folder.empty() ? nullptr : folder.c_str()) != 1)
        throw Except("reading CA certificates failed: " + file + folder);
    X509_STORE_set_purpose(store.get(), anyPurpose ? X509_PURPOSE_ANY : X509_PURPOSE_SMIME_SIGN);
}
