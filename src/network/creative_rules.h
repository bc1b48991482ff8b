// The game rules that players can change from the creative menu, as one record.
#pragma once

#include <string>

#include "network/creative_menu_settings.h"
#include "network/events/event.h"

class mm_network_api;

c_creative_menu_settings get_creative_menu_settings();
void set_creative_menu_settings(const c_creative_menu_settings& settings);
// Returns the rules that the settings would change, as attributes of server_config.xml, or an empty string.
std::string describe_rule_changes(const c_creative_menu_settings& settings);

// Sends the rules that only scripts and the host can change. The server has applied them already.
void queue_unlisted_rules(c_event_list& events);
void send_unlisted_rules(const mm_network_api& network);
