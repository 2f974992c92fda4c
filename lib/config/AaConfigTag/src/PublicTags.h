// Public tags and the thread that keeps them in step.
#pragma once

// Starts the tag thread once the process's broker part is online.
void aaPublicTagsStartWithBroker();
