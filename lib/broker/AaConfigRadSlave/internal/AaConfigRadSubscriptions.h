// Subscriptions of addresses to R&D values, for the start of a process.
#pragma once

// They are taken from here on.
void aaConfigRadSubscriptionsStart();
