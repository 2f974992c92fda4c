// The file that a receive task writes. It is removed unless its last block has been stored.
//
// A client that has died and starts again meets its old task, which may wait for minutes yet. So the latest
// upload of a file takes it over: the one before can neither write nor remove it any more.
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

    // Both give the error to tell the client when they fail.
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
