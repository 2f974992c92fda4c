#pragma once

bool aaStartupEeIsStopped();
bool aaStartupIsForked(); // true in a forked child without exec; the services belong to its parent
