// The start of the R&D master in a CE.
#pragma once

// Starts the EU that finds out whether the master runs on this node.
void aaConfigRadMasterStart();
