// The signers that each kind of verification accepts. In all cases, the node's authority must have issued the
// certificate.
#pragma once
#include "Kiv.h"

// Accepts this board and the trusted signer.
struct AaFileVerifyCert : valmora::Pkcs7::VerifyCert {
    int ApplVerify(const valmora::X509Certificate& signer) const override;
};

// Accepts every signer except this board, and the trusted signer.
struct AaFileVerifyCertExtSign : valmora::Pkcs7::VerifyCert {
    int ApplVerify(const valmora::X509Certificate& signer) const override;
};

struct AaFileVerifyCertOk : valmora::Pkcs7::VerifyCert {
    int ApplVerify(const valmora::X509Certificate&) const override { return 0; }
};

// Takes native paths. Throws the engine's Except.
bool isValidlySigned(const char* file, const char* signature, const valmora::Pkcs7::VerifyCert& acceptance);
