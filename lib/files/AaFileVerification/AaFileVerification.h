/* Signs files with the node's key, and checks signatures with the node's certificate authority. Signatures
   are separate PKCS#7 files in DER form. The calls return 1 for success and 0 for failure. README.md says
   where the keys are. */
#ifndef AA_FILE_VERIFICATION_H
#define AA_FILE_VERIFICATION_H

#include "AaBase.h"
#ifndef __cplusplus
#include <stdbool.h>
#endif

/* A string tag of the verifying process. If it is set, every signer whose e-mail address contains its value
   is accepted. */
#define AAFILE_TRUSTED_SIGNER_TAG "qox.service.aafile.verification.trusted.signer"

/* The digest is "sha1", "sha224", "sha256", "sha384", "sha512", or NULL for "sha256". AaFileSignP7 writes the
   signature of F into "F.p7". */
AA_API u32 AaFileSign(const char* filePath, const char* signaturePath, const char* digestTypeStr);
AA_API u32 AaFileSignP7(const char* filePath, const char* digestTypeStr);

/* These accept only signatures of this board. AaFileVerifyP7 reads "F.p7". */
AA_API u32 AaFileVerify(const char* filePath, const char* signaturePath);
AA_API u32 AaFileVerifyP7(const char* filePath);
/* Accepts only signatures of others. */
AA_API u32 AaFileVerifyExternalSign(const char* filePath, const char* signaturePath);

typedef enum EAaFileVerifyHashError {
    EAaFileVerifyHashError_None = 0,
    EAaFileVerifyHashError_NoContext = 1,
    EAaFileVerifyHashError_NoContainer = 2,
    EAaFileVerifyHashError_NoSignature = 3,
    EAaFileVerifyHashError_NoFile = 4, /* also if the container does not list it */
    EAaFileVerifyHashError_NoAbsolutePath = 5,
    EAaFileVerifyHashError_ContainerUnreadable = 6,
    EAaFileVerifyHashError_SignatureUnreadable = 7,
    EAaFileVerifyHashError_SignatureInvalid = 8,
    EAaFileVerifyHashError_Mismatch = 9,
    EAaFileVerifyHashError_NoTargetPath = 10,
    EAaFileVerifyHashError_NoHwUnit = 11
} EAaFileVerifyHashError;

/* A hash container is a signed list of the hashes of many files. Returns a context for one thread at a time,
   or NULL on failure. *error gets an EAaFileVerifyHashError. */
AA_API void* AaFileVerifyHashInit(const char* hashContainerPath, const char* hashContainerSigPath,
                                  u32* error);
/* Looks the file up by its path within its volume. */
AA_API u32 AaFileVerifyHash(void* context, const char* filePath, u32* error);
/* Looks the file up by its name, as if it were in the folder targetPath of that hardware unit. */
AA_API u32 AaFileVerifyHashFlat(void* context, const char* filePath, const char* targetPath,
                                const char* hwUnit, u32* error);
AA_API void AaFileVerifyHashCleanup(void** context);

AA_API bool AaFileIsSecureEnvironment(void);

/* Connects the process to the board's crypto agent, which has the keys for signing. The library calls this at
   the start of an application, but not of the daemon. Returns 0, or -1 on a board without a crypto agent. */
AA_API i32 AaFileVerificationInit(void);

#endif
