/*
 * Keeps the tree of nodes consistent while nodes are added, moved and destroyed, and turns it into
 * text. Two structures run side by side: the list of children with its parent pointer, which
 * decides ownership, and the chain of siblings, which the caller links. Adding and removing touch
 * the first one only; cleaning up and destruction undo both.
 */
#include "AaXml.h"

// Destroys the tree level by level, because recursion could overflow the stack. Allocates nothing, because
// the parser destroys the tree when memory is short.
AaGpuXmlNode::~AaGpuXmlNode()
{
    Children doomed;
    doomed.swap(m_children);
    while (!doomed.empty()) {
        AaGpuXmlNode* node = doomed.front();
        doomed.pop_front();
        // Moves the list entries without copying. The node's own destructor then finds no children
        // and does not recurse.
        doomed.splice(doomed.end(), node->m_children);
        // The parent may already be destroyed here, since parents go first. Clearing the pointer
        // keeps the destructor from using it.
        node->m_parent = nullptr;
        delete node;
    }
    AaGpuXmlCleanUpRelations();
}

void AaGpuXmlNode::AaGpuXmlAddChildren(AaGpuXmlNode* child)
{
    if (!child || child == this)
        return;
    // Also applies if this node is the parent already; the child then moves to the end.
    if (child->m_parent)
        child->m_parent->AaGpuXmlRemoveChildren(child);
    child->m_parent = this;
    m_children.push_back(child);
}

void AaGpuXmlNode::AaGpuXmlRemoveChildren(AaGpuXmlNode* child)
{
    if (!child || child->m_parent != this)
        return;
    child->m_parent = nullptr;
    // After this the caller owns the child.
    m_children.remove(child);
}

void AaGpuXmlNode::AaGpuXmlSetParent(AaGpuXmlNode* parent)
{
    if (parent)
        parent->AaGpuXmlAddChildren(this);
    else if (m_parent)
        m_parent->AaGpuXmlRemoveChildren(this);
}

void AaGpuXmlNode::AaGpuXmlClearChildren()
{
    for (AaGpuXmlNode* child : m_children)
        child->m_parent = nullptr;
    m_children.clear();
}

void AaGpuXmlNode::AaGpuXmlCleanUpRelations()
{
    // Remove this node from the chain, because its siblings may outlive it.
    if (m_prev && m_prev->m_next == this)
        m_prev->m_next = m_next;
    // The back link is tested because the setters change one side only, so a neighbour may point
    // elsewhere.
    if (m_next && m_next->m_prev == this)
        m_next->m_prev = m_prev;
    m_prev = m_next = nullptr;
    // A node deleted on its own leaves its parent's list here, so the parent does not delete it
    // again.
    if (m_parent)
        m_parent->AaGpuXmlRemoveChildren(this);
    AaGpuXmlClearChildren();
}

u32 AaGpuXmlNode::AaGpuXmlGetSize() const
{
    // Neither the indent nor the name in the end tag is counted. Name "a" with value "x" gives 9,
    // while its dump has 11 characters.
    size_t size = m_name.size() + m_value.size() + 7;
    for (const AaGpuXmlNode* child : m_children)
        size += child->AaGpuXmlGetSize();
    return u32(size);
}

void AaGpuXmlNode::dump(std::string& text, u32 indent) const
{
    text.append(indent, ' ').append("<").append(m_name);
    auto child = m_children.begin();
    // Relies on attributes coming first: one behind an element would be written as an element.
    for (; child != m_children.end() && (*child)->m_type == AA_GPU_XML_ATTRIBUTE_NODE; ++child)
        text.append(" ").append((*child)->m_name).append("=\"").append((*child)->m_value).append("\"");
    text.append(">\n");
    if (!m_value.empty())
        text.append(indent, ' ').append(m_value).append("\n");
    for (; child != m_children.end(); ++child)
        (*child)->dump(text, indent + 1);
    text.append(indent, ' ').append("</").append(m_name).append(">\n");
}

std::string AaGpuXmlNode::AaGpuXmlDumpXml(u32 indent) const
{
    std::string text;
    dump(text, indent);
    return text;
}

std::string AaGpuXmlNode::AaGpuXmlDumpXml() const
{
    if (m_type != AA_GPU_XML_ROOT_NODE)
        return {};
    std::string text = "<?xml version=\"1.0\"?>\n";
    for (const AaGpuXmlNode* child : m_children)
        child->dump(text, 1);
    return text;
}
