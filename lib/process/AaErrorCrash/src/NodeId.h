// Until the own node id is known the core pattern and the cores' folder carry 0. The tag's observer may do
// nothing but note that it came; the message EU then does the work again.
#pragma once

void aaErrorAwaitNodeId();
bool aaErrorNodeIdAwaited(); // until aaErrorNodeIdCame told it
bool aaErrorNodeIdCame(); // once
