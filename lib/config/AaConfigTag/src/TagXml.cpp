#include "TagXml.h"
#include "AaXml.h"
#include <cerrno>
#include <memory>
#include <new>

static AaGpuXmlNode* findChild(AaGpuXmlNode& node, const char* name)
{
    for (AaGpuXmlNode* child : std::list(node.AaGpuXmlGetFirstChildren(), node.AaGpuXmlGetLastChildren()))
        if (child->AaGpuXmlGetName() == name)
            return child;
    return nullptr;
}

static std::optional<std::string> attribute(AaGpuXmlNode& node, const char* name)
{
    AaGpuXmlNode* child = findChild(node, name);
    return child ? std::optional(child->AaGpuXmlGetValue()) : std::nullopt;
}

bool aaTagXmlRead(const std::string& text, std::vector<TagElement>& elements)
{
    AaGpuXmlParser parser;
    errno = 0;
    const std::unique_ptr<AaGpuXmlNode> document(parser.AaGpuXmlParse(text));
    if (!document && errno == ENOMEM)
        throw std::bad_alloc();
    if (!document)
        return false;
    AaGpuXmlNode* config = findChild(*document, "config");
    for (AaGpuXmlNode* node = config ? findChild(*config, "tag") : nullptr; node;
         node = node->AaGpuXmlGetNext())
        elements.push_back({node->AaGpuXmlGetName(), attribute(*node, "name"), attribute(*node, "type"),
                            node->AaGpuXmlGetValue()});
    return true;
}
