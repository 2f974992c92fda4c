// The kind of volume that a path is on.
#pragma once
#include <string>

namespace aaSysLog {

enum class EPathType { rpram = 0, rom = 1, stb = 2, other = 3, none = 4 };

class PathType {
public:
    explicit PathType(const std::string& path)
        : type_(path.empty() ? EPathType::none : EPathType::other), subPath_(path)
    {
        constexpr std::pair<std::string_view, EPathType> pathMapping[] = {
            {"/rpram/", EPathType::rpram}, {"/rom/", EPathType::rom}, {"/stb/", EPathType::stb}};
        for (auto [prefix, type] : pathMapping)
            if (path.starts_with(prefix)) {
                type_ = type;
                subPath_ = path.substr(prefix.size() - 1);
            }
    }
    EPathType getType() const { return type_; }
    const std::string& getSubPath() const { return subPath_; } // the path after the volume, with its '/'

private:
    EPathType type_;
    std::string subPath_;
};

} // namespace aaSysLog
