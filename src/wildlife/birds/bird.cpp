#include "wildlife/birds/bird.h"

#include "environment/ocean/scene_ocean.h"
#include "foundation/math/random.h"
#include "foundation/math/rigid_transform.h"
#include "wildlife/tile_lookups.h"
#include "wildlife/wildlife_math.h"

namespace
{
constexpr struct
{
    const char* name;
    uint16_t phase_per_tick;
    bool plays_once;
} bird_animations[] = {{"sitting_idle", 400, false}, {"preening_idle", 400, true}, {"taking_off", 2400, true},
                       {"flapping", 3000, false},    {"gliding", 400, false},      {"landing", 1200, true}};

// Meters per tick.
constexpr float bird_climb_speed = 0.07f, bird_vertical_speed = 0.14f, bird_cruise_speed = 0.2f;

uint32_t draw_bird_ticks(int32_t minimum, int32_t range)
{
    return static_cast<uint32_t>(minimum + mm_rand() % range);
}

mm_vec3 vary_bird_heading(const mm_vec3& heading, float amount)
{
    return get_level_direction(heading + random_vec3(amount));
}
} // namespace

c_scene_bird::c_scene_bird(c_scene_object_perch& first_perch, int32_t bird_model_index,
                           const c_skeletal_animation& bird_model)
    : c_scene_object(make_rigid_transform(first_perch.get_position(), {})),
      model_index(bird_model_index),
      model(bird_model),
      heading(turn_level({0, 0, -1}, random_range_f32(-pi, pi))),
      cruise_height(random_range_f32(300, 500)),
      perch(&first_perch)
{
    perch->occupied = true;
    for (size_t i = 0; i < animation_slots.size(); ++i)
        animation_slots[i].clip = max(model.find_clip(bird_animations[i].name), 0);
    set_state(e_bird_state::perched);
}

void c_scene_bird::leave_perch()
{
    if (perch)
        std::exchange(perch, nullptr)->occupied = false;
}

void c_scene_bird::play(e_bird_animation next)
{
    if (previous_animation != animation)
        animation_slots[static_cast<size_t>(previous_animation)].phase = 0;
    previous_animation = std::exchange(animation, next);
    animation_blend = c_math_blend_value<float>(15);
    animation_blend.set_target(1);
}

void c_scene_bird::face_heading(float pitch)
{
    mm_mat3 turn, tilt;
    mat3_set_rotation_y(turn, get_level_angle({0, 0, -1}, heading));
    mat3_set_rotation_x(tilt, pitch);
    mat4d_set_rotation(transform, turn * tilt);
}

void c_scene_bird::move(float forwards, float upwards)
{
    mat4d_get_translation(transform) += vec3d_init_from_vec3(heading * forwards + mm_vec3{0, upwards, 0});
}

void c_scene_bird::set_state(e_bird_state new_state)
{
    state = new_state;
    switch (state)
    {
    case e_bird_state::perched:
        face_heading(0);
        timer = draw_bird_ticks(300, 900);
        return play(e_bird_animation::sitting);
    case e_bird_state::taking_off:
        leave_perch();
        face_heading(0.3f);
        return play(e_bird_animation::taking_off);
    case e_bird_state::flying:
        timer = draw_bird_ticks(200, 400);
        return play(e_bird_animation::gliding);
    case e_bird_state::landing:
        face_heading(-0.3f);
        return play(e_bird_animation::flapping);
    }
}

void c_scene_bird::sit(const c_scene_ocean& ocean, const c_wildlife_disturbances& disturbances)
{
    constexpr c_wildlife_disturbance::shyness shyness = {.margin = 169, .still = 9, .movement_gain = 160};
    if (!perch)
        mat4d_get_translation(transform).y = ocean.get_surface_height(get_position());
    if (const c_wildlife_disturbance* const scare = find_scare(disturbances, get_position(), shyness))
    {
        heading = vary_bird_heading(get_level_direction(get_offset(scare->position, get_position())), 0.45f);
        set_state(e_bird_state::taking_off);
    }
    else if (animation == e_bird_animation::sitting && --timer == 0)
    {
        play(e_bird_animation::preening);
        timer = draw_bird_ticks(300, 900);
    }
}

void c_scene_bird::choose_landing_site(const c_tile_streaming_manager& tiles)
{
    std::vector<c_scene_object_perch*> free_perches = find_perches_at(tiles, get_position());
    std::erase_if(free_perches, [](const c_scene_object_perch* candidate) { return candidate->occupied; });
    // Without a perch it heads for a corner of the tile, where there is open water.
    const auto get_corner = [](double coordinate)
    { return std::floor(coordinate / 1000 + 0.5) * 1000 + (std::abs(std::fmod(coordinate, 1000)) > 500 ? -500 : 500); };
    mm_vec3d site = {get_corner(get_position().x), 0, get_corner(get_position().z)};
    if (!free_perches.empty())
    {
        perch = free_perches[static_cast<size_t>(mm_rand()) % free_perches.size()];
        perch->occupied = true;
        site = perch->get_position();
    }
    heading = get_level_direction(get_offset(get_position(), site));
}

void c_scene_bird::fly(const c_tile_streaming_manager& tiles)
{
    if (timer > 0)
        --timer;
    else
    {
        timer = draw_bird_ticks(200, 400);
        if (mm_rand() % 2 == 0)
        {
            heading = vary_bird_heading(heading, 0.6f);
            face_heading(0);
        }
        else if (mm_rand() % 2 == 0)
        {
            choose_landing_site(tiles);
            set_state(e_bird_state::landing);
        }
    }
    move(bird_cruise_speed, 0);
}

void c_scene_bird::descend(const c_scene_ocean& ocean)
{
    if (perch)
    {
        const mm_vec3 offset = get_offset(get_position(), perch->get_position());
        const float distance = std::hypot(offset.x, offset.z);
        if (offset.y < -0.01f && distance > bird_climb_speed)
            return move(bird_climb_speed, bird_climb_speed * offset.y / distance);
        mat4d_get_translation(transform) = perch->get_position();
    }
    else
    {
        move(bird_climb_speed, -bird_vertical_speed);
        const float surface = ocean.get_surface_height(get_position());
        if (surface <= get_position().y)
            return;
        mat4d_get_translation(transform).y = surface;
    }
    play(e_bird_animation::landing);
    set_state(e_bird_state::perched);
}

void c_scene_bird::advance_animation()
{
    const auto& rules = bird_animations[static_cast<size_t>(animation)];
    uint16_t& phase = animation_slots[static_cast<size_t>(animation)].phase;
    phase += rules.phase_per_tick;
    if (rules.plays_once && phase < rules.phase_per_tick)
        play(state == e_bird_state::perched  ? e_bird_animation::sitting
             : state == e_bird_state::flying ? e_bird_animation::gliding
                                             : e_bird_animation::flapping);
}

void c_scene_bird::update(const c_scene_ocean& ocean, const c_tile_streaming_manager& tiles,
                          const c_wildlife_disturbances& disturbances)
{
    animation_blend.update();
    switch (state)
    {
    case e_bird_state::perched:
        sit(ocean, disturbances);
        break;
    case e_bird_state::taking_off:
        move(bird_climb_speed, bird_vertical_speed);
        if (get_position().y > cruise_height)
            set_state(e_bird_state::flying);
        break;
    case e_bird_state::flying:
        fly(tiles);
        break;
    case e_bird_state::landing:
        descend(ocean);
        break;
    }
    advance_animation();
}

void c_scene_bird::evaluate_pose(c_bone_matrices& local) const
{
    const animation_slot& previous = animation_slots[static_cast<size_t>(previous_animation)];
    const animation_slot& current = animation_slots[static_cast<size_t>(animation)];
    model.evaluate_pose(previous.clip, current.clip, previous.phase, current.phase, animation_blend.get(), local);
}
