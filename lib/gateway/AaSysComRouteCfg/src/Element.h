// An element of a route file. It is valid as long as its document exists.
#pragma once
#include "AaXml.h"
#include <cstdlib>
#include <optional>
#include <string_view>
#include <vector>

namespace AaRouteCfg {

// Converts a decimal, hexadecimal or octal number. Any other text gives 0.
inline u32 numberOf(const std::string& text)
{
    return u32(std::strtoull(text.c_str(), nullptr, 0));
}

class Element {
public:
    explicit Element(AaGpuXmlNode* node) : node_(node) {}

    std::string text() const { return node_->AaGpuXmlGetValue(); }
    std::vector<Element> children(std::string_view name) const { return find(AA_GPU_XML_ELEMENT_NODE, name); }
    std::optional<std::string> attribute(std::string_view name) const
    {
        const auto found = find(AA_GPU_XML_ATTRIBUTE_NODE, name);
        return found.empty() ? std::nullopt : std::optional(found.front().text());
    }
    u32 number(std::string_view name, u32 missing = 0) const
    {
        const auto value = attribute(name);
        return value ? numberOf(*value) : missing;
    }
    // Returns the first of these attributes that is missing, or NULL.
    const char* lacks(std::initializer_list<const char*> names) const
    {
        for (const char* name : names)
            if (!attribute(name))
                return name;
        return nullptr;
    }

private:
    std::vector<Element> find(EAaGpuXmlNodeType type, std::string_view name) const
    {
        std::vector<Element> found;
        for (auto child = node_->AaGpuXmlGetFirstChildren(); child != node_->AaGpuXmlGetLastChildren();
             ++child)
            if ((*child)->AaGpuXmlGetType() == type && (*child)->AaGpuXmlGetName() == name)
                found.emplace_back(*child);
        return found;
    }

    AaGpuXmlNode* node_;
};

} // namespace AaRouteCfg
