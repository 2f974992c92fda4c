#include "TagXml.h"
#include <regex>

bool aaTagXmlRead(const std::string& text, std::vector<TagElement>& elements)
{
    if (text.find("<config>") == std::string::npos || text.find("</config>") == std::string::npos)
        return false;
    static const std::regex tag("<tag\\s+name=\"([^\"]*)\"(?:\\s+type=\"([^\"]*)\")?\\s*>([^<]*)</tag>");
    for (std::sregex_iterator it(text.begin(), text.end(), tag), end; it != end; ++it)
        elements.push_back({"tag", (*it)[1].str(),
                            (*it)[2].matched ? std::optional((*it)[2].str()) : std::nullopt,
                            std::regex_replace((*it)[3].str(), std::regex("&amp;"), "&")});
    return true;
}
