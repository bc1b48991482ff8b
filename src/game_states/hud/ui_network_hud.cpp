#include "game_states/hud/ui_network_hud.h"

#include "game_states/hud/hud_style.h"
#include "network/network_api.h"
#include "platform/platform_api.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "render/base/camera.h"
#include "render/base/ui/bitmap_font.h"
#include "ui/widgets/containers/ui_element_scroll_container.h"
#include "ui/widgets/display/ui_element_pictures.h"
#include "ui/widgets/display/ui_element_shapes.h"

class c_ui_network_hud::name_plate final : public c_ui_element_composite_ext
{
public:
    explicit name_plate(const mm_string& name) : c_ui_element_composite_ext({}, {}, e_ui_anchor::centre), name(name) {}

    void init(mm_ui_draw_context& ui) override
    {
        using enum e_ui_anchor;
        background = &add<c_ui_element_capsule>(ui, {}, size, centre, ui_color::none);
        text = &add<c_ui_element_text>(ui, {}, {2.5f, ui_size::button}, centre, escape_style_tags(name),
                                       ui_look::plain(centre));
        icon = &add<c_ui_element_icon>(ui, {}, ui_size::button, left, "network", ui_color::light, ui_color::light,
                                       e_circle_style::outline);
        is_visible = false;
    }

    // The plate shrinks and fades as `fade` goes from 1 to 0.
    void apply_fade(mm_ui_draw_context& ui, float fade, bool is_highlighted)
    {
        const float scale = 0.2f + 0.8f * fade, padding = scale * 0.05f;
        if (const float text_scale = scale * 0.0005f; text->look.scale != text_scale)
        {
            text->look.scale = text_scale;
            text->update_layout(ui);
        }
        size.y = text->geometry.total_height;
        size.x = text->get_text_width() + padding + size.y;
        text->position.x = size.y / 2;
        icon->set_size(ui, {size.y, size.y});
        background->set_size(ui, size + mm_vec2{padding, padding} * 0.5f);
        background->color = is_highlighted ? mm_color8{0, 240, 0, 100} : mm_color8{0, 0, 0, 100};
        const auto opacity = static_cast<uint8_t>(fade * 255);
        set_all_visible(ui, opacity, {text, icon});
        background->set_visible(ui, combine_opacities(opacity, opacity));
    }

private:
    const mm_string name;
    c_ui_element_shape *background = nullptr, *icon = nullptr;
    c_ui_element_text* text = nullptr;
};

void c_ui_network_hud::add_name_plate(mm_ui_draw_context& ui, const mm_string& name, uint16_t peer_id)
{
    remove_name_plate(ui, peer_id);
    plates[peer_id] = &add_child(ui, std::make_unique<name_plate>(name));
}

void c_ui_network_hud::remove_name_plate(mm_ui_draw_context& ui, uint16_t peer_id)
{
    if (const auto removed = plates.extract(peer_id))
        remove_child(ui, *removed.mapped());
}

void c_ui_network_hud::hide_name_plates()
{
    for (const auto& [peer_id, plate] : plates)
        plate->is_visible = false;
}

void c_ui_network_hud::place_name_plate(mm_ui_draw_context& ui, uint16_t peer_id, const mm_vec3d& position,
                                        bool is_highlighted, const mm_camera& camera)
{
    constexpr double max_distance = 75;
    const auto found = plates.find(peer_id);
    if (found == plates.end())
        return;
    name_plate& plate = *found->second;
    const mm_vec3d offset = position - camera.transform.columns[3].xyz;
    const double distance = vec3d_length(offset);
    plate.is_visible = distance < max_distance && vec3d_dot(offset, camera.transform.columns[2].xyz) > 0;
    if (!plate.is_visible)
        return;
    plate.apply_fade(ui, static_cast<float>(1 - distance / max_distance), is_highlighted);
    const mm_vec2 point = camera.project_to_screen(position);
    const float aspect = ui.platform.aspect_ratio;
    plate.position = aspect > 1 ? mm_vec2{point.x * aspect, point.y} : mm_vec2{point.x, point.y / aspect};
    plate.position.y += plate.size.y;
}

class c_ui_network_player_list::player_listing final : public c_ui_element_composite_ext
{
public:
    player_listing(float width, const mm_string& name, uint16_t peer_id)
        : c_ui_element_composite_ext({}, {width, ui_size::row}, e_ui_anchor::top_left), name(name), peer_id(peer_id)
    {
    }

    void init(mm_ui_draw_context& ui) override
    {
        using enum e_ui_anchor;
        constexpr float name_width = 0.49f, name_end = ui_size::row + name_width;
        const float column = (size.x - name_end) / 4;
        const auto add_text = [&](float x, float width, const mm_string& text, const c_ui_text_look& look) {
            return &add<c_ui_element_text>(ui, {x, 0}, {width, ui_size::row}, top_left, text, look);
        };
        const c_ui_text_look dim = ui_look::plain(left, ui_color::muted);
        add_text(0, ui_size::row, mm_string::from_int(peer_id, "%u"), ui_look::plain(left, ui_color::light_blue));
        auto* const name_text = add_text(ui_size::row, name_width, escape_style_tags(name), ui_look::wrapped(left));
        size.y = std::max(size.y, name_text->size.y);
        name_text->position.y = (name_text->size.y - size.y) / 2;
        lag = add_text(name_end, column, "0(+0)", dim);
        latency = add_text(name_end + column, 1.25f * column, "0", dim);
        state = add_text(name_end + 2.25f * column, 1.75f * column, "", dim);
    }

    void refresh(mm_ui_draw_context& ui, const mm_network_peer_info& player)
    {
        const float slowness = std::clamp((static_cast<float>(player.round_trip_ms) - 20) / 180, 0.0f, 1.0f);
        latency->set_text(ui, mm_string::from_int(static_cast<int32_t>(player.round_trip_ms), "%ums"));
        latency->set_color(ui, color8_from_hsv((1 - slowness) * 0.33f, 1, 1));
        const uint32_t waiting_updates = player.statistics[1];
        lag->set_text(ui, mm_string::from_int(static_cast<int32_t>(waiting_updates), "%+df"));
        state->set_text(ui, waiting_updates < 5 ? "synced" : waiting_updates < 10 ? "slow" : "desynced");
        state->set_color(ui, color8_from_hsv(waiting_updates < 5 ? 0.33f : waiting_updates < 10 ? 0.2f : 0.1f, 1, 1));
    }

private:
    const mm_string name;
    const uint16_t peer_id;
    c_ui_element_text *lag = nullptr, *latency = nullptr, *state = nullptr;
};

void c_ui_network_player_list::init(mm_ui_draw_context& ui)
{
    using enum e_ui_anchor;
    add<c_ui_element_rounded_rectangle>(ui, {}, size + mm_vec2{0.1f, 0.1f}, centre, ui_color::backdrop);
    heading = &add<c_ui_element_text>(ui, {0.1f, 0}, {size.x, ui_size::row}, top_left, "SERVER", ui_look::title);
    add<c_ui_element_icon>(ui, {}, ui_size::row, top_left, "network", ui_color::orange, ui_color::orange,
                           e_circle_style::outline);
    add<c_ui_element_rectangle>(ui, {0, -0.1f}, {size.x, ui_size::line}, top_left, ui_color::faint);
    rows = &add<c_ui_element_scroll_container>(ui, {0, -0.175f}, {size.x, size.y - 0.175f}, top_left, 0.0125f);
}

void c_ui_network_player_list::add_listing(mm_ui_draw_context& ui, const mm_string& name, uint16_t peer_id)
{
    remove_listing(ui, peer_id);
    listings[peer_id] = &rows->add_content(ui, std::make_unique<player_listing>(rows->size.x, name, peer_id));
}

void c_ui_network_player_list::remove_listing(mm_ui_draw_context& ui, uint16_t peer_id)
{
    if (const auto removed = listings.extract(peer_id))
        rows->remove_content(ui, *removed.mapped());
}

void c_ui_network_player_list::refresh(mm_ui_draw_context& ui, mm_network_api& network, int32_t ticks_per_second)
{
    heading->set_text(
        ui, get_localized_text_arg(e_text::server_ticks_per_second, mm_string::from_int(ticks_per_second, "%u")));
    for (const auto& [peer_id, listing] : listings)
    {
        if (const mm_network_peer_info* const player = network.find_player(peer_id))
            listing->refresh(ui, *player);
    }
}
