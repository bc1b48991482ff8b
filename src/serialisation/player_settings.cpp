#include "serialisation/player_settings.h"

#include "foundation/io/archive.h"
#include "foundation/io/file_system.h"
#include "foundation/log.h"
#include "foundation/math/values.h"
#include "platform/application_data.h"
#include "platform/input/input_action.h"
#include "serialisation/characters/character_visual_data.h"

namespace
{
// Replaces a number that names no option, such as one from a newer version.
template <class option> void limit_option(option& value, uint32_t count, option fallback)
{
    if (static_cast<uint32_t>(value) >= count)
        value = fallback;
}

void serialize_user(mm_archive& archive, c_user_settings& user)
{
    constexpr const char* volume_names[volume_count] = {"volume_master", "volume_sounds", "volume_environment",
                                                        "volume_music", "volume_voice_chat"};
    const c_user_settings defaults;
    archive.serialize("input_flags", user.input_flags, defaults.input_flags);
    archive.serialize("show_clock", user.show_clock, defaults.show_clock);
    archive.serialize("show_player_names", user.show_player_names, defaults.show_player_names);
    archive.serialize("show_keybind_hints", user.show_keybind_hints, defaults.show_keybind_hints);
    archive.serialize("show_new_chat_messages", user.show_new_chat_messages, defaults.show_new_chat_messages);
    archive.serialize("tooltip_detail", user.tooltip_detail, defaults.tooltip_detail);
    for (uint32_t i = 0; i < volume_count; ++i)
    {
        archive.serialize(volume_names[i], user.volumes[i], defaults.volumes[i]);
        clamp(user.volumes[i], 0.0f, 1.0f);
    }
    archive.serialize("mouse_smoothing", user.mouse_smoothing, defaults.mouse_smoothing);
    archive.serialize("mouse_sensitivity", user.mouse_sensitivity, defaults.mouse_sensitivity);
    archive.serialize("mouse_aspect", user.mouse_aspect, defaults.mouse_aspect);
    archive.serialize("fov_first_person", user.fov_first_person, defaults.fov_first_person);
    archive.serialize("fov_first_person_vehicle", user.fov_first_person_vehicle, defaults.fov_first_person_vehicle);
    archive.serialize("fov_third_person", user.fov_third_person, defaults.fov_third_person);
    archive.serialize("vehicle_camera_mode", user.vehicle_camera_mode, defaults.vehicle_camera_mode);
    clamp(user.mouse_sensitivity, 0.01f, 1.0f);
    clamp(user.mouse_aspect, 0.5f, 2.0f);
    for (uint32_t* const degrees : {&user.fov_first_person, &user.fov_first_person_vehicle, &user.fov_third_person})
        clamp(*degrees, 60u, 110u);
    limit_option(user.tooltip_detail, 3, defaults.tooltip_detail);
    limit_option(user.vehicle_camera_mode, 3, defaults.vehicle_camera_mode);
    if (user.character_looks)
        archive.serialize("character", *user.character_looks);
}

void serialize_editor_options(mm_archive& archive, c_vehicle_editor_options& options)
{
    constexpr const char* toggle_names[] = {"show_mass_center", "show_rotation_labels", "show_arrows",
                                            "show_grid",        "show_measurements",    "show_warnings"};
    constexpr size_t max_colors = 1024;
    const c_vehicle_editor_options defaults;
    for (size_t i = 0; i < std::size(toggle_names); ++i)
        archive.serialize(toggle_names[i], options.toggles[i], defaults.toggles[i]);
    archive.serialize("view_mode", options.view_mode);
    archive.serialize("paint_mode", options.paint_mode);
    limit_option(options.view_mode, 2, 0u);
    limit_option(options.paint_mode, 4, 0u);
    if (!archive.is_writing())
        options.custom_colors.clear();
    archive.serialize_list("colors", "color", options.custom_colors);
    while (options.custom_colors.size() > max_colors)
        options.custom_colors.pop_back();
    const auto serialize_slots = [&](const char* container, mm_array<mm_string>& slots)
    {
        uint32_t next = 0;
        mm_string surplus;
        archive.serialize_items(container, "slot", slots.size(),
                                [&](uint32_t)
                                { archive.serialize("name", next < slots.size() ? slots[next++] : surplus); });
    };
    serialize_slots("vehicle_hotbar", options.slot_names);
    serialize_slots("microcontroller_hotbar", options.slot_codes);
}

void serialize_graphics(mm_archive& archive, c_persistent_data_graphics::data& graphics)
{
    const c_persistent_data_graphics::data defaults;
    archive.serialize("flags", graphics.flags, defaults.flags);
    const auto serialize_quality = [&](const char* name, e_graphics_quality& quality, e_graphics_quality standard)
    {
        archive.serialize(name, quality, standard);
        limit_option(quality, 5, standard);
    };
    serialize_quality("shadow_quality", graphics.shadow_quality, defaults.shadow_quality);
    serialize_quality("shadow_resolution", graphics.shadow_resolution, defaults.shadow_resolution);
    serialize_quality("ssao_quality", graphics.ssao_quality, defaults.ssao_quality);
    serialize_quality("light_volume_quality", graphics.light_volume_quality, defaults.light_volume_quality);
    serialize_quality("tree_quality", graphics.tree_quality, defaults.tree_quality);
    serialize_quality("monitor_quality", graphics.monitor_quality, defaults.monitor_quality);
    archive.serialize("view_distance", graphics.view_distance, defaults.view_distance);
    archive.serialize("camera_shake", graphics.camera_shake, defaults.camera_shake);
    archive.serialize("antialiasing_mode", graphics.antialiasing_mode, defaults.antialiasing_mode);
    archive.serialize("resolution_width", graphics.resolution_width, defaults.resolution_width);
    archive.serialize("resolution_height", graphics.resolution_height, defaults.resolution_height);
    archive.serialize("window_mode", graphics.window_mode, defaults.window_mode);
    archive.serialize("color_palette", graphics.color_palette, defaults.color_palette);
    archive.serialize("blood_effects", graphics.blood_effect_level, defaults.blood_effect_level);
    archive.serialize("particle_effects", graphics.particle_effect_level, defaults.particle_effect_level);
    clamp(graphics.view_distance, 4000u, 20000u);
    clamp(graphics.camera_shake, 0u, 100u);
    clamp(graphics.resolution_width, 640u, 16384u);
    clamp(graphics.resolution_height, 360u, 16384u);
    limit_option(graphics.antialiasing_mode, 3, defaults.antialiasing_mode);
    limit_option(graphics.window_mode, 2, defaults.window_mode);
    limit_option(graphics.color_palette, 5, defaults.color_palette);
    limit_option(graphics.blood_effect_level, 3, defaults.blood_effect_level);
    limit_option(graphics.particle_effect_level, 2, defaults.particle_effect_level);
}

template <class value> void serialize_mark(mm_archive& archive, const char* name, std::optional<value>& mark)
{
    if ((archive.is_writing() && !mark) || !archive.begin_object(name))
        return;
    archive.serialize("value", mark ? *mark : mark.emplace());
    archive.end_object(false);
}

void serialize_map_marks(mm_archive& archive, c_map_marks& marks)
{
    archive.serialize("world_seed", marks.world_seed);
    serialize_mark(archive, "mission", marks.mission);
    serialize_mark(archive, "waypoint", marks.waypoint);
}

// Actions are stored by name, since a version may insert one, and only if the player has changed them.
struct c_stored_binding
{
    explicit c_stored_binding(const mm_input_action& action)
        : name(action.name),
          key(action.key),
          mouse_button(action.mouse_button),
          pad(action.pad),
          pad_button(action.pad_button),
          pad_axis(action.pad_axis),
          invert_axis(action.invert_axis)
    {
    }
    c_stored_binding() = default;
    bool operator==(const c_stored_binding&) const = default;

    void serialize(mm_archive& archive)
    {
        archive.serialize("action", name);
        archive.serialize("key", key, no_key);
        archive.serialize("mouse_button", mouse_button, no_mouse_button);
        archive.serialize("pad", pad, -1);
        archive.serialize("pad_button", pad_button, no_pad_button);
        archive.serialize("pad_axis", pad_axis, -1);
        archive.serialize("invert_axis", invert_axis);
    }

    void apply_to(mm_input_action& action) const
    {
        const auto limit = [](int32_t value, int32_t none) { return value >= 0 && value < none ? value : none; };
        action.key = limit(key, no_key);
        action.mouse_button = limit(mouse_button, no_mouse_button);
        action.pad_button = limit(pad_button, no_pad_button);
        action.pad = std::max(pad, -1);
        action.pad_axis = std::max(pad_axis, -1);
        action.invert_axis = invert_axis;
    }

    mm_string name;
    int32_t key = no_key, mouse_button = no_mouse_button, pad = -1, pad_button = no_pad_button, pad_axis = -1;
    bool invert_axis = false;
};

void serialize_bindings(mm_archive& archive, mm_input_action_table& table)
{
    const mm_input_action_table defaults;
    std::vector<c_stored_binding> changed;
    for (size_t i = 0; i < table.actions.size(); ++i)
    {
        const c_stored_binding binding(table.actions[i]);
        if (archive.is_writing() && binding != c_stored_binding(defaults.actions[i]))
            changed.push_back(binding);
    }
    archive.serialize_list("bindings", "binding", changed);
    if (archive.is_writing())
        return;
    table = defaults;
    table.read_display_texts();
    for (const c_stored_binding& binding : changed)
    {
        const auto action = std::ranges::find(table.actions, binding.name, &mm_input_action::name);
        if (action != table.actions.end())
            binding.apply_to(*action);
    }
}

void serialize_player_settings(mm_archive& archive, c_application_data& data)
{
    const auto serialize_part = [&](const char* name, const auto& serialize)
    {
        if (!archive.begin_object(name))
            return;
        serialize();
        archive.end_object(false);
    };
    // The logic's thread reads the settings meanwhile, so only reading the file may assign them.
    const auto serialize_copy = [&](auto& live, const auto& serialize)
    {
        auto copy = live;
        serialize(copy);
        if (!archive.is_writing())
            live = copy;
    };
    serialize_part("player", [&] { serialize_user(archive, data.settings); });
    serialize_part("editor",
                   [&]
                   {
                       serialize_editor_options(archive, data.settings.editor_options);
                       // A counter that began again with each process would replace the newest backups first.
                       archive.serialize("vehicle_backup_slot", data.vehicle_backup_slot);
                       archive.serialize("microcontroller_backup_slot", data.microcontroller_backup_slot);
                       limit_option(data.vehicle_backup_slot, design_backup_count, 0u);
                       limit_option(data.microcontroller_backup_slot, design_backup_count, 0u);
                   });
    serialize_part("map",
                   [&]
                   {
                       constexpr size_t limit = c_application_data::max_earlier_map_marks;
                       auto& earlier = data.earlier_map_marks;
                       serialize_map_marks(archive, data.map_marks);
                       if (!archive.is_writing())
                           earlier.clear();
                       archive.serialize_items(
                           "earlier_worlds", "world", static_cast<uint32_t>(earlier.size()),
                           [&](uint32_t i) {
                               serialize_map_marks(archive, archive.is_writing() ? earlier[i] : earlier.emplace_back());
                           });
                       earlier.resize(std::min(earlier.size(), limit));
                   });
    serialize_part("graphics", [&]
                   { serialize_copy(data.graphics, [&](auto& graphics) { serialize_graphics(archive, graphics); }); });
    serialize_part("session",
                   [&]
                   {
                       serialize_copy(data.physics_rate,
                                      [&](auto& rate)
                                      {
                                          archive.serialize("physics_rate", rate);
                                          if (rate != 60 && rate != 120 && rate != 180)
                                              rate = 0;
                                      });
                       serialize_copy(data.wildlife_enabled,
                                      [&](auto& enabled) { archive.serialize("wildlife_enabled", enabled, true); });
                       serialize_copy(data.fish_spawn_rate,
                                      [&](auto& rate)
                                      {
                                          archive.serialize("fish_spawn_rate", rate, 2);
                                          clamp(rate, 0u, 3u);
                                      });
                   });
    serialize_bindings(archive, get_input_action_table());
}
} // namespace

void load_player_settings(mm_file_system& files, c_application_data& application_data)
{
    mm_string text;
    if (!files.read_user_text_file(player_settings_file, text))
        return;
    mm_archive archive(e_archive_format::xml, false);
    if (archive.load_text(text) && archive.begin_object("settings"))
        return serialize_player_settings(archive, application_data);
    const mm_string aside = mm_string(player_settings_file) + ".unreadable";
    files.delete_user_path(aside, false);
    log_line("The settings can't be read. %s, and the defaults apply.",
             files.move_user_path(player_settings_file, aside) ? "The file was renamed" : "The file stays as it is");
}

bool save_player_settings(mm_file_system& files, c_application_data& application_data)
{
    mm_archive archive(e_archive_format::xml, true);
    mm_string text;
    if (archive.begin_object("settings"))
    {
        serialize_player_settings(archive, application_data);
        archive.end_object(false);
    }
    archive.get_output_text(text, true);
    return files.write_user_text_file(player_settings_file, text);
}
