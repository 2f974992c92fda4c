/*
 * Turns a text into a tree in one forward pass. The text is first reduced in place, then
 * m_location moves through it from tag to tag: setNode reads a start tag with its attributes and
 * value, skipEndNodes consumes end tags, and parseElements hangs each new element below the right
 * parent. m_depth and m_names follow the open elements and must change together. Errors do not
 * stop the pass at once; they are recorded in m_lastResult, and the finished tree is discarded at
 * the end.
 */
#include "AaFeaturePrint.h"
#include "AaXml.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <memory>
#include <string_view>

namespace {

constexpr AaFeaturePrint print{aaRadKey("AaGpuXml")};
constexpr u16 maximumDepth = 1000; // a limit, because other code handles trees recursively
constexpr size_t npos = std::string::npos;

struct Entity {
    std::string_view name;
    char replacement;
};
constexpr Entity entities[] = {{"&amp;", '&'},         {"&lt;", '<'},          {"&gt;", '>'},
                               {"&quot;", '"'},        {"&apos;", '\''},       {"&aring;", char(0x86)},
                               {"&auml;", char(0x84)}, {"&ouml;", char(0x94)}, {"&Aring;", char(0x8F)},
                               {"&Auml;", char(0x8E)}, {"&Ouml;", char(0x99)}};

std::string trimmed(std::string_view text)
{
    // isspace is undefined for negative values, which bytes above 0x7F have where char is signed.
    while (!text.empty() && std::isspace(u8(text.front())))
        text.remove_prefix(1);
    while (!text.empty() && std::isspace(u8(text.back())))
        text.remove_suffix(1);
    return std::string(text);
}

void removeDeclarations(std::string& text)
{
    // Erases up to the next '<', so the blanks behind a declaration go as well. If no '<' follows,
    // the count exceeds the text and everything to the end is erased.
    for (size_t at = 0; (at = text.find("<?xml", at)) != npos;)
        text.erase(at, text.find('<', at + 1) - at);
}

void removeComments(std::string& text)
{
    for (size_t from = 0;;) {
        size_t end = text.find("-->", from);
        // Searching backwards from the end mark finds the innermost comment. "a<!--b<!--c-->d-->e"
        // first becomes "a<!--bd-->e" and then "ae".
        size_t begin = end == npos ? npos : text.rfind("<!--", end);
        if (begin == npos)
            return;
        text.erase(begin, end + 3 - begin);
        from = begin;
    }
}

void replaceEntities(std::string& text)
{
    size_t to = text.find('&');
    if (to == npos)
        return;
    // One pass in place. This works because a replacement is shorter than its name, so writing
    // never overtakes reading. Results are not read again: "&amp;lt;" becomes "&lt;" and stays so.
    for (size_t from = to; from < text.size();) {
        char c = text[from];
        size_t length = 1;
        if (c == '&')
            for (const Entity& entity : entities)
                if (text.compare(from, entity.name.size(), entity.name) == 0) {
                    c = entity.replacement;
                    length = entity.name.size();
                    break;
                }
        text[to++] = c;
        from += length;
    }
    text.resize(to);
}

// Returns the position of the first '>' outside double quotes.
size_t findTagEnd(const std::string& text, size_t from)
{
    // In a="x>y"> the first '>' is skipped. Single quotes do not count, so a '>' between them ends
    // the tag.
    for (bool quoted = false; (from = text.find_first_of("\">", from)) != npos; ++from) {
        if (text[from] == '"')
            quoted = !quoted;
        else if (!quoted)
            return from;
    }
    return npos;
}

} // namespace

AaGpuXmlParser::AaGpuXmlParser(unsigned) {}
AaGpuXmlParser::AaGpuXmlParser(const std::string& xmlData, const std::string&, unsigned) : m_xmlData(xmlData)
{
}
AaGpuXmlParser::~AaGpuXmlParser() = default;

// Logs the problem and marks the document as damaged, but returns to the caller, which must leave
// the parser in a state from which it can go on or stop.
void AaGpuXmlParser::illegal(const char* format, ...)
{
    va_list arguments;
    va_start(arguments, format);
    AaSysLogVPrintE(Wrn, print.featureId, format, arguments);
    va_end(arguments);
    m_lastResult = AA_GPU_XML_ILLEGAL_STRUCTURE;
}

AaGpuXmlNode* AaGpuXmlParser::AaGpuXmlParse(const std::string& xmlData)
{
    m_xmlData = xmlData;
    return AaGpuXmlParse();
}

AaGpuXmlNode* AaGpuXmlParser::AaGpuXmlParse(const std::string& xmlData, const std::string&)
{
    return AaGpuXmlParse(xmlData);
}

// Changes m_xmlData and starts from the current position, depth and result without resetting them.
// That is why a parser serves one document only.
AaGpuXmlNode* AaGpuXmlParser::AaGpuXmlParse()
try {
    removeDeclarations(m_xmlData);
    // Comments must go before entities are replaced; otherwise "--&gt;" inside a comment would end
    // it.
    removeComments(m_xmlData);
    replaceEntities(m_xmlData);
    if (m_xmlData.empty()) {
        illegal("AaGpuXmlParse(void) m_xmlData is empty!");
        // Must follow illegal(), which sets a different result. A text of blanks alone is not
        // empty and fails at the next test.
        m_lastResult = AA_GPU_XML_EMPTY_DOCUMENT;
        return nullptr;
    }
    if (!tagFollows()) {
        illegal("AaGpuXmlParse(void) Tag start '<' or tag end '>' not found. Illegal XML structure!");
        return nullptr;
    }
    auto document = std::make_unique<AaGpuXmlNode>();
    document->m_type = AA_GPU_XML_ROOT_NODE;
    document->m_name = "#document";
    auto root = std::make_unique<AaGpuXmlNode>();
    root->m_type = AA_GPU_XML_ROOT_NODE;
    // The root takes level 1. It joins the document only after parsing, so the search for a parent
    // in parseElements stops at it.
    setNode(root.get());
    parseElements(root.get());
    root->m_type = AA_GPU_XML_ELEMENT_NODE;
    document->AaGpuXmlAddChildren(root.release());
    // After any error the unique_ptr destroys the whole tree.
    return m_lastResult == AA_GPU_XML_SUCCESS ? document.release() : nullptr;
} catch (const std::exception& e) { // out of memory
    illegal("AaGpuXmlParse(void) %s", e.what());
    // Set after logging, which might change errno.
    errno = ENOMEM;
    return nullptr;
}

bool AaGpuXmlParser::tagFollows() const
{
    if (m_location < 0)
        return false;
    size_t begin = m_xmlData.find('<', size_t(m_location));
    return begin != npos && m_xmlData.find('>', begin) != npos;
}

void AaGpuXmlParser::parseElements(AaGpuXmlNode* root)
{
    // A loop instead of recursion; last is the element read most recently, from which the next
    // parent is found.
    for (AaGpuXmlNode* last = root; tagFollows();) {
        skipEndNodes();
        // The end tags may have been the last markup. The loop condition then fails as well and
        // ends the loop.
        if (!tagFollows())
            continue;
        auto node = std::make_unique<AaGpuXmlNode>();
        node->m_type = AA_GPU_XML_ELEMENT_NODE;
        setNode(node.get());
        // Level 1 is possible only if the root element is already closed.
        if (node->m_level == 1)
            illegal("AaGpuXmlParse(AaGpuXmlNode* parentNode) Node in same level with root node. Illegal XML "
                    "structure!");
        if (m_depth > maximumDepth) {
            illegal("AaGpuXmlParse(AaGpuXmlNode* parentNode) More than %d levels. Illegal XML structure!",
                    maximumDepth);
            // The node is not in the tree yet, so its unique_ptr destroys it.
            return;
        }
        AaGpuXmlNode* parent = last;
        // Climbs to the nearest element with a lower level. In <a><b><c/></b><d/></a>, d has level
        // 2: the search goes from c (3) over b (2) to a (1). A second root stops at the first,
        // which has no parent yet.
        while (parent->m_level >= node->m_level && parent->m_parent)
            parent = parent->m_parent;
        // Adding a child does not link siblings, so this is done here. The previous sibling may be
        // an attribute.
        if (!parent->m_children.empty()) {
            node->m_prev = parent->m_children.back();
            node->m_prev->m_next = node.get();
        }
        last = node.get();
        parent->AaGpuXmlAddChildren(node.release());
    }
    if (m_depth != 0 || !m_names.empty())
        illegal(
            "AaGpuXmlParse(AaGpuXmlNode* parentNode) Some of start-end tags pair doesn't match. Illegal XML "
            "structure!");
}

void AaGpuXmlParser::skipEndNodes()
{
    for (;;) {
        size_t begin = m_xmlData.find('<', size_t(m_location));
        size_t end = begin == npos ? npos : m_xmlData.find('>', begin);
        // A start tag is left for setNode, with m_location unchanged.
        if (end == npos || m_xmlData[begin + 1] != '/')
            return;
        std::string name = trimmed(std::string_view(m_xmlData).substr(begin + 2, end - begin - 2));
        if (m_names.empty() || name != m_names.back())
            illegal("AaGpuXmlSkipEndNodes(void) Wrong end tag. Illegal XML structure!");
        // A wrong end tag still closes the innermost element, so that names and depth stay in step
        // for the rest of the pass.
        if (!m_names.empty())
            m_names.pop_back();
        if (m_depth > 0)
            --m_depth;
        m_location = i32(end + 1);
        if (m_names.empty()) {
            // Text after the root element is ignored, but a second root element is an error.
            size_t more = m_xmlData.find('<', end);
            if (more != npos && m_xmlData.find('>', more) != npos && m_xmlData[more + 1] != '/')
                return;
            // Makes tagFollows() false, which ends the parsing.
            m_location = -1;
            return;
        }
    }
}

static bool keepsBlanks(AaGpuXmlNode& element)
{
    // Called before any child elements exist, so the children are all attributes. The setting is
    // not inherited by inner elements.
    return std::any_of(element.AaGpuXmlGetFirstChildren(), element.AaGpuXmlGetLastChildren(),
                       [](const AaGpuXmlNode* attribute) {
                           return attribute->AaGpuXmlGetName() == "xml:space" &&
                                  attribute->AaGpuXmlGetValue() == "preserve";
                       });
}

// Opens an element at the next '<', which the caller must have confirmed with tagFollows(). Depth
// and name are recorded first; setAttributes takes both back if the tag closes itself.
void AaGpuXmlParser::setNode(AaGpuXmlNode* node)
{
    ++m_depth;
    size_t at = m_xmlData.find('<', size_t(m_location));
    node->m_level = m_depth;
    // Blanks between '<' and the name are allowed. The limits turn "not found" into the end of the
    // text, so that the substring stays valid.
    size_t begin = std::min(m_xmlData.find_first_not_of("\t\n ", at + 1), m_xmlData.size());
    size_t end = std::min(m_xmlData.find_first_of("\t\n >", begin), m_xmlData.size());
    node->m_name = trimmed(std::string_view(m_xmlData).substr(begin, end - begin));
    // In <a/> the name is read as "a/". That the element is closed is detected later, in
    // setAttributes.
    if (node->m_name.ends_with('/'))
        node->m_name.pop_back();
    m_names.push_back(node->m_name);
    if (node->m_name.empty()) {
        illegal("AaGpuXmlSetNode(AaGpuXmlNode* node) Name is empty. Illegal XML structure!");
        // Goes on at the next tag so that the loop advances.
        size_t next = m_xmlData.find('<', at + 1);
        m_location = next == npos ? -1 : i32(next);
        return;
    }
    m_location = i32(end);
    if (!setAttributes(node)) {
        node->m_value = readValue(keepsBlanks(*node));
        return;
    }
    size_t next = m_location < 0 ? npos : m_xmlData.find('<', size_t(m_location));
    // A second '<' before the next '>' means a stray '<' in the text. readValue makes the same
    // test: "1 &lt; 2</a>" has become "1 < 2</a>" and is refused.
    if (next != npos && m_xmlData.find('<', next + 1) < m_xmlData.find('>', next))
        illegal(
            "AaGpuXmlSetNode(AaGpuXmlNode* node) Forbidden chars. No value allowed. Illegal XML sructure!");
}

// Returns true if the tag also closes its element.
bool AaGpuXmlParser::setAttributes(AaGpuXmlNode* node)
{
    size_t tagEnd = findTagEnd(m_xmlData, size_t(m_location));
    if (tagEnd == npos) {
        illegal("AaGpuXmlSetAttribute(AaGpuXmlNode* node) Illegal XML format, found unmatched \" in %s tag!",
                node->m_name.c_str());
        m_location = -1;
        return false;
    }
    std::string_view text = m_xmlData;
    // The view is cut at its end only, so positions in it equal those in m_xmlData. Each round
    // moves behind the '=' it found, so the loop ends even after a damaged value.
    for (size_t equals; (equals = text.substr(0, tagEnd).find('=', size_t(m_location))) != npos;) {
        auto attribute = std::make_unique<AaGpuXmlNode>();
        attribute->m_type = AA_GPU_XML_ATTRIBUTE_NODE;
        attribute->m_level = u16(node->m_level + 1);
        attribute->m_name = trimmed(text.substr(size_t(m_location), equals - size_t(m_location)));
        m_location = i32(equals + 1);
        attribute->m_value = readAttributeValue(tagEnd);
        if (!node->m_children.empty()) {
            attribute->m_prev = node->m_children.back();
            attribute->m_prev->m_next = attribute.get();
        }
        node->AaGpuXmlAddChildren(attribute.release());
    }
    // Only the closing slash may be left. An attribute without a value, as in <a b>, ends up here.
    std::string rest = trimmed(text.substr(size_t(m_location), tagEnd - size_t(m_location)));
    if (!rest.empty() && rest != "/")
        illegal("AaGpuXmlSetAttribute(AaGpuXmlNode* node) Extra text: %s Illegal XML structure!",
                rest.c_str());
    m_location = i32(tagEnd + 1);
    if (text[tagEnd - 1] != '/')
        return false;
    // Undoes what setNode recorded. The node keeps its level, which parseElements still needs.
    --m_depth;
    if (!m_names.empty() && m_names.back() == node->m_name)
        m_names.pop_back();
    return true;
}

std::string AaGpuXmlParser::readAttributeValue(size_t tagEnd)
{
    std::string_view text = m_xmlData;
    // Always finds something, because the '>' at tagEnd lies at or behind m_location.
    size_t start = text.find_first_of("\"'>", size_t(m_location));
    std::string extra = trimmed(text.substr(size_t(m_location), start - size_t(m_location)));
    if (!extra.empty())
        illegal("AaGpuXmlReadAttributeValue(void) Extra text: %s found. Illegal XML structure!",
                extra.c_str());
    m_location = i32(start);
    if (text[start] == '>') {
        illegal("AaGpuXmlReadAttributeValue(void) Start of attributeValue not found. Illegal XML structure!");
        return {};
    }
    // The value ends at the same kind of quote that began it, so 'say "x"' keeps its inner quotes.
    // The search stops before tagEnd.
    size_t end = text.substr(0, tagEnd).find(text[start], start + 1);
    if (end == npos) {
        illegal("AaGpuXmlReadAttributeValue(void) End of attributeValue not found. Illegal XML structure!");
        return {};
    }
    m_location = i32(end + 1);
    // Outer blanks are dropped here whatever xml:space says.
    return trimmed(text.substr(start + 1, end - start - 1));
}

std::string AaGpuXmlParser::readValue(bool withBlanks)
{
    // Reads from behind the start tag to the next '<' and stops there. Text behind a child element
    // is never read, because later searches start at a '<' or skip to one.
    size_t next = m_location < 0 ? npos : m_xmlData.find('<', size_t(m_location));
    if (next == npos)
        return {};
    if (m_xmlData.find('<', next + 1) < m_xmlData.find('>', next)) {
        illegal("AaGpuXmlReadValue(void) Forbidden chars. Entities not used. Illegal XML sructure!");
        return {};
    }
    const std::string value = m_xmlData.substr(size_t(m_location), next - size_t(m_location));
    m_location = i32(next);
    return withBlanks ? value : trimmed(value);
}

void AaGpuXmlParser::AaGpuXmlSetXmlValidationData(const std::string&)
{
    print.wrn("AaGpuXmlParser::setXmlValidationData(const string& xmlValidationData) NOT USED!");
}

void AaGpuXmlParser::AaGpuXmlSetExitOnFirstFatalError(unsigned)
{
    print.wrn("AaGpuXmlParser::setExitOnFirstFatalError(const TBoolean exitOnFirstFatalError) NOT USED!");
}

AaGpuXmlInit* AaGpuXmlInit::AaGpuXmlGetInstance()
{
    // Shared by all callers, who must not delete it.
    static AaGpuXmlInit instance;
    return &instance;
}
