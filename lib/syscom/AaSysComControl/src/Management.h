#pragma once

// Answers a management request. Returns false for any other message.
bool controlAnswer(const void* request);
