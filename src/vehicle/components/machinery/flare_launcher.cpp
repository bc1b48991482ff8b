#include "vehicle/components/machinery/flare_launcher.h"

#include "foundation/io/archive.h"
#include "network/network_api.h"
#include "network/requests/equipment_requests.h"
#include "platform/role.h"
#include "platform/text/localization.h"
#include "platform/text/text_ids.h"
#include "serialisation/vehicle_serialize_context.h"
#include "vehicle/components/propulsion/component_support.h"
#include "vehicle/framework/component_tick.h"
#include "world_objects/weapons/projectiles.h"

static constexpr struct
{
    const char* name;
    mm_color8 color;
} flare_colors[] = {{"Red", {255, 0, 0, 255}},
                    {"Green", {0, 255, 0, 255}},
                    {"Blue", {0, 0, 255, 255}},
                    {"Yellow", {255, 255, 0, 255}},
                    {"White", {255, 255, 255, 255}}};

void c_scene_vehicle_component_flare_launcher::serialize(mm_archive& archive,
                                                         const c_vehicle_serialize_context& context)
{
    c_machinery_component::serialize(archive, context);
    if (context.has_flag(context.design))
    {
        archive.serialize("flare_type", flare_type);
        archive.serialize("flare_color", flare_color);
    }
    if (context.has_flag(context.running))
        archive.serialize("is_used", is_used);
}

void c_scene_vehicle_component_flare_launcher::build_property_panel(c_property_rows& rows)
{
    c_machinery_component::build_property_panel(rows);
    rows.add_selector(get_localized_text(e_text::type), &flare_type,
                      {{flare, get_localized_text(e_text::flare)}, {chaff, "Chaff"}});
    std::vector<c_property_option> colors;
    for (const auto& choice : flare_colors)
        colors.emplace_back(colors.size(), choice.name);
    rows.add_dropdown(get_localized_text(e_text::color), &flare_color, std::move(colors));
}

mm_string c_scene_vehicle_component_flare_launcher::get_tooltip_text(const mm_vec3& point, uint32_t detail) const
{
    mm_string text = c_machinery_component::get_tooltip_text(point, detail);
    if (is_used)
        propulsion::append_fault(text, "Used up");
    return text;
}

auto c_scene_vehicle_component_flare_launcher::list_required_links() const -> std::vector<required_link>
{
    if (bool_inputs.empty())
        return {};
    return {{&bool_inputs[0], "Missing On/Off"}};
}

void c_scene_vehicle_component_flare_launcher::update(const c_component_tick& context)
{
    constexpr float launch_speed = 50; // m/s
    constexpr uint32_t weight = 8;     // each flare is an object that the players see
    if (is_used || !read_bool(0) || get_condition() == 0 ||
        (g_is_server && !context.projectiles.take_shot(context.tick, context.owner_key, weight)))
        return;
    is_used = true;
    if (!g_is_server)
        return;
    c_client_to_server_request_launch_flare request;
    request.position = get_world_position() + vec3d_init_from_vec3(get_world_up() * 0.5f);
    request.velocity = get_world_up() * launch_speed + propulsion::velocity_at(context.body_object, request.position);
    request.flare_color =
        std::bit_cast<int32_t>(flare_colors[flare_color < std::size(flare_colors) ? flare_color : 0].color);
    request.flare = true;
    request.special_kind = flare_type == chaff;
    request.vehicle_id = context.vehicle_id;
    send_record<c_client_to_server_request_launch_flare>(context.network.requests, std::move(request));
}
