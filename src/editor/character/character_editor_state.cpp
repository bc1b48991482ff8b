#include "editor/character/character_editor_state.h"

#include "characters/character.h"
#include "foundation/clock.h"
#include "foundation/math/values.h"
#include "platform/application_data.h"
#include "platform/input/input_control.h"
#include "platform/input/key_codes.h"
#include "platform/input/pointer_event.h"
#include "platform/platform.h"
#include "platform/role.h"
#include "render/base/resources/deferred_resources.h"
#include "render/base/resources/resource_manager.h"
#include "render/base/ui/ui.h"
#include "render/scene/camera_parameters.h"
#include "render/scene/draw_list_set.h"
#include "render/scene/draw_lists/world_draw_lists.h"
#include "render/scene/renderer.h"
#include "scene/scene.h"
#include "serialisation/game_settings.h"
#include "ui/widgets/panels/ui_character_creator.h"
#include "ui/widgets/ui_images.h"

c_game_state_character_editor::c_game_state_character_editor()
{
    female_defaults.is_male = false;
    female_defaults.set_random_defaults();
    mat4d_get_translation(camera.transform).z = -2.5;
    camera.far_distance = 20100;
    camera.field_of_view = 0.7f;
}

c_game_state_character_editor::~c_game_state_character_editor() = default;

void c_game_state_character_editor::initialise(mm_platform& platform, mm_resource_manager& resources,
                                               c_application_data& application_data, c_scene& world,
                                               c_logic_to_game_queue& logic_to_game)
{
    resource_manager = &resources;
    scene = &world;
}

void c_game_state_character_editor::unload(mm_platform& platform, c_application_data& application_data)
{
    creator = nullptr;
    ui.reset();
}

void c_game_state_character_editor::enter(const c_game_state_context& context)
{
    if (!ui)
    {
        ui = std::make_unique<mm_ui>(context.platform, *resource_manager, context.application_data);
        register_main_ui_images(context.platform.file_system, ui->context);
        creator = &ui->add_child(ui->context, std::make_unique<c_ui_character_creator>());
    }
    yaw = -pi;
    is_turning = false;
    if (const auto& stored = context.application_data.settings.character_looks)
        stored->remove_unavailable_seasonal_items(get_seasonal_flags());
    bind_character(context.application_data);
}

void c_game_state_character_editor::leave(const c_game_state_context& context)
{
    if (c_scene_object_character* const character = get_character())
    {
        character->is_wardrobe = false;
        character->load_outfit_models(*scene->skeletons);
    }
    bound = nullptr;
    if (!ui)
        return;
    close_picker();
    ui->clear_interaction();
    ui->context.actions.clear();
}

c_scene_object_character* c_game_state_character_editor::get_character() const
{
    c_scene_object_character* const character = scene->get_local_character();
    return character && character == bound && character->is_wardrobe ? character : nullptr;
}

void c_game_state_character_editor::bind_character(c_application_data& application_data)
{
    c_scene_object_character* const character = scene->get_local_character();
    if (!character || get_character())
        return;
    bound = character;
    c_character_visual_data& look = character->visual_data;
    if (!look.is_generated && application_data.settings.character_looks)
        look = *application_data.settings.character_looks;
    look.special_outfit_mesh = {}; // It would hide the clothes.
    look.update_clothing_colors();
    look_backup = look;
    character->is_wardrobe = true;
    reload(*character);
}

void c_game_state_character_editor::reload(c_scene_object_character& character)
{
    character.load_body_model(*scene->skeletons, character.visual_data);
    creator->set_visual_data(ui->context, character.visual_data);
}

void c_game_state_character_editor::zoom_to(float target)
{
    if (zoom_blend.target != target)
        zoom_blend.set_target(target);
}

void c_game_state_character_editor::main_thread_update(const c_game_state_context& context)
{
    constexpr mm_vec3d close_offset = {-0.2, -0.1, -0.8}, full_offset = {-0.8, -0.6, -3.0};
    constexpr double radius = c_scene_object_character::radius;
    constexpr double cylinder_height = 2 * (c_scene_object_character::half_height - radius);
    constexpr double head_height = (radius * 1.2 + cylinder_height) / 2;
    bind_character(context.application_data);
    c_scene_object_character* const character = get_character();
    if (!character)
        return;
    character->set_look({yaw, 0}); // Turns the drawn frame and leaves the physics body as it is.
    const mm_vec3d head = character->get_transform() * mm_vec3d{0, head_height, 0};
    mat4d_get_translation(camera.transform) = head + full_offset + (close_offset - full_offset) * zoom_blend.get();
    if (creator->color_picker->is_visible)
        apply_picker_color(*character, true);
}

void c_game_state_character_editor::update(const c_game_state_context& context, c_logic_to_game_queue& logic_to_game)
{
    zoom_blend.update();
    if (c_scene_object_character* const character = get_character(); character && !g_is_dedicated_server)
        character->update(*scene);
    ui->update(get_time_milliseconds());
    dispatch_ui_actions(context, ui->context.actions);
}

void c_game_state_character_editor::render(const c_game_state_context& context, const c_frame_output& frame)
{
    mm_platform& platform = context.platform;
    camera.update(platform.aspect_ratio);
    c_draw_list_set set;
    set.flags = render_flag_draw_local_character | render_flag_local_character_only;
    build_world_draw_lists(*scene->resources, *scene,
                           {.position = mat4d_get_translation(camera.transform), .far_distance = 5000},
                           {.field_of_view = camera.field_of_view}, set, frame.resources);
    set.output = frame.target;
    frame.create_resources();
    frame.renderer.cull_draw_list_set(platform, set, camera);
    frame.renderer.render_frame(platform, set, get_frame_meshes(frame.resources), frame.renderer.main_targets, camera,
                                camera, camera);
    ui->render();
}

// ---- Input ----

bool c_game_state_character_editor::on_char_input(const c_game_state_context& context, uint32_t character)
{
    return ui->handle_char(character);
}

void c_game_state_character_editor::on_key_repeat(const c_game_state_context& context, int32_t key)
{
    ui->handle_key_repeat(key);
}

bool c_game_state_character_editor::on_key(const c_game_state_context& context, int32_t key, int32_t action)
{
    if (ui->handle_key(key, action))
        return true;
    if (c_scene_object_character* const character = get_character(); character && action == press_action)
        apply_preset(*character, key);
    return false;
}

void c_game_state_character_editor::release_input()
{
    is_turning = false;
    if (ui)
        ui->clear_interaction();
}

void c_game_state_character_editor::on_mouse_move(const c_game_state_context& context, const mm_pointer_event& pointer,
                                                  float dx, float dy, int32_t wheel_steps)
{
    if (ui->handle_mouse_move(pointer.position, {dx, dy}, wheel_steps))
        return;
    if (is_turning)
        yaw -= (context.application_data.settings.mouse_sensitivity + 0.2f) * 8 * dx;
    constexpr mm_ui_region side_panel = {{-1.35f, -0.55f}, {-0.45f, 0.8f}}; // From the center of the screen.
    const mm_vec2 point = creator->screen_to_local(context.platform, pointer.position);
    if (wheel_steps != 0 && !side_panel.overlaps({point, point}) && !ui->context.hover_element)
        zoom_to(std::clamp(zoom_blend.get() + static_cast<float>(wheel_steps) * 0.6f, 0.0f, 1.0f));
}

void c_game_state_character_editor::on_mouse_button(const c_game_state_context& context,
                                                    const mm_pointer_event& pointer, int32_t button, int32_t action)
{
    constexpr int32_t right_button = 1;
    const bool is_captured = ui->handle_mouse_button(pointer.position, button, action);
    if (button == right_button)
        is_turning = action == press_action && !is_captured;
}

void c_game_state_character_editor::on_gamepad_axes(const c_game_state_context& context,
                                                    const mm_joystick_state& gamepad)
{
    if (const auto stick = read_stick(gamepad, action_axis_ui_navigate_x, action_axis_ui_navigate_y))
        ui->handle_gamepad_axes(*stick);
}

void c_game_state_character_editor::on_gamepad_buttons(const c_game_state_context& context,
                                                       const mm_joystick_state& gamepad, int32_t button, int32_t action)
{
    const uint32_t flags = c_input_control{.pad = gamepad.id, .pad_button = button}.get_ui_gamepad_flags();
    if (!ui->handle_gamepad_buttons(flags, gamepad.id, button, action) && action == press_action &&
        flags & ui_gamepad_back)
        ui->handle_key(key_escape, press_action); // Closes the color picker.
}
