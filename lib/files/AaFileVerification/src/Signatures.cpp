// Signs and verifies single files.
#include "AaFileHelpers.h"
#include "AaFileKeys.h"
#include "AaFilePrint.h"
#include "AaFileVerification.h"
#include "AaFileVolumes.h"
#include "AaPEXO.h"
#include "Acceptance.h"

namespace {

// Signs a file into a separate signature file and checks such pairs, using the valmora library.
// The exported calls test their arguments and pass their own name down as function, so that
// messages from the shared helpers name the call that failed. Failures, among them exceptions of
// type Except, are logged and come back as false, which becomes 0. The P7 variants derive the
// signature path with ".p7" and then go through AaFileSign or AaFileVerify.
constexpr size_t maxPath = 240;

// Turns a result into 1 or 0. It comes in as an argument, so the work is finished before the exit
// line is logged.
u32 answer(const char* function, bool result)
{
    traceCallstack(function);
    print.dbg("%s() [EXIT]: %s", function, verdict(result));
    return result;
}

// Runs before the paths are logged or measured, because a null pointer must not reach %s or
// strlen.
bool areGiven(const char* function, const char* file, const char* signature)
{
    if (isEmpty(file))
        return print.fail(false, "%s(): Given file path is NULL or empty!", function);
    return !isEmpty(signature) ||
           print.fail(false, "%s(): Given signature file path is NULL or empty.", function);
}

bool isReadable(const char* path)
{
    // The special-file test comes first, so such a path is not opened. The temporary stream closes
    // the file again.
    return !aaFileIsSpecial(path) && AaFileStream(AaFileOpen(path, "r"));
}

bool mayTakeSignature(const char* function, const char* file, const char* signature)
{
    if (std::strlen(signature) > maxPath)
        return print.fail(false, "%s(): Given signature file path is too long.", function);
    const char* slash = std::strrchr(signature, '/');
    if (!aaFileCheckPortableName(slash ? slash + 1 : signature))
        return print.fail(false, "%s(): Given signature file name contains non-portable characters.",
                          function);
    if (aaFileIsEncrypted(signature)) // it would be stored there unencrypted, and no call could read it
        return print.fail(false, "%s(): Given signature file lies on the encrypted volume.", function);
    // Writing the signature over the signed file would destroy the very content that it vouches
    // for.
    return (!aaFileIsSameFile(file, signature) && !aaFileIsSpecial(signature)) ||
           print.fail(false, "%s(): Given signature file is the signed file itself or no regular file.",
                      function);
}

bool sign(const char* function, const char* file, const char* signature, const char* digestName)
{
    if (!isReadable(file))
        return print.fail(false, "%s(): cannot open file %s!", function, file);
    if (!mayTakeSignature(function, file, signature))
        return false;
    // The library gets these expanded paths, whereas the AaFile calls above take the caller's.
    // Both objects must outlive the get() pointers used below.
    const AaFileText nativeFile(AaFileGetAbsPath(file)), nativeSignature(AaFileGetAbsPath(signature));
    if (!nativeFile)
        return print.fail(false, "%s(): could not expand absolute path for file: '%s'!", function, file);
    if (!nativeSignature)
        return print.fail(false, "%s(): could not expand absolute path for signature file: '%s'!", function,
                          signature);
    // A null name selects the default digest. An unknown name gives 0, which ends the call before
    // a key is loaded.
    const int digestType = digestName ? valmora::GetDigestType(digestName) : valmora::defaultDigestType;
    if (!digestType)
        return print.fail(false, "%s(): '%s' is an unknown digest type!", function, digestName);
    const valmora::PrivateKey* key = aaFilePrivateKey("aaFileVerificationLoadPrivKey", AaFileKey::Signing);
    if (!key)
        return print.fail(false, "%s(): failed to load private key!", function);
    try {
        const valmora::X509Certificate certificate("/etc/keys.d/certs/sigcert.pem",
                                                   valmora::CopyPassword(""));
        // Compares the public half of the key with the certificate, because a signature made with
        // another key could not be verified against this certificate.
        if (valmora::PublicKey(*key) != certificate.GetPublicKey())
            return print.fail(false, "%s(): key/cert mismatch!", function);
        valmora::Pkcs7 pkcs7(certificate, *key, digestType, true);
        pkcs7.Sign(nativeFile.get());
        // Comes last, so that an exception from Sign ends the attempt before the signature is
        // written.
        pkcs7.Write(nativeSignature.get());
        return true;
    } catch (const Except& except) {
        return print.fail(false, "%s(): caught exception when trying to load key! (Exception: %s)", function,
                          except.Text());
    }
}

// The caller learns just true or false: an unreadable file, a bad signature and an exception
// differ in the log alone. The two kinds of verification differ in acceptance, which is handed on
// to isValidlySigned.
bool check(const char* function, const char* file, const char* signature,
           const valmora::Pkcs7::VerifyCert& acceptance)
{
    if (!isReadable(file))
        return print.fail(false, "%s(): cannot open file %s!", function, file);
    if (!isReadable(signature))
        return print.fail(false, "%s(): cannot open signature file %s!", function, signature);
    const AaFileText nativeFile(AaFileGetAbsPath(file)), nativeSignature(AaFileGetAbsPath(signature));
    if (!nativeFile)
        return print.fail(false, "%s(): could not expand absolute path for file: '%s'", function, file);
    if (!nativeSignature)
        return print.fail(false, "%s(): could not expand absolute path for signature file: '%s'", function,
                          signature);
    try {
        return isValidlySigned(nativeFile.get(), nativeSignature.get(), acceptance) ||
               print.fail(false, "%s(): bad signature (%s) for file (%s)!", function, signature, file);
    } catch (const Except& except) {
        return print.fail(false, "%s(): caught exception when fetching signature! (Exception: %s)", function,
                          except.Text());
    }
}

u32 verify(const char* function, const char* file, const char* signature,
           const valmora::Pkcs7::VerifyCert& acceptance)
{
    if (!areGiven(function, file, signature))
        return 0;
    const AaCancelGuard whole;
    print.dbg("%s() [ENTRY]: filePath = \"%s\", signaturePath = \"%s\"", function, file, signature);
    return answer(function, check(function, file, signature, acceptance));
}

bool aaFileExtendWithP7(const char* filePath, size_t size, char* signaturePath)
{
    // snprintf returns the length of the uncut text without its terminator, so a length equal to
    // size is already too long. With 240 bytes, a path of 236 characters gives 239 and fits; one
    // of 237 gives 240 and is refused. A negative result becomes a huge size_t and is refused as
    // well.
    const size_t length = size_t(snprintf(signaturePath, size, "%s.p7", filePath));
    return length < size ||
           print.fail(
               false,
               "%s(): file path \"%s\" with length %zu is too long for AaFile path names to be extended with "
               "\".p7\"!",
               __func__, filePath, length);
}

} // namespace

i32 AaFileVerificationInit(void)
{
    u32 available = 0;
    // The query can fail, or succeed and report 0. The log tells these apart; both return -1.
    if (const EAaPEXORet error = AaPEXO_security_isCryptoAgentAvailable(&available)) {
        print.wrn("%s(): Failed to check if cryptAgent is available, pexoRet=%u", __func__, u32(error));
        return -1;
    }
    if (!available) {
        print.inf("%s(): CryptoAgent is not available.", __func__);
        return -1;
    }
    print.inf("%s(): AaFile Verification Services based on CryptoAgent.", __func__);
    try {
        aaFileConnectEngine();
        return 0;
    } catch (const Except& except) {
        return print.fail(
            -1,
            "%s(): caught exception when trying to establish connection with CryptoAgent! (Exception: %s)",
            __func__, except.Text());
    }
}

u32 AaFileSign(const char* file, const char* signature, const char* digestName)
{
    if (!areGiven(__func__, file, signature))
        return 0;
    const AaCancelGuard whole;
    print.dbg("AaFileSign() [ENTRY]: filePath = \"%s\", signaturePath = \"%s\", digestTypeStr = \"%s\"", file,
              signature, digestName ? digestName : "NULL");
    return answer(__func__, sign(__func__, file, signature, digestName));
}

u32 AaFileSignP7(const char* file, const char* digestName)
{
    if (isEmpty(file))
        return print.fail(false, "%s(): Given file path is NULL or empty.", __func__);
    print.dbg("AaFileSignP7() [ENTRY]: filePath = \"%s\", digestTypeStr = \"%s\"", file,
              digestName ? digestName : "NULL");
    char signature[maxPath];
    // AaFileSign runs only if the extended path fitted, so a cut path is not used. Its exit line
    // precedes the one logged here.
    return answer(__func__, aaFileExtendWithP7(file, sizeof signature, signature) &&
                                AaFileSign(file, signature, digestName));
}

u32 AaFileVerify(const char* file, const char* signature)
{
    // The temporary acceptance object lives until the end of this statement, thus through the
    // whole call that refers to it.
    return verify(__func__, file, signature, AaFileVerifyCert());
}

u32 AaFileVerifyExternalSign(const char* file, const char* signature)
{
    return verify(__func__, file, signature, AaFileVerifyCertExtSign());
}

u32 AaFileVerifyP7(const char* file)
{
    if (isEmpty(file))
        return print.fail(false, "%s(): Given file path is NULL or empty.", __func__);
    print.dbg("AaFileVerifyP7() [ENTRY]: filePath = \"%s\"", file);
    char signature[maxPath];
    return answer(__func__,
                  aaFileExtendWithP7(file, sizeof signature, signature) && AaFileVerify(file, signature));
}

bool AaFileIsSecureEnvironment(void)
{
    print.dbg("%s() [ENTRY]", __func__);
    u32 status = 0;
    // True needs a query that returned 0 and a status other than 0, so a failed query counts as
    // false.
    return answer(__func__, !AaPEXO_security_getStatus(&status) && status);
}
