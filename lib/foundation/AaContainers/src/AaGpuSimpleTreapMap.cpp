// A search tree by key and a heap by priority at the same time. Keys that are not greater than a node's key
// lie on its notGreater side, and no node has a higher priority than its parent.
#include "AaGpuSimpleTreapMap.h"
#include "AaAssert.h"
#include "Comparators.h"

using Node = AaGpuSimpleTreapMapNode;

// Returns the pointer that leads to the node, by reference, so that callers can redirect it
// without treating the root separately.
static Node*& linkTo(AaGpuSimpleTreapMap* handler, const Node* node)
{
    Node* parent = node->parent;
    return parent == nullptr ? handler->root : parent->greater == node ? parent->greater : parent->notGreater;
}

// Rotates a node above its parent.
static void pushUpwards(AaGpuSimpleTreapMap* handler, Node* element)
{
    AA_ASSERT(element != GLO_NULL && element->parent != GLO_NULL);
    Node* parent = element->parent;
    // Must come first, while parent->parent still names the old place in the tree.
    linkTo(handler, parent) = element;
    Node* Node::*side = parent->greater == element ? &Node::greater : &Node::notGreater;
    Node* Node::*other = parent->greater == element ? &Node::notGreater : &Node::greater;
    // The subtree on the element's inner side has keys between the two nodes, so it can move to
    // the parent without disturbing the key order.
    parent->*side = element->*other;
    if (parent->*side != nullptr)
        (parent->*side)->parent = parent;
    element->*other = parent;
    // Takes over the old grandparent before the next line overwrites that link.
    element->parent = parent->parent;
    parent->parent = element;
}

// True if a has a strictly lower priority than b. Equal priorities give false both ways, so they
// cause no rotation.
static bool below(const AaGpuSimpleTreapMap* handler, const Node* a, const Node* b)
{
    return handler->priorityComparator(a->priority, b->priority) != 0;
}

void AaGpuSimpleTreapMapInit(AaGpuSimpleTreapMap* handler, TAaGpuSimpleTreapMapComparator keyComp,
                             TAaGpuSimpleTreapMapComparator priorComp)
{
    AA_ASSERT(handler != GLO_NULL && keyComp != GLO_NULL && priorComp != GLO_NULL);
    *handler = {keyComp, priorComp, nullptr, 0};
}

// The caller sets key and priority beforehand; the links are overwritten here. Duplicate keys are
// accepted, and the result is 0 in each case.
u32 AaGpuSimpleTreapMapAdd(AaGpuSimpleTreapMap* handler, void* element)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    auto* node = static_cast<Node*>(element);
    node->greater = node->notGreater = node->parent = nullptr;
    Node** link = &handler->root;
    while (*link != nullptr) {
        node->parent = *link;
        // Equal keys turn to notGreater, so a new node is placed directly before the existing
        // nodes of the same key in key order.
        link = handler->keyComparator((*link)->key, node->key) ? &(*link)->greater : &(*link)->notGreater;
    }
    *link = node;
    // The new leaf climbs until its parent's priority is no longer lower. Rotations keep the key
    // order, so only the heap rule needs repair.
    while (node->parent != nullptr && below(handler, node->parent, node))
        pushUpwards(handler, node);
    ++handler->count;
    return 0;
}

// Walks down to the first node in ascending order whose key is not less than the wanted one, then
// checks that it is not greater either. With keys 3, 5 and 8, a search for 6 stops at 8 and
// returns nullptr. Of equal keys the one added last is found.
void* AaGpuSimpleTreapMapFind(AaGpuSimpleTreapMap* handler, const void* key)
{
    AA_ASSERT(handler != GLO_NULL && key != GLO_NULL);
    Node* found = nullptr;
    for (Node* node = handler->root; node != nullptr;) {
        if (handler->keyComparator(node->key, key)) {
            node = node->greater;
        } else {
            found = node;
            node = node->notGreater;
        }
    }
    return found != nullptr && !handler->keyComparator(key, found->key) ? found : nullptr;
}

// Returns the old priority pointer. The node rises while it beats its parent, or sinks while a
// child beats it; the loop ends when neither applies.
void* AaGpuSimpleTreapMapPriorUpdateE(AaGpuSimpleTreapMap* handler, void* element, void* priority)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    auto* node = static_cast<Node*>(element);
    void* old = node->priority;
    node->priority = priority;
    for (;;) {
        if (node->parent != nullptr && below(handler, node->parent, node)) {
            pushUpwards(handler, node);
            continue;
        }
        // Move the child of higher priority up, so that the other one stays below it.
        Node* child = node->greater;
        if (child == nullptr || (node->notGreater != nullptr && below(handler, child, node->notGreater)))
            child = node->notGreater;
        if (child == nullptr || !below(handler, node, child))
            return old;
        // Lifting the child moves the node one level down, and the loop then compares it with its
        // new children.
        pushUpwards(handler, child);
    }
}

void* AaGpuSimpleTreapMapPriorUpdate(AaGpuSimpleTreapMap* handler, const void* key, void* priority)
{
    void* element = AaGpuSimpleTreapMapFind(handler, key);
    // nullptr means an unknown key, or an old priority that was nullptr.
    return element != nullptr ? AaGpuSimpleTreapMapPriorUpdateE(handler, element, priority) : nullptr;
}

static Node* greatest(Node* node)
{
    while (node != nullptr && node->greater != nullptr)
        node = node->greater;
    return node;
}

void* AaGpuSimpleTreapMapGetFirst(AaGpuSimpleTreapMap* handler)
{
    AA_ASSERT(handler != GLO_NULL);
    return greatest(handler->root);
}

// Iteration runs from the greatest key to the smallest. level counts relative to the first node:
// one less for each step down, one more for each step up.
void* AaGpuSimpleTreapMapIteratorGet(AaGpuSimpleTreapMap* handler, AaGpuSimpleTreapMapIterator* iterator)
{
    AA_ASSERT(handler != GLO_NULL && iterator != GLO_NULL);
    Node* first = greatest(handler->root);
    *iterator = {handler, first, first, 0};
    return first;
}

void* AaGpuSimpleTreapMapIteratorNext(AaGpuSimpleTreapMapIterator* iterator)
{
    AA_ASSERT(iterator != GLO_NULL);
    Node* node = iterator->current;
    if (node == nullptr)
        return nullptr;
    // The next smaller key is the greatest one on the notGreater side, if that side exists.
    if (node->notGreater != nullptr) {
        --iterator->level;
        for (node = node->notGreater; node->greater != nullptr; node = node->greater)
            --iterator->level;
        return iterator->current = node;
    }
    // Otherwise it is the first ancestor reached from its greater side. With 5 as root above 8 and
    // 3, the order is 8, 5, 3 with the levels 0, 1, 0; after 3 the climb passes the root and
    // yields nullptr.
    while (node->parent != nullptr && node->parent->notGreater == node) {
        node = node->parent;
        ++iterator->level;
    }
    ++iterator->level;
    return iterator->current = node->parent;
}

// The element must be in this map. Its own links stay as they were, so an iterator standing on it
// has to be advanced before the removal.
void* AaGpuSimpleTreapMapRemoveE(AaGpuSimpleTreapMap* handler, void* element)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    auto* node = static_cast<Node*>(element);
    // Lifts the child of higher priority until the node has at most one child left, which can then
    // take its place without breaking the heap rule.
    while (node->greater != nullptr && node->notGreater != nullptr)
        pushUpwards(handler,
                    below(handler, node->notGreater, node->greater) ? node->greater : node->notGreater);
    Node* child = node->greater != nullptr ? node->greater : node->notGreater;
    linkTo(handler, node) = child;
    if (child != nullptr)
        child->parent = node->parent;
    --handler->count;
    return element;
}

void* AaGpuSimpleTreapMapRemove(AaGpuSimpleTreapMap* handler, const void* key)
{
    void* element = AaGpuSimpleTreapMapFind(handler, key);
    return element != nullptr ? AaGpuSimpleTreapMapRemoveE(handler, element) : nullptr;
}

// Forgets the elements without visiting them; their memory stays with the caller.
void AaGpuSimpleTreapMapPrune(AaGpuSimpleTreapMap* handler)
{
    AA_ASSERT(handler != GLO_NULL);
    handler->root = nullptr;
    handler->count = 0;
}

// The treap needs a strict less-than here: equal keys must give 0, or AaGpuSimpleTreapMapFind
// would reject its match.
u32 AaGpuSimpleTreapMapComparatorU32(const void* a, const void* b)
{
    return aaGpuLess<u32>(a, b);
}
u32 AaGpuSimpleTreapMapComparatorI32(const void* a, const void* b)
{
    return aaGpuLess<i32>(a, b);
}
u32 AaGpuSimpleTreapMapComparatorString(const void* a, const void* b)
{
    return aaGpuLessString(a, b);
}
u32 AaGpuSimpleTreapMapComparatorAddress(const void* a, const void* b)
{
    return aaGpuLessAddress(a, b);
}
