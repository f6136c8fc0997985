// btree_diagnostics.h
// No program's call leads here yet.
// Tools for tests and diagnosis of the tree index: a check of its weights, reports, copies. Texts
// go to the stream given, or to standard output when it is null.
#pragma once

#include <cstdio>

#include "tables/btree_index.h"

struct TsvBtrNode;

// 0 when every weight is the running sum of the counts before it, else 1 and a line about the first
// wrong one. A sound tree is reported only when verbose is set.
int ox_BtreeCheck(std::FILE* stream, const TsvBtree* tree, int verbose);
// How well the nodes are filled, and what the free lists hold.
void ox_BtreeStat(std::FILE* stream, const TsvBtree* tree);
// The subtree below a node, to standard output. The first argument is not read.
void ox_BtreePrint(std::FILE* ignored, const TsvBtrNode* node, u32 indent);

// A linear index of the same lines and free slots, for the caller to free. The tree is not empty.
void ox_BtreeToLinear(TsvLinear** linear, const TsvBtree* tree);
TsvBtree* ox_BtreeCopy(u32 tag, const TsvBtree* tree);
// Gives a tree without free slots those of another.
void ox_BtreeCopyFreeValues(TsvBtree* target, const TsvBtree* source);
// Removes all lines and free slots and keeps the memory.
void ox_BtreeEmpty(TsvBtree* tree);
