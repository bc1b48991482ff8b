#include "scene/objects/logic_objects.h"

#include "audio/sound_bank.h"
#include "foundation/io/archive.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "foundation/math/values.h"
#include "scene/objects/light_objects.h"
#include "scene/objects/scene_object_container.h"
#include "tiles/tile_grid.h"

// An empty id means "no target"; it must not match the first unnamed object.
static c_scene_object* find_named_object(const c_scene_object_container& objects, const mm_string& id)
{
    return id.empty() ? nullptr : objects.find_object_by_id(id);
}

static void clear_link_to(c_scene_object*& link, const c_scene_object& removed)
{
    if (link == &removed)
        link = nullptr;
}

// ---- Two positions ----

void c_scene_object_logic_two_pos::toggle()
{
    if (behavior == play_oscillate)
        is_oscillating = !is_oscillating;
    if (behavior == play_once ? !is_on() : behavior == play_oscillate && is_oscillating)
        start_move();
}

bool c_scene_object_logic_two_pos::is_on() const
{
    return pos_index > 1 || pos_factor != static_cast<float>(pos_index);
}

void c_scene_object_logic_two_pos::start_move()
{
    if (moved_object)
    {
        pos_index = pos_index == 0 ? 1 : 0;
        delay_counter = pos_index == 1 ? anim_delay : anim_delay_back;
    }
    if (triggered_object)
        triggered_object->set_state(1);
}

void c_scene_object_logic_two_pos::apply_position(mm_physics_scene& physics)
{
    if (!moved_object)
        return;
    mm_mat4d pose;
    quat_to_mat4d_rotation(quat_slerp(rotation_a, rotation_b, pos_factor), pose);
    pose.columns[3].xyz = lerp(position_a, position_b, pos_factor);
    moved_object->apply_world_transform(physics, pose);
}

void c_scene_object_logic_two_pos::update_root_transform(mm_physics_scene& physics)
{
    c_scene_object::update_root_transform(physics);
    if (delay_counter > 0)
    {
        --delay_counter;
        return;
    }
    if (pos_index <= 1 && is_on())
    {
        const float step = anim_duration == 0 ? 1 : 1 / static_cast<float>(anim_duration);
        pos_factor = clamped(pos_index == 1 ? pos_factor + step : pos_factor - step, 0.0f, 1.0f);
        apply_position(physics);
    }
    if (is_on())
        return;
    if (is_oscillating)
        start_move();
    else if (triggered_object)
        triggered_object->set_state(0);
}

void c_scene_object_logic_two_pos::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("target_a", target_a);
    archive.serialize("target_b", target_b);
    archive.serialize("target_movable", target_movable);
    archive.serialize("target_triggered", target_triggered);
    archive.serialize("pos_index", pos_index);
    archive.serialize("pos_factor", pos_factor);
    archive.serialize("anim_duration", anim_duration);
    archive.serialize("anim_delay", anim_delay);
    archive.serialize("anim_delay_back", anim_delay_back);
    archive.serialize("is_on", is_oscillating);
    archive.serialize("behavior", behavior);
    clamp(pos_factor, 0.0f, 1.0f);
}

void c_scene_object_logic_two_pos::move_to_tile(mm_physics_scene& physics, const mm_vec2i& tile)
{
    c_scene_object::move_to_tile(physics, tile);
    position_a += tile_index_to_world(tile);
    position_b += tile_index_to_world(tile);
}

void c_scene_object_logic_two_pos::resolve_targets(const c_scene_object_container& objects, mm_physics_scene& physics)
{
    const auto take_pose = [&](const mm_string& pose_id, mm_vec3d& position, mm_quat& rotation)
    {
        if (const c_scene_object* const pose = find_named_object(objects, pose_id))
        {
            position = pose->get_position();
            rotation = quat_from_mat4d(make_rigid_transform(pose->transform));
        }
    };
    moved_object = find_named_object(objects, target_movable);
    triggered_object = find_named_object(objects, target_triggered);
    take_pose(target_a, position_a, rotation_a);
    take_pose(target_b, position_b, rotation_b);
    apply_position(physics);
}

void c_scene_object_logic_two_pos::serialize_state(mm_physics_scene& physics, mm_byte_stream& stream)
{
    stream.serialize(pos_factor, delay_counter, is_oscillating, pos_index);
    if (stream.writing)
        return;
    clamp(pos_factor, 0.0f, 1.0f);
    apply_position(physics);
}

void c_scene_object_logic_two_pos::unlink(const c_scene_object& removed)
{
    c_scene_object::unlink(removed);
    clear_link_to(moved_object, removed);
    clear_link_to(triggered_object, removed);
}

// ---- Light ----

void c_scene_object_logic_light::toggle()
{
    is_switched_on = !is_switched_on;
    if (is_switched_on)
        flicker_counter = flicker_duration;
    apply_to_target(is_switched_on);
}

void c_scene_object_logic_light::set_state(int32_t state)
{
    if ((state & 0xff) != static_cast<int32_t>(is_switched_on))
        toggle();
}

void c_scene_object_logic_light::apply_to_target(bool is_lit)
{
    if (auto* const light = dynamic_cast<c_scene_object_light*>(target_light))
        light->is_lit = is_lit;
}

void c_scene_object_logic_light::update_root_transform(mm_physics_scene& physics)
{
    c_scene_object::update_root_transform(physics);
    if (!target_light)
        return;
    if (flicker_counter > 0)
    {
        // The light stutters at first and grows steadier.
        const float remaining = static_cast<float>(--flicker_counter) / static_cast<float>(flicker_duration);
        apply_to_target(flicker_counter == 0 ? is_switched_on : std::exp2(-10 * remaining) >= random_range_f32(0, 1));
    }
    else if (is_flashing && flash_timer == 0)
    {
        flash_timer = flash_off_duration + flash_on_duration;
        apply_to_target(is_switched_on);
    }
    else if (is_flashing && --flash_timer < flash_off_duration)
        apply_to_target(!is_switched_on);
}

void c_scene_object_logic_light::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("target", target);
    archive.serialize("is_on", is_switched_on);
    archive.serialize("is_flashing", is_flashing);
    archive.serialize("flicker_duration", flicker_duration);
    archive.serialize("flash_on_duration", flash_on_duration);
    archive.serialize("flash_off_duration", flash_off_duration);
}

void c_scene_object_logic_light::resolve_targets(const c_scene_object_container& objects)
{
    target_light = find_named_object(objects, target);
    apply_to_target(is_switched_on);
}

void c_scene_object_logic_light::serialize_state(mm_physics_scene&, mm_byte_stream& stream)
{
    stream.serialize(is_switched_on, is_flashing, flash_timer, flicker_counter);
}

void c_scene_object_logic_light::unlink(const c_scene_object& removed)
{
    c_scene_object::unlink(removed);
    clear_link_to(target_light, removed);
}

// ---- Rotation ----

void c_scene_object_logic_rotation::update_root_transform(mm_physics_scene& physics)
{
    if (!target_object)
        return;
    c_scene_object::update_root_transform(physics);
    if (!is_switched_on)
        return;
    angles += is_use_wind_speed ? delta_rotation * wind_factor : delta_rotation;
    for (uint32_t axis = 0; axis < 3; ++axis)
        angles[axis] = std::fmod(finite_or_zero(angles[axis]), 2 * pi);

    mm_mat4d pose = target_object->transform;
    mat4d_set_rotation(pose, mat3_from_euler(angles.x, angles.y, angles.z) * initial_rotation);
    target_object->apply_world_transform(physics, pose);
}

void c_scene_object_logic_rotation::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("target", target);
    archive.serialize("delta_rotation", delta_rotation);
    archive.serialize("is_on", is_switched_on);
    archive.serialize("is_use_wind_speed", is_use_wind_speed);
}

void c_scene_object_logic_rotation::resolve_targets(const c_scene_object_container& objects)
{
    target_object = find_named_object(objects, target);
    if (target_object)
        initial_rotation = mat4d_get_rotation(target_object->transform);
}

void c_scene_object_logic_rotation::serialize_state(mm_physics_scene&, mm_byte_stream& stream)
{
    stream.serialize(angles, delta_rotation, is_switched_on, is_use_wind_speed);
    for (uint32_t axis = 0; axis < 3; ++axis)
    {
        angles[axis] = finite_or_zero(angles[axis]);
        delta_rotation[axis] = finite_or_zero(delta_rotation[axis]);
    }
}

void c_scene_object_logic_rotation::unlink(const c_scene_object& removed)
{
    c_scene_object::unlink(removed);
    clear_link_to(target_object, removed);
}

// ---- Multi switch ----

void c_scene_object_logic_multi_switch::toggle()
{
    if (!is_idle())
        return;
    on_delay_counter = static_cast<int32_t>(trigger_on_delay);
    is_pending = true;
}

void c_scene_object_logic_multi_switch::use_alternate()
{
    for (c_scene_object* target : targets)
    {
        if (target && is_idle())
            target->use_alternate();
    }
}

void c_scene_object_logic_multi_switch::set_state(int32_t state)
{
    for (c_scene_object* target : targets)
    {
        if (target)
            target->set_state(state);
    }
}

bool c_scene_object_logic_multi_switch::is_on() const
{
    return std::ranges::any_of(targets, [](const c_scene_object* target) { return target && target->is_on(); });
}

void c_scene_object_logic_multi_switch::update_root_transform(mm_physics_scene& physics)
{
    c_scene_object::update_root_transform(physics);
    if (on_delay_counter > 0)
        --on_delay_counter;
    else if (cooldown_counter > 0)
        --cooldown_counter;
    else if (std::exchange(is_pending, false))
    {
        cooldown_counter = static_cast<int32_t>(cooldown_time);
        for (c_scene_object* target : targets)
        {
            if (target)
                target->toggle();
        }
    }
}

void c_scene_object_logic_multi_switch::serialize(mm_archive& archive)
{
    static constexpr const char* keys[target_count] = {"target_id_0", "target_id_1", "target_id_2", "target_id_3",
                                                       "target_id_4", "target_id_5", "target_id_6", "target_id_7"};
    c_scene_object::serialize(archive);
    for (uint32_t i = 0; i < target_count; ++i)
        archive.serialize(keys[i], target_ids[i]);
    archive.serialize("trigger_on_delay", trigger_on_delay);
    archive.serialize("cooldown_time", cooldown_time);
}

void c_scene_object_logic_multi_switch::resolve_targets(const c_scene_object_container& objects)
{
    for (uint32_t i = 0; i < target_count; ++i)
        targets[i] = find_input_target(objects, target_ids[i]);
}

void c_scene_object_logic_multi_switch::append_input_targets(std::vector<const c_scene_object*>& result) const
{
    result.insert(result.end(), std::begin(targets), std::end(targets));
}

void c_scene_object_logic_multi_switch::serialize_state(mm_physics_scene&, mm_byte_stream& stream)
{
    stream.serialize(on_delay_counter, cooldown_counter, is_pending);
}

void c_scene_object_logic_multi_switch::unlink(const c_scene_object& removed)
{
    c_scene_object::unlink(removed);
    for (c_scene_object*& target : targets)
        clear_link_to(target, removed);
}

// ---- Audio ----

void c_scene_object_logic_audio::toggle()
{
    if (play_timer == 0)
        play_timer = play_duration;
}

void c_scene_object_logic_audio::update_root_transform(mm_physics_scene& physics)
{
    c_scene_object::update_root_transform(physics);
    if (play_timer > 0)
        --play_timer;
    emitter.update(audio_gain, play_timer != 0, get_position(), /*pitch_target*/ 1, /*volume_step*/ 1, /*pitch_step*/ 1,
                   /*loop_start_time*/ 0.75f, /*fade_duration*/ 10);
}

void c_scene_object_logic_audio::serialize(mm_archive& archive)
{
    c_scene_object::serialize(archive);
    archive.serialize("start_filename", start_filename);
    archive.serialize("loop_filename", loop_filename);
    archive.serialize("end_filename", end_filename);
    archive.serialize("range_inner", range_inner);
    archive.serialize("range_outer", range_outer);
    archive.serialize("audio_gain", audio_gain);
    archive.serialize("audio_underwater_affected", audio_underwater_affected);
    archive.serialize("play_duration", play_duration);
}

void c_scene_object_logic_audio::bind_sounds(c_sound_bank& sounds)
{
    emitter.start_file = sounds.intern_sound_name(start_filename);
    emitter.loop_file = sounds.intern_sound_name(loop_filename);
    emitter.end_file = sounds.intern_sound_name(end_filename);
    emitter.volume = audio_gain;
}

void c_scene_object_logic_audio::serialize_state(mm_physics_scene&, mm_byte_stream& stream)
{
    stream.serialize(play_timer);
}
