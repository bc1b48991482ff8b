// The other players: name plates above their characters, and the list of everyone's connection.
#pragma once

#include <map>

#include "foundation/string.h"
#include "ui/widgets/ui_element_composite_ext.h"

class c_ui_element_scroll_container;
class c_ui_element_text;
class mm_camera;
class mm_network_api;

class c_ui_network_hud final : public c_ui_element_composite_ext
{
public:
    c_ui_network_hud() : c_ui_element_composite_ext({}, {}, e_ui_anchor::centre) {}

    void add_name_plate(mm_ui_draw_context& ui, const mm_string& name, uint16_t peer_id);
    void remove_name_plate(mm_ui_draw_context& ui, uint16_t peer_id);
    void hide_name_plates();
    // Shows the peer's plate above a character's position, unless that is behind the camera.
    void place_name_plate(mm_ui_draw_context& ui, uint16_t peer_id, const mm_vec3d& position, bool is_highlighted,
                          const mm_camera& camera);

private:
    class name_plate;

    std::map<uint16_t, name_plate*> plates;
};

class c_ui_network_player_list final : public c_ui_element_composite_ext
{
public:
    c_ui_network_player_list() : c_ui_element_composite_ext({}, {1.2f, 1.2f}, e_ui_anchor::centre) {}

    void add_listing(mm_ui_draw_context& ui, const mm_string& name, uint16_t peer_id);
    void remove_listing(mm_ui_draw_context& ui, uint16_t peer_id);
    void refresh(mm_ui_draw_context& ui, mm_network_api& network, int32_t ticks_per_second);

    void init(mm_ui_draw_context& ui) override;

    c_ui_element_scroll_container* rows = nullptr;

private:
    class player_listing;

    c_ui_element_text* heading = nullptr;
    std::map<uint16_t, player_listing*> listings;
};
