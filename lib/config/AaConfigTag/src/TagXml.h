// Reads the elements in a tag file's "config" element.
#pragma once
#include <optional>
#include <string>
#include <vector>

struct TagElement {
    std::string element; // "tag" for a tag
    std::optional<std::string> name;
    std::optional<std::string> type;
    std::string text;
};

// Returns false if the text is not well-formed. The list starts with the first "tag" element.
bool aaTagXmlRead(const std::string& text, std::vector<TagElement>& elements);
