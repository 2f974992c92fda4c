// The start of the subscriptions to R&D values.
#pragma once

// Subscriptions are refused before this call.
void aaConfigRadSubscriptionsStart();
