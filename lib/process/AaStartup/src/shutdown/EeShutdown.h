#pragma once

bool aaStartupEeIsStopped();
