// Which signers count, of those whose certificates come from the node's authority.
#pragma once
#include "Kiv.h"

// This board, or the trusted signer.
struct AaFileVerifyCert : valmora::Pkcs7::VerifyCert {
    int ApplVerify(const valmora::X509Certificate& signer) const override;
};

// Anybody but this board, or the trusted signer.
struct AaFileVerifyCertExtSign : valmora::Pkcs7::VerifyCert {
    int ApplVerify(const valmora::X509Certificate& signer) const override;
};

struct AaFileVerifyCertOk : valmora::Pkcs7::VerifyCert {
    int ApplVerify(const valmora::X509Certificate&) const override { return 0; }
};

// Native paths. Throws the engine's Except.
bool isValidlySigned(const char* file, const char* signature, const valmora::Pkcs7::VerifyCert& acceptance);
