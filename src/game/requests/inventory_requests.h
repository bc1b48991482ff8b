// Inventory operations shared by the request handlers.
#pragma once

#include <cstdint>

class c_pseudo_object;
struct c_item_data;
struct c_session;

// Sets the slot on the server immediately, so later requests see it, and notifies the clients.
void fill_slot(const c_session& session, const c_pseudo_object& character, uint32_t slot, const c_item_data& item,
               bool plays_sound = true);
