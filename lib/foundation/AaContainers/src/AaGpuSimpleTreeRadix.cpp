// A compressed trie: a node's label is the part of the key between its parent and itself. The children of a
// node begin with different characters. Every node except the root has an element or at least two children.
#include "AaGpuSimpleTreeRadix.h"
#include "AaAssert.h"

#include <cstddef>
#include <cstring>
#include <utility>

using Tree = AaGpuSimpleTreeRadix;
using Node = AaGpuSimpleTreeRadixNode;
using Link = SAaGpuSimpleLinkedListElement;

static_assert(sizeof(Node) == 64);

static Node* nodeOf(const Link* siblings)
{
    return reinterpret_cast<Node*>(reinterpret_cast<uintptr_t>(siblings) - offsetof(Node, siblings));
}

static const char* keyOf(const void* element)
{
    return *static_cast<const char* const*>(element);
}

static Node* firstChild(const Node* node)
{
    return AaGpuSimpleLinkedListIsEmpty(&node->children) ? nullptr : nodeOf(node->children.next);
}

static Node* nextSibling(const Node* node)
{
    return node->siblings.next == &node->parent->children ? nullptr : nodeOf(node->siblings.next);
}

static Node* findChild(const Node* node, char first)
{
    for (const Link* link = node->children.next; link != &node->children; link = link->next)
        if (nodeOf(link)->first == u8(first))
            return nodeOf(link);
    return nullptr;
}

static size_t commonLength(const char* a, const char* b)
{
    size_t length = 0;
    while (a[length] != '\0' && a[length] == b[length])
        ++length;
    return length;
}

// Joins two strings in new memory.
static char* merge(const Tree* handler, const char* src1, const char* src2)
{
    const size_t length1 = strlen(src1), size2 = strlen(src2) + 1;
    auto* dst = static_cast<char*>(handler->allocator(handler->context, length1 + size2));
    AA_ASSERT(dst != GLO_NULL);
    memcpy(dst, src1, length1);
    memcpy(dst + length1, src2, size2);
    return dst;
}

static void setLabel(Tree* handler, Node* node, char* label)
{
    if (node->label != nullptr)
        handler->deallocator(handler->context, node->label);
    node->label = label;
    node->first = u8(label[0]);
}

static Node* createNode(Tree* handler, Node* parent, const char* label, void* element)
{
    auto* sub = static_cast<Node*>(handler->allocator(handler->context, sizeof(Node)));
    AA_ASSERT(parent != GLO_NULL && sub != GLO_NULL);
    *sub = {};
    setLabel(handler, sub, merge(handler, label, ""));
    sub->element = element;
    sub->parent = parent;
    AaGpuSimpleLinkedListInit(&sub->children);
    AaGpuSimpleLinkedListAddAfter(&parent->children, &sub->siblings);
    return sub;
}

static void freeNode(Tree* handler, Node* sub)
{
    AaGpuSimpleLinkedListRemove(&sub->siblings);
    handler->deallocator(handler->context, sub->label);
    handler->deallocator(handler->context, sub);
}

static void moveChildren(Node* from, Node* to)
{
    while (Node* child = firstChild(from)) {
        AaGpuSimpleLinkedListRemove(&child->siblings);
        AaGpuSimpleLinkedListAddBefore(&to->children, &child->siblings);
        child->parent = to;
    }
}

void AaGpuSimpleTreeRadixInit(Tree* handler, TAaGpuSimpleTreeRadixAllocator allocator,
                              TAaGpuSimpleTreeRadixDeallocator unallocator, void* context)
{
    AA_ASSERT(handler != GLO_NULL && allocator != GLO_NULL && unallocator != GLO_NULL);
    *handler = {};
    handler->allocator = allocator;
    handler->deallocator = unallocator;
    handler->context = context;
    AaGpuSimpleLinkedListInit(&handler->root.siblings);
    AaGpuSimpleLinkedListInit(&handler->root.children);
}

// Splits a label: the node keeps the first length characters, and a new child gets the rest, the element and
// the children.
static void split(Tree* handler, Node* node, size_t length)
{
    Node rest = {};
    AaGpuSimpleLinkedListInit(&rest.children);
    moveChildren(node, &rest);
    Node* child = createNode(handler, node, node->label + length, std::exchange(node->element, nullptr));
    moveChildren(&rest, child);
    node->label[length] = '\0';
}

void* AaGpuSimpleTreeRadixAdd(Tree* handler, void* element)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    const char* src = keyOf(element);
    AA_ASSERT(src != GLO_NULL);
    ++handler->count;
    Node* node = &handler->root;
    while (*src != '\0') {
        Node* child = findChild(node, *src);
        if (child == nullptr) {
            createNode(handler, node, src, element);
            return nullptr;
        }
        const size_t common = commonLength(child->label, src);
        if (child->label[common] != '\0')
            split(handler, child, common);
        src += common;
        node = child;
    }
    return std::exchange(node->element, element);
}

// Returns the node at which the key ends. With prefix, the node's label may be longer than the key.
static Node* findNode(Tree* handler, const char* key, bool prefix)
{
    Node* node = &handler->root;
    while (*key != '\0') {
        node = findChild(node, *key);
        if (node == nullptr)
            return nullptr;
        const size_t common = commonLength(node->label, key);
        if (node->label[common] != '\0')
            return prefix && key[common] == '\0' ? node : nullptr;
        key += common;
    }
    return node;
}

void* AaGpuSimpleTreeRadixFind(Tree* handler, const char* key)
{
    AA_ASSERT(handler != GLO_NULL && key != GLO_NULL);
    const Node* node = findNode(handler, key, false);
    return node != nullptr ? node->element : nullptr;
}

// Removes a node that has neither an element nor several children: an only child is merged into it.
static void tidy(Tree* handler, Node* node)
{
    if (node == &handler->root || node->element != nullptr)
        return;
    Node* child = firstChild(node);
    if (child == nullptr) {
        Node* parent = node->parent;
        freeNode(handler, node);
        tidy(handler, parent);
    } else if (nextSibling(child) == nullptr) {
        setLabel(handler, node, merge(handler, node->label, child->label));
        node->element = child->element;
        Node rest = {};
        AaGpuSimpleLinkedListInit(&rest.children);
        moveChildren(child, &rest);
        freeNode(handler, child);
        moveChildren(&rest, node);
    }
}

void* AaGpuSimpleTreeRadixRemove(Tree* handler, const char* key)
{
    AA_ASSERT(handler != GLO_NULL && key != GLO_NULL);
    Node* node = findNode(handler, key, false);
    if (node == nullptr || node->element == nullptr)
        return nullptr;
    void* element = std::exchange(node->element, nullptr);
    --handler->count;
    tidy(handler, node);
    return element;
}

void* AaGpuSimpleTreeRadixRemoveE(Tree* handler, void* element)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    return AaGpuSimpleTreeRadixRemove(handler, keyOf(element));
}

void* AaGpuSimpleTreeRadixMove(Tree* from, Tree* to, const char* key)
{
    void* element = AaGpuSimpleTreeRadixRemove(from, key);
    if (element != nullptr)
        AaGpuSimpleTreeRadixAdd(to, element);
    return element;
}

static Node* firstLeaf(Node* node)
{
    while (Node* child = firstChild(node))
        node = child;
    return node;
}

void* AaGpuSimpleTreeRadixGetFirst(Tree* handler)
{
    AA_ASSERT(handler != GLO_NULL);
    return firstLeaf(&handler->root)->element;
}

// Children come before their parent, so the start node's element comes last.
static void* begin(Tree* handler, AaGpuSimpleTreeRadixIterator* iterator, Node* start)
{
    *iterator = {handler, start, nullptr, 0};
    if (start == nullptr)
        return nullptr;
    iterator->current = firstLeaf(start);
    return iterator->current->element;
}

void* AaGpuSimpleTreeRadixIteratorGet(Tree* handler, AaGpuSimpleTreeRadixIterator* iterator)
{
    AA_ASSERT(handler != GLO_NULL && iterator != GLO_NULL);
    return begin(handler, iterator, &handler->root);
}

void* AaGpuSimpleTreeRadixPrefixIteratorGet(Tree* handler, const char* prefix,
                                            AaGpuSimpleTreeRadixIterator* iterator)
{
    AA_ASSERT(handler != GLO_NULL && prefix != GLO_NULL && iterator != GLO_NULL);
    return begin(handler, iterator, findNode(handler, prefix, true));
}

void* AaGpuSimpleTreeRadixIteratorNext(AaGpuSimpleTreeRadixIterator* iterator)
{
    AA_ASSERT(iterator != GLO_NULL);
    while (iterator->current != nullptr && iterator->current != iterator->start) {
        Node* sibling = nextSibling(iterator->current);
        iterator->current = sibling != nullptr ? firstLeaf(sibling) : iterator->current->parent;
        if (iterator->current->element != nullptr)
            return iterator->current->element;
    }
    iterator->current = nullptr;
    return nullptr;
}
