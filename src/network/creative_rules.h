// The game rules that players can change from the creative menu, as one record.
#pragma once

#include "network/creative_menu_settings.h"

c_creative_menu_settings get_creative_menu_settings();
void set_creative_menu_settings(const c_creative_menu_settings& settings);
