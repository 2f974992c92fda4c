/*
 * Checks a file against its separate signature and decides which signers count. isValidlySigned
 * gives the engine the authority's certificate and an acceptance object, whose ApplVerify judges
 * the signer. Both versions of ApplVerify here use judge and differ only in whether the signer's
 * key should equal the board's.
 */
#include "Acceptance.h"
#include "AaFilePrint.h"
#include "AaFileVerification.h"
#include "AaTagValues.h"
#include <openssl/x509_vfy.h>

static bool isTrustedSigner(const valmora::X509Certificate& signer)
{
    const std::string address = aaTagText(AAFILE_TRUSTED_SIGNER_TAG).value_or("");
    // The test for an empty address is needed because find("") succeeds in every string.
    return !address.empty() && signer.GetEmail().find(address) != String_t::npos;
}

// If the board's public key can't be read, it is unknown whether this board signed the file. So only the
// trusted signer is accepted then.
static int judge(const valmora::X509Certificate& signer, bool wantsBoard)
{
    try {
        if (isTrustedSigner(signer) ||
            (signer.GetPublicKey() == valmora::PublicKey("/etc/keys.d/board/pubkey.pem")) == wantsBoard)
            return X509_V_OK;
    } catch (const Except& except) {
        print.err("%s(): Exception: %s", "ApplVerify", except.Text());
    }
    return X509_V_ERR_APPLICATION_VERIFICATION;
}

int AaFileVerifyCert::ApplVerify(const valmora::X509Certificate& signer) const
{
    return judge(signer, true);
}

int AaFileVerifyCertExtSign::ApplVerify(const valmora::X509Certificate& signer) const
{
    return judge(signer, false);
}

bool isValidlySigned(const char* file, const char* signature, const valmora::Pkcs7::VerifyCert& acceptance)
{
    const valmora::Pkcs7 pkcs7(signature, true);
    return pkcs7.Verify(KIV::CertStore("/etc/keys.d/cacerts/cacert.pem", "", true), acceptance, file) != 0;
}
