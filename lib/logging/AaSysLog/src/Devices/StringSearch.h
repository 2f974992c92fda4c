// Notifies a client when a print contains the client's text, then pauses for a while.
#pragma once
#include "Device.h"
#include <optional>

namespace aaSysLog::devices {

// Turns "abc" into "\"a b c\"", so that a search doesn't find the service's own prints about it.
std::string convertStringToNotFindableForm(std::string_view text);

class StringSearch final : public Device {
public:
    StringSearch(std::string substring, u32 filteringSeconds, u32 ownAddress, u32 clientAddress,
                 u32 requestId);

    EVariant getVariant() const override { return EVariant_StringSearch; }
    EWriteResult write(const char* data, u32 length) override;

private:
    bool isQuiet();
    bool isNew(const std::string& line) const;

    std::string substring_;
    u32 filteringSeconds_, ownAddress_, clientAddress_, requestId_;
    u64 createdUs_;              // calendar time
    std::optional<u64> foundAt_; // by aaNow()
};

} // namespace aaSysLog::devices
