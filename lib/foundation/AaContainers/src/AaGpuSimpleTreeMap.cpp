// A red-black tree whose sentinel stands for every empty child and for the root's parent. The same code
// handles both sides of a node: a Side is a pointer to the member "greater" or "notGreater".
#include "AaGpuSimpleTreeMap.h"
#include "AaAssert.h"
#include "Comparators.h"

#include <utility>

using Map = AaGpuSimpleTreeMap;
using Node = AaGpuSimpleTreeMapNode;
using Side = Node* Node::*;

static constexpr u32 colourBlack = 1, colourRed = 2;

static Side otherSide(Side side)
{
    return side == &Node::greater ? &Node::notGreater : &Node::greater;
}
// The node must not be the root, because the sentinel above it does not link back to it.
static Side sideOf(const Node* node)
{
    return node->parent->greater == node ? &Node::greater : &Node::notGreater;
}

// Changes only the link from above; the children of both nodes are left to the caller.
static void replace(Map* map, const Node* node, Node* with)
{
    if (node->parent == &map->sentinel)
        map->root = with;
    else
        node->parent->*sideOf(node) = with;
    with->parent = node->parent; // set for the sentinel too, because a removal needs it
}

// Moves the node down to the given side; its child on the other side takes its place.
static void rotateDown(Map* map, Node* node, Side side)
{
    const Side other = otherSide(side);
    Node* child = node->*other;
    node->*other = child->*side;
    // The sentinel's parent must survive a rotation, since a removal may be working from it.
    if (node->*other != &map->sentinel)
        (node->*other)->parent = node;
    replace(map, node, child);
    child->*side = node;
    node->parent = child;
}

// The node moves to its child's notGreater side and its greater child rises.
void AaGpuSimpleTreeMapRotateLeft(Map* map, Node* node)
{
    rotateDown(map, node, &Node::notGreater);
}
void AaGpuSimpleTreeMapRotateRight(Map* map, Node* node)
{
    rotateDown(map, node, &Node::greater);
}

void AaGpuSimpleTreeMapInit(Map* handler, TAaGpuSimpleTreeMapComparator comparator)
{
    AA_ASSERT(handler != GLO_NULL && comparator != GLO_NULL);
    handler->comparator = comparator;
    AaGpuSimpleTreeMapPrune(handler);
}

// Also builds the empty tree for AaGpuSimpleTreeMapInit. The comparator stays and the elements are
// not visited. The sentinel lies inside the map and links to itself, so a map in use must not be
// copied or moved to another address.
void AaGpuSimpleTreeMapPrune(Map* handler)
{
    AA_ASSERT(handler != GLO_NULL);
    Node* sentinel = &handler->sentinel;
    *sentinel = {sentinel, sentinel, sentinel, colourBlack, nullptr};
    handler->root = sentinel;
    handler->count = 0;
}

// Repairs a red node under a red parent, the one rule an insertion can break. Adding 1, 2, 3 in
// turn puts red 3 under red 2; rotating 1 down leaves black 2 above red 1 and 3.
static void balanceAdded(Map* map, Node* node)
{
    // The sentinel is black, so the loop stops at the root. A red parent is not the root, so its
    // grandparent is a real node.
    while (node->parent->colour == colourRed) {
        Node* parent = node->parent;
        Node* grandparent = parent->parent;
        const Side side = sideOf(parent);
        Node* uncle = grandparent->*otherSide(side);
        // With a red uncle, recolouring is enough: the black count on each path stays the same,
        // and the conflict can only reappear two levels up.
        if (uncle->colour == colourRed) {
            parent->colour = uncle->colour = colourBlack;
            grandparent->colour = colourRed;
            node = grandparent;
            continue;
        }
        // A node on the inner side is first rotated into line with parent and grandparent. The
        // swap makes parent name the upper of the two again.
        if (sideOf(node) != side) {
            rotateDown(map, parent, side);
            std::swap(node, parent);
        }
        parent->colour = colourBlack;
        grandparent->colour = colourRed;
        rotateDown(map, grandparent, otherSide(side));
    }
    // Recolouring may have made the root red, and the first node of a tree is added red.
    map->root->colour = colourBlack;
}

u32 AaGpuSimpleTreeMapAdd(Map* handler, void* element)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    auto* node = static_cast<Node*>(element);
    Node* sentinel = &handler->sentinel;
    Node* parent = sentinel;
    Node** link = &handler->root;
    while (*link != sentinel) {
        parent = *link;
        // Equal keys go to notGreater, so duplicates are kept side by side in key order.
        link = handler->comparator(parent->key, node->key) ? &parent->greater : &parent->notGreater;
    }
    node->greater = node->notGreater = sentinel;
    node->parent = parent;
    // A red node leaves the number of black nodes on each path unchanged, so only its colour
    // against the parent's needs checking.
    node->colour = colourRed;
    *link = node;
    balanceAdded(handler, node);
    ++handler->count;
    return 0;
}

// Remembers the last node whose key was not less than the wanted one and goes on towards smaller
// keys. The final reversed comparison turns this lower bound into an exact match. The newest of
// equal keys is returned.
void* AaGpuSimpleTreeMapFind(Map* handler, const void* key)
{
    AA_ASSERT(handler != GLO_NULL);
    AA_ASSERT(key != GLO_NULL);
    Node* found = nullptr;
    for (Node* node = handler->root; node != &handler->sentinel;) {
        if (handler->comparator(node->key, key)) {
            node = node->greater;
        } else {
            found = node;
            node = node->notGreater;
        }
    }
    return found != nullptr && !handler->comparator(key, found->key) ? found : nullptr;
}

// node must not be the sentinel, which would be returned itself.
static Node* greatest(const Map* map, Node* node)
{
    while (node->greater != &map->sentinel)
        node = node->greater;
    return node;
}

void* AaGpuSimpleTreeMapGetFirst(Map* handler)
{
    AA_ASSERT(handler != GLO_NULL);
    return handler->root != &handler->sentinel ? greatest(handler, handler->root) : nullptr;
}

void* AaGpuSimpleTreeMapIteratorGet(Map* handler, AaGpuSimpleTreeMapIterator* iterator)
{
    AA_ASSERT(iterator != GLO_NULL);
    auto* first = static_cast<Node*>(AaGpuSimpleTreeMapGetFirst(handler));
    *iterator = {handler, first, first, 0};
    return first;
}

// Steps to the next smaller key, or to nullptr after the smallest. Removing the current element
// relinks its neighbours, so advance first.
void* AaGpuSimpleTreeMapIteratorNext(AaGpuSimpleTreeMapIterator* iterator)
{
    AA_ASSERT(iterator != GLO_NULL);
    Node* node = iterator->current;
    if (node == nullptr)
        return nullptr;
    const Node* sentinel = &iterator->map->sentinel;
    if (node->notGreater != sentinel) {
        --iterator->level;
        for (node = node->notGreater; node->greater != sentinel; node = node->greater)
            --iterator->level;
        return iterator->current = node;
    }
    while (node->parent != sentinel && node->parent->notGreater == node) {
        node = node->parent;
        ++iterator->level;
    }
    ++iterator->level;
    // The sentinel above the root must not reach the caller as an element.
    return iterator->current = node->parent != sentinel ? node->parent : nullptr;
}

u32 AaGpuSimpleTreeMapIteratorHasNext(const AaGpuSimpleTreeMapIterator* iterator)
{
    AA_ASSERT(iterator != GLO_NULL);
    // Steps a copy, so the caller's iterator keeps its place.
    AaGpuSimpleTreeMapIterator ahead = *iterator;
    return AaGpuSimpleTreeMapIteratorNext(&ahead) != nullptr;
}

// Restores the balance when node's side of the tree has one black node less than the other side.
static void balanceRemoved(Map* map, Node* node)
{
    // A red node ends the loop, because painting it black below supplies the missing black node.
    while (node != map->root && node->colour == colourBlack) {
        // node may be the sentinel, whose parent was set by the removal. The sibling is a real
        // node, as its side has more black nodes, so sideOf() can tell the two sides apart.
        const Side side = sideOf(node), other = otherSide(side);
        Node* parent = node->parent;
        Node* sibling = parent->*other;
        // Rotating a red sibling up gives node a black sibling without changing any black count,
        // which leads to one of the cases below.
        if (sibling->colour == colourRed) {
            sibling->colour = colourBlack;
            parent->colour = colourRed;
            rotateDown(map, parent, side);
            sibling = parent->*other;
        }
        // Painting the sibling red takes one black node from its side too. Both sides now match,
        // but the whole subtree is one short, so the parent is next.
        if ((sibling->*side)->colour == colourBlack && (sibling->*other)->colour == colourBlack) {
            sibling->colour = colourRed;
            node = parent;
            continue;
        }
        // Only the sibling's inner child is red: rotate it up, so that the red node lies on the
        // outer side as the last step needs.
        if ((sibling->*other)->colour == colourBlack) {
            (sibling->*side)->colour = colourBlack;
            sibling->colour = colourRed;
            rotateDown(map, sibling, other);
            sibling = parent->*other;
        }
        // The rotation puts one more black node above node's side, while the repainted outer child
        // makes up for the sibling on the other. Setting node to the root ends the loop.
        sibling->colour = parent->colour;
        parent->colour = (sibling->*other)->colour = colourBlack;
        rotateDown(map, parent, side);
        node = map->root;
    }
    node->colour = colourBlack;
}

void* AaGpuSimpleTreeMapRemoveE(Map* handler, void* element)
{
    AA_ASSERT(handler != GLO_NULL && element != GLO_NULL);
    auto* node = static_cast<Node*>(element);
    Node* sentinel = &handler->sentinel;
    // Holds the colour that disappears from its place in the tree, which is the heir's if the node
    // has two children.
    u32 removedColour = node->colour;
    Node* moved;
    if (node->greater == sentinel || node->notGreater == sentinel) {
        // May be the sentinel; replace() then records in it where the repair has to start.
        moved = node->greater == sentinel ? node->notGreater : node->greater;
        replace(handler, node, moved);
    } else {
        // The next smaller node takes this node's place.
        Node* heir = greatest(handler, node->notGreater);
        removedColour = heir->colour;
        // The heir is the greatest of its side, so it can only have a notGreater child.
        moved = heir->notGreater;
        if (heir->parent == node) {
            // Looks redundant for a real child, but the sentinel needs it for balanceRemoved().
            moved->parent = heir;
        } else {
            replace(handler, heir, moved);
            heir->notGreater = node->notGreater;
            heir->notGreater->parent = heir;
        }
        // The heir itself is relinked rather than its key copied, because the nodes are the
        // caller's elements. It takes the node's colour, so a black node can be missing only where
        // the heir was.
        replace(handler, node, heir);
        heir->greater = node->greater;
        heir->greater->parent = heir;
        heir->colour = node->colour;
    }
    // Removing a red node shortens no path. In black 2 above red 1 and 3, removing 2 makes 1 the
    // black root with no repair.
    if (removedColour == colourBlack)
        balanceRemoved(handler, moved);
    // Undoes the temporary parent used during the removal.
    sentinel->parent = sentinel;
    --handler->count;
    return element;
}

void* AaGpuSimpleTreeMapRemove(Map* handler, const void* key)
{
    void* element = AaGpuSimpleTreeMapFind(handler, key);
    return element != nullptr ? AaGpuSimpleTreeMapRemoveE(handler, element) : nullptr;
}

// Relinks the element without allocating. The target map orders it by its own comparator; nullptr
// means that the key was not found and the target is unchanged.
void* AaGpuSimpleTreeMapMove(Map* from, Map* to, const void* key)
{
    void* element = AaGpuSimpleTreeMapRemove(from, key);
    if (element != nullptr)
        AaGpuSimpleTreeMapAdd(to, element);
    return element;
}

// As in the treap, the result must be non-zero only if a comes strictly before b.
u32 AaGpuSimpleTreeMapComparatorU32(const void* a, const void* b)
{
    return aaGpuLess<u32>(a, b);
}
u32 AaGpuSimpleTreeMapComparatorI32(const void* a, const void* b)
{
    return aaGpuLess<i32>(a, b);
}
u32 AaGpuSimpleTreeMapComparatorString(const void* a, const void* b)
{
    return aaGpuLessString(a, b);
}
u32 AaGpuSimpleTreeMapComparatorAddress(const void* a, const void* b)
{
    return aaGpuLessAddress(a, b);
}
