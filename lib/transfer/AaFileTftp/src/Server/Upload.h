// The file that a receive task writes. It is removed unless the last block has been stored.
//
// If a client dies and starts again, its old task may still wait for minutes. So the latest upload of a file
// replaces the one before, which can then neither write nor remove the file.
#pragma once
#include "Common.h"
#include <optional>

namespace tftp {

class Upload {
public:
    explicit Upload(std::string path);
    ~Upload();
    Upload(const Upload&) = delete;
    Upload& operator=(const Upload&) = delete;

    // On failure, both return the error for the client.
    std::optional<Error> open();
    std::optional<Error> store(std::span<const u8> data, bool isLast);

private:
    struct Target;
    static std::shared_ptr<Target> targetOf(const std::string& nativePath);
    void discard();

    std::string path_;
    std::shared_ptr<Target> target_;
};

} // namespace tftp
