#pragma once

bool aaStartupEeIsStopped();
bool aaStartupIsForked(); // a child that goes on without exec: the services are its parent's
