// Each function reads a definition and registers it: at once for trigger id 0, else when the trigger fires.
#pragma once
#include "Element.h"

namespace AaRouteCfg {

void aaSysComRouteCfg_createLink(Element link, u32 triggerId);
void aaSysComRouteCfg_createHop(Element hop, u32 triggerId);
void aaSysComRouteCfg_createBind(Element bind, u32 triggerId);
void aaSysComRouteCfg_createRoute(Element route, u32 triggerId);
void aaSysComRouteCfg_createLMRerouting(Element rerouting, u32 triggerId);
void aaSysComRouteCfg_createUdsRoute(Element route, u32 triggerId);

} // namespace AaRouteCfg
