#pragma once

// Answers a management request; false when its id is none of them.
bool controlAnswer(const void* request);
