// The kinds of notification on the HUD. Each has a color and an icon in get_card_style. Scripts may use all, also those
// without a name here; docs/addons.md lists them.
#pragma once

#include <cstdint>

enum e_notification_kind : uint32_t
{
    notification_new_mission = 0,
    notification_player_joined = 5,
    notification_player_left = 6,
    notification_warning = 7,
    notification_reward = 9,
    notification_failure = 10,
    notification_research = 11,
    notification_kind_count
};
