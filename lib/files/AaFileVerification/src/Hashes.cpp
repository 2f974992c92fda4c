// Verifies files with a signed list of hashes.
#include "AaFileHelpers.h"
#include "AaFilePrint.h"
#include "AaFileVerification.h"
#include "AaFileVolumes.h"
#include "Acceptance.h"

namespace {

using Error = EAaFileVerifyHashError;

// Both lookups search the engine's exception for this text, to tell a file that the container does
// not list from one whose hash differs.
constexpr char unlistedText[] =
    "could not find file in hw specific hash container or in master hash container";

Error noAbsolutePath(const char* function, const char* path)
{
    return print.fail(EAaFileVerifyHashError_NoAbsolutePath, "%s(): failed to get absolute path of \"%s\"!",
                      function, path);
}

// The texts of the engine's exceptions are the only difference between its failures.
Error explain(const char* function, const Except& except,
              std::initializer_list<std::pair<const char*, Error>> known, Error otherwise)
{
    print.err("%s(): Exception: %s", function, except.Text());
    // The first known text that occurs anywhere in the message decides, so a longer message still
    // matches. If none occurs, the caller's fallback is the result.
    for (const auto& [text, error] : known)
        if (std::strstr(except.Text(), text))
            return error;
    return otherwise;
}

bool isFile(const char* path)
{
    return AaFileExists(path) && !aaFileIsSpecial(path);
}

// Called only for text that isEmpty has already found to be NULL or empty, so a pointer that is
// not NULL means an empty string.
const char* lack(const char* text)
{
    return text ? "an empty string" : "a NULL pointer";
}

// Sets container only on full success. On each failure, including an exception from the
// constructor, it keeps the NULL that AaFileVerifyHashInit gave it and then returns.
Error openContainer(const char* function, const char* path, const char* signature,
                    KIV::HashContainer*& container)
{
    if (!isFile(path))
        return print.fail(EAaFileVerifyHashError_NoContainer,
                          "%s(): hash container file \"%s\" does not exist!", function, path);
    if (!isFile(signature))
        return print.fail(EAaFileVerifyHashError_NoSignature,
                          "%s(): hash container signature file \"%s\" does not exist!", function, signature);
    const AaFileText native(AaFileGetAbsPath(path)), nativeSignature(AaFileGetAbsPath(signature));
    // Names the path that failed: if the container's path was translated, the signature's was not.
    if (!native || !nativeSignature)
        return noAbsolutePath(function, native ? signature : path);
    auto invalid = [&] {
        return print.fail(EAaFileVerifyHashError_SignatureInvalid,
                          "%s(): Failed to initialize hash container \"%s\" signed with \"%s\"!", function,
                          path, signature);
    };
    try {
        // The signature is verified before the container is parsed, so the list of hashes is not
        // used unless it is validly signed. AaFileVerifyCertOk adds no condition of its own: its 0
        // is X509_V_OK, so every signer with a certificate from the node's authority will do.
        if (!isValidlySigned(native.get(), nativeSignature.get(), AaFileVerifyCertOk()))
            return invalid();
        container = new KIV::HashContainer(native.get());
        return EAaFileVerifyHashError_None;
    } catch (const Except& except) {
        // The fallback invalid() is an argument, so it runs before explain does. Its message is
        // therefore logged for every exception, even when a known text then selects another error.
        return explain(function, except,
                       {{"reading PKCS7 file failed", EAaFileVerifyHashError_SignatureUnreadable},
                        {"reading hw specific hash container or master hash container failed",
                         EAaFileVerifyHashError_ContainerUnreadable}},
                       invalid());
    }
}

Error checkInVolume(const char* function, const KIV::HashContainer& container, const char* path)
{
    if (!isFile(path))
        return print.fail(EAaFileVerifyHashError_NoFile, "%s(): file \"%s\" does not exist in filesystem!",
                          function, path);
    // The native path and the length of the mount path both come from this one place, so they
    // belong together even if the volume moves meanwhile.
    AaFilePlace place;
    if (!aaFileParsePrefix(path, place))
        return print.fail(EAaFileVerifyHashError_NoAbsolutePath,
                          "%s(): failed to determine volume offset in path \"%s\"!", function, path);
    const AaFileText native = place.nativePath(function);
    if (!native)
        return noAbsolutePath(function, path);
    try {
        // The second argument is where the path within the volume begins. With the mount path
        // "/tmp/n/ram/", which has 11 characters, "/tmp/n/ram/a/b" is looked up as "a/b". A hash
        // that differs gives false, while a file that is not listed raises an exception.
        return container.Verify(native.get(), std::strlen(place.mountPath)) ? EAaFileVerifyHashError_None
                                                                            : EAaFileVerifyHashError_Mismatch;
    } catch (const Except& except) {
        print.err("%s(): Verification of file \"%s\" failed!", function, path);
        return explain(function, except, {{unlistedText, EAaFileVerifyHashError_NoFile}},
                       EAaFileVerifyHashError_Mismatch);
    }
}

// Reads the file where it is, but looks it up under a path built from target and its bare name. So
// a file can be checked before it is put in its final folder.
Error checkFlat(const char* function, const KIV::HashContainer& container, const char* path,
                const char* target, const char* hwUnit)
{
    const AaFileText native(AaFileGetAbsPath(path));
    if (!native)
        return noAbsolutePath(function, path);
    // A missing file is not reported here. The engine fails to open it later, and the text "could
    // not open file" then becomes the same error, NoFile.
    if (aaFileIsSpecial(path))
        return print.fail(EAaFileVerifyHashError_NoFile, "%s(): \"%s\" is not a regular file!", function,
                          path);
    // This is only a view into native, which must outlive it.
    const std::string_view whole = native.get();
    // For "/tmp/n/ram/tool", both "app" and "app/" give "app/tool". An empty target gives "tool",
    // without a slash in front.
    std::string inside = target;
    if (!inside.empty() && !inside.ends_with('/'))
        inside += '/';
    // If there is no slash, rfind returns npos, and adding 1 wraps to 0, so the whole text is the
    // name.
    inside += whole.substr(whole.rfind('/') + 1);
    print.dbg("%s(): hcPath = \"%s\"", function, inside.c_str());
    try {
        return container.Verify(hwUnit, native.get(), inside) ? EAaFileVerifyHashError_None
                                                              : EAaFileVerifyHashError_Mismatch;
    } catch (const Except& except) {
        print.err("%s(): Verification of file \"%s\" with targetPath = \"%s\" and hwUnit = \"%s\" failed!",
                  function, path, target, hwUnit);
        return explain(function, except,
                       {{unlistedText, EAaFileVerifyHashError_NoFile},
                        {"could not open file", EAaFileVerifyHashError_NoFile},
                        {"could not find hwunit in hw specific hash container or in master hash container",
                         EAaFileVerifyHashError_NoHwUnit}},
                       EAaFileVerifyHashError_Mismatch);
    }
}

// Logs the result and returns it unchanged, so callers can wrap it around a check and store the
// outcome in one step.
Error traced(const char* function, Error error)
{
    traceCallstack(function);
    print.dbg("%s() [EXIT]: result = %s, error = %d", function, verdict(!error), error);
    return error;
}

} // namespace

// The arguments are checked in order, and the first bad one decides the error. The caller owns the
// returned context and must release it with AaFileVerifyHashCleanup. Without an error pointer the
// call only logs and returns NULL.
void* AaFileVerifyHashInit(const char* path, const char* signature, u32* error)
{
    KIV::HashContainer* container = nullptr;
    if (!error) {
        print.err("%s(): NULL error reference pointer!", __func__);
    } else if (isEmpty(path)) {
        *error = print.fail(EAaFileVerifyHashError_NoContainer,
                            "%s(): Given hash container path is NULL or empty!", __func__);
    } else if (isEmpty(signature)) {
        *error = print.fail(EAaFileVerifyHashError_NoSignature,
                            "%s(): Given hash container signature path is NULL or empty!", __func__);
    } else {
        const AaCancelGuard whole;
        print.dbg("%s() [ENTRY]: hashContainerPath = \"%s\", hashContainerSigPath = \"%s\"", __func__, path,
                  signature);
        *error = openContainer(__func__, path, signature, container);
        traceCallstack(__func__);
        print.dbg("%s() [EXIT]: %s, error = %d", __func__, outcome(container), int(*error));
    }
    return container;
}

u32 AaFileVerifyHash(void* context, const char* path, u32* error)
{
    // There is nowhere to store a reason, so this case is reported only by the log and the result
    // 0.
    if (!error)
        return print.fail(false, "%s(): NULL error reference pointer!", __func__);
    if (!context) {
        *error =
            print.fail(EAaFileVerifyHashError_NoContext, "%s(): Given context object is NULL!", __func__);
    } else if (isEmpty(path)) {
        *error =
            print.fail(EAaFileVerifyHashError_NoFile, "%s(): Given file path is NULL or empty!", __func__);
    } else {
        const AaCancelGuard whole;
        print.dbg("%s() [ENTRY]: filePath = \"%s\"", __func__, path);
        *error = traced(__func__, checkInVolume(__func__, *static_cast<KIV::HashContainer*>(context), path));
    }
    // The result is derived from the stored error, so the two cannot disagree: 1 goes with None,
    // and 0 with any other value.
    return *error == EAaFileVerifyHashError_None;
}

// The first check that fails decides: if both the context and the path are NULL, the error is
// NoContext. An empty target is allowed and stands for the top folder, but hwUnit must have text.
u32 AaFileVerifyHashFlat(void* context, const char* path, const char* target, const char* hwUnit, u32* error)
{
    if (!error)
        return print.fail(false, "%s(): error reference is a NULL pointer!", __func__);
    // Only NULL can be detected. The cast below relies on a context that came from
    // AaFileVerifyHashInit and has not been cleaned up.
    if (!context) {
        *error =
            print.fail(EAaFileVerifyHashError_NoContext, "%s(): hashContext is a NULL pointer!", __func__);
    } else if (isEmpty(path)) {
        *error = print.fail(EAaFileVerifyHashError_NoFile, "%s(): filePath is %s!", __func__, lack(path));
    } else if (!target) {
        *error =
            print.fail(EAaFileVerifyHashError_NoTargetPath, "%s(): targetPath is a NULL pointer!", __func__);
    } else if (isEmpty(hwUnit)) {
        *error = print.fail(EAaFileVerifyHashError_NoHwUnit, "%s(): hwUnit is %s!", __func__, lack(hwUnit));
    } else {
        const AaCancelGuard whole;
        print.dbg("%s() [ENTRY]: hashContext=%p, filePath=\"%s\", targetPath=\"%s\", hwUnit=\"%s\"", __func__,
                  context, path, target, hwUnit);
        *error = traced(
            __func__, checkFlat(__func__, *static_cast<KIV::HashContainer*>(context), path, target, hwUnit));
    }
    return *error == EAaFileVerifyHashError_None;
}

void AaFileVerifyHashCleanup(void** context)
{
    if (!context || !*context)
        return print.err("%s(): NULL pointer to context object or NULL context object!", __func__);
    print.dbg("%s() [ENTRY]", __func__);
    // The cast back to the real type is required, since deleting through a void pointer would not
    // run the destructor.
    delete static_cast<KIV::HashContainer*>(*context);
    traceCallstack(__func__);
}
