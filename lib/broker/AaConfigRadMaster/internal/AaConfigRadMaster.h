// The R&D master, for the start of a CE.
#pragma once

// Starts the EU that finds out whether the master runs on this node.
void aaConfigRadMasterStart();
