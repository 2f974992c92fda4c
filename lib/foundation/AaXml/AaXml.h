/* Reads the simple element-and-attribute documents of configuration files into a tree and writes it back as
   text.

       AaGpuXmlParser parser(0); // for one document
       std::unique_ptr<AaGpuXmlNode> document(parser.AaGpuXmlParse(text)); // NULL if the text is damaged
       for (auto* node = *document->AaGpuXmlGetFirstChildren(); node; node = node->AaGpuXmlGetNext()) ...

   This is not a general parser. It drops comments and declarations. It replaces the five standard entities
   and six letters before it reads any markup, so "&lt;" begins a tag. An element has one text value: the text
   before its first child, without the blanks around it unless the element has xml:space="preserve". */
#ifndef AA_XML_H
#define AA_XML_H

#include "AaBase.h"

#ifdef __cplusplus
#include <list>
#include <string>

enum EAaGpuXmlNodeType : i32 {
    AA_GPU_XML_NO_NODE = 0,
    AA_GPU_XML_ELEMENT_NODE = 1,
    AA_GPU_XML_ATTRIBUTE_NODE = 2,
    AA_GPU_XML_ROOT_NODE = 3 /* the document; its only child is the root element */
};

enum EAaGpuXmlParsingResult : i32 {
    AA_GPU_XML_ILLEGAL_STRUCTURE = 1,
    AA_GPU_XML_SUCCESS = 3,
    AA_GPU_XML_EMPTY_DOCUMENT = 5
};

/* Owns its children. The attributes and elements of one parent form one chain of siblings, attributes
   first. */
class AA_CLASS AaGpuXmlNode {
public:
    using Children = std::list<AaGpuXmlNode*>;

    AaGpuXmlNode() = default;
    ~AaGpuXmlNode();
    AaGpuXmlNode(const AaGpuXmlNode&) = delete;
    AaGpuXmlNode& operator=(const AaGpuXmlNode&) = delete;

    EAaGpuXmlNodeType AaGpuXmlGetType() const { return m_type; }
    void AaGpuXmlSetType(EAaGpuXmlNodeType type) { m_type = type; }
    std::string AaGpuXmlGetName() const { return m_name; }
    void AaGpuXmlSetName(const std::string& name) { m_name = name; }
    std::string AaGpuXmlGetValue() const { return m_value; }
    void AaGpuXmlSetValue(const std::string& value) { m_value = value; }
    AaGpuXmlNode* AaGpuXmlGetPrev() const { return m_prev; }
    void AaGpuXmlSetPrev(AaGpuXmlNode* node) { m_prev = node; }
    AaGpuXmlNode* AaGpuXmlGetNext() const { return m_next; }
    void AaGpuXmlSetNext(AaGpuXmlNode* node) { m_next = node; }
    AaGpuXmlNode* AaGpuXmlGetParent() const { return m_parent; }

    bool AaGpuXmlHasChildren() const { return !m_children.empty(); }
    Children::iterator AaGpuXmlGetFirstChildren() { return m_children.begin(); }
    /* Returns the position behind the last child. */
    Children::iterator AaGpuXmlGetLastChildren() { return m_children.end(); }

    /* These functions remove a node from its former parent, but do not change the chain of siblings. */
    void AaGpuXmlAddChildren(AaGpuXmlNode* child);
    void AaGpuXmlRemoveChildren(AaGpuXmlNode* child);
    void AaGpuXmlSetParent(AaGpuXmlNode* parent);
    void AaGpuXmlClearChildren(); /* does not destroy them */
    void AaGpuXmlCleanUpRelations();

    u32 AaGpuXmlGetSize() const; /* approximate length of the dump */
    std::string AaGpuXmlDumpXml(u32 indent) const;
    std::string AaGpuXmlDumpXml() const; /* for a document; empty for other nodes */
    void AaGpuXmlDump() const {}

private:
    friend class AaGpuXmlParser;
    void dump(std::string& text, u32 indent) const;

    EAaGpuXmlNodeType m_type = AA_GPU_XML_NO_NODE;
    std::string m_name;
    std::string m_value;
    AaGpuXmlNode* m_prev = nullptr;
    AaGpuXmlNode* m_next = nullptr;
    AaGpuXmlNode* m_parent = nullptr;
    Children m_children;
    u16 m_level = 0;
};

/* Parses one document. The caller owns the tree. If there is not enough memory for it, the result is NULL and
   errno is ENOMEM: the document may be undamaged. */
class AA_CLASS AaGpuXmlParser {
public:
    explicit AaGpuXmlParser(unsigned unused = 0);
    AaGpuXmlParser(const std::string& xmlData, const std::string& unusedValidation, unsigned unused = 0);
    virtual ~AaGpuXmlParser();

    AaGpuXmlNode* AaGpuXmlParse();
    AaGpuXmlNode* AaGpuXmlParse(const std::string& xmlData);
    AaGpuXmlNode* AaGpuXmlParse(const std::string& xmlData, const std::string& unusedValidation);
    void AaGpuXmlSetXmlData(const std::string& xmlData) { m_xmlData = xmlData; }

    bool AaGpuXmlSucceeded() const { return m_lastResult == AA_GPU_XML_SUCCESS; }
    EAaGpuXmlParsingResult AaGpuXmlGetLastResult() const { return m_lastResult; }
    void AaGpuXmlSetLastResult(EAaGpuXmlParsingResult result) { m_lastResult = result; }
    void AaGpuXmlResetErrors() { m_lastResult = AA_GPU_XML_SUCCESS; }

    /* These functions do nothing. */
    void AaGpuXmlSetXmlValidationData(const std::string& xmlValidationData);
    void AaGpuXmlSetExitOnFirstFatalError(unsigned exitOnFirstFatalError);
    unsigned AaGpuXmlGetExitOnFirstFatalError() const { return 0; }

private:
    void parseElements(AaGpuXmlNode* root);
    void skipEndNodes();
    void setNode(AaGpuXmlNode* node);
    bool setAttributes(AaGpuXmlNode* node);
    std::string readAttributeValue(size_t tagEnd);
    std::string readValue(bool withBlanks);
    bool tagFollows() const;
    void illegal(const char* format, ...) AA_PRINTF(2, 3);

    std::string m_xmlData;
    EAaGpuXmlParsingResult m_lastResult = AA_GPU_XML_SUCCESS;
    i32 m_location = 0; /* -1 when finished */
    u16 m_depth = 0;
    std::list<std::string> m_names; /* names of the open elements, innermost last */
};

/* For callers that initialise the XML library. Does nothing. */
class AA_CLASS AaGpuXmlInit {
public:
    static AaGpuXmlInit* AaGpuXmlGetInstance();
    u32 AaGpuXmlInitialize() { return 1; }
};
#endif

#endif
