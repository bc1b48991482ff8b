// Inventory operations shared by the request handlers.
#pragma once

#include <cstdint>

class c_pseudo_object;
class mm_network_api;
struct c_item_data;

// Sets the slot on the server immediately, so later requests in the same update see it, and notifies all peers.
void fill_slot(mm_network_api& network, c_pseudo_object& character, uint32_t slot, const c_item_data& item);
