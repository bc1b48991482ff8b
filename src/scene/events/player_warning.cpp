#include "scene/events/player_warning.h"

#include "network/events/interface_events.h"
#include "network/network_peer.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "scene/events/notification_kind.h"

void warn(mm_network_peer& player, const mm_string& text)
{
    player.send<c_server_to_client_event_add_hud_notification>(get_localized_text(e_text::warning), text,
                                                               notification_warning);
}
