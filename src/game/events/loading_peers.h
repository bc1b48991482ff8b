// Players who are still loading vehicles ignore events about their components. These send what else such an event
// changes. On a client they do nothing.
#pragma once

#include <cstdint>

class c_pseudo_object;
class mm_network_api;
struct c_session;

void resend_slot_to_loading_peers(mm_network_api& network, const c_pseudo_object& character, uint32_t slot);
void resend_ropes_to_loading_peers(const c_session& session);
