// How trees catch fire, burn, spread fire and are put out.
#include "environment/hazards/scene_emitter_registry.h"
#include "environment/ocean/scene_ocean.h"
#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "environment/weather/scene_weather.h"
#include "foundation/math/random.h"
#include "physics/physics_scene.h"
#include "physics/physics_scene_object.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "tiles/tree_manager.h"

namespace
{

using tree_state = c_tree_manager::tree_state;

constexpr double wet_height = 2;   // a tree goes out when the sea reaches this height, in meters at scale 1
constexpr double flame_height = 4; // meters at scale 1

bool one_in(int32_t chances)
{
    return mm_rand() % chances == 0;
}

mm_aabb make_cube(const mm_vec3d& center, double reach)
{
    return {center - mm_vec3d{reach, reach, reach}, center + mm_vec3d{reach, reach, reach}};
}

// Advances the fire level by one step. Returns true if the tree has just become burnt.
bool step_fire_level(tree_state& state)
{
    if (state.flags & tree_state::burnt)
    {
        state.fire_level -= state.fire_level > 0;
        return false;
    }
    state.fire_level += state.fire_level < UINT8_MAX;
    if (state.fire_level == UINT8_MAX)
        state.flags |= tree_state::burnt;
    return state.flags & tree_state::burnt;
}

// Returns the fire level above which a fire spreads. Rain raises it.
int32_t get_spread_threshold(const c_scene& scene, const mm_vec3d& position)
{
    return truncate_to_i32(scene.weather->sample(position).rain * 100 + 100);
}

bool is_under_sea(const c_scene& scene, const mm_vec3d& point)
{
    return scene.ocean->get_surface_height(point) > point.y;
}

bool is_flooded(const c_scene& scene, const mm_aabb& bounds)
{
    const double y = bounds.min.y + wet_height;
    return is_under_sea(scene, {bounds.min.x, y, bounds.min.z}) ||
           is_under_sea(scene, {bounds.min.x, y, bounds.max.z}) ||
           is_under_sea(scene, {bounds.max.x, y, bounds.min.z}) || is_under_sea(scene, {bounds.max.x, y, bounds.max.z});
}

const mm_vec3d& get_trunk_base(const c_tree_manager::dynamic_tree& tree)
{
    return tree.render_transform.columns[3].xyz;
}

// Lowers the fire level for one drop of water and returns what has happened.
e_tree_change cool_tree(tree_state& state)
{
    constexpr uint8_t cooling = 25;
    state.fire_level -= min(state.fire_level, cooling);
    return state.fire_level == 0 ? e_tree_change::extinguished : e_tree_change::state_changed;
}

} // namespace

// ---- Igniting and extinguishing ----

void c_tree_manager::add_burning_entry(c_scene& scene, tree_cell& cell, uint32_t index)
{
    if (std::find(burning_cells.begin(), burning_cells.end(), &cell) == burning_cells.end())
        burning_cells.push_back(&cell);
    cell.burning.push_back(
        {index, std::make_unique<c_particle_effect_forest_fire_object>(scene.particles->forest_fire_effects)});
}

void c_tree_manager::ignite_tree(c_scene& scene, tree_cell& cell, uint32_t index, uint8_t level)
{
    if (index >= cell.trees.size() || cell.states[index].flags & tree_state::felled || level == 0)
        return;
    if (std::exchange(cell.states[index].fire_level, level) == 0)
        add_burning_entry(scene, cell, index);
    announce(e_tree_change::ignited, cell, index);
}

void c_tree_manager::extinguish_tree(tree_cell& cell, uint32_t index)
{
    if (index >= cell.trees.size())
        return;
    cell.states[index].fire_level = 0;
    std::erase_if(cell.burning, [&](const tree_cell::burning_tree& entry) { return entry.index == index; });
    announce(e_tree_change::extinguished, cell, index);
}

void c_tree_manager::ignite_dynamic_tree(dynamic_tree& tree, uint8_t level)
{
    tree.state.fire_level = level;
    announce(e_tree_change::ignited, tree);
}

void c_tree_manager::extinguish_dynamic_tree(dynamic_tree& tree)
{
    tree.state.fire_level = 0;
    announce(e_tree_change::extinguished, tree);
}

void c_tree_manager::extinguish_all()
{
    for (tree_cell* cell : burning_cells)
    {
        while (!cell->burning.empty())
            extinguish_tree(*cell, cell->burning.back().index);
    }
    for (dynamic_tree& tree : dynamic_trees)
        extinguish_dynamic_tree(tree);
}

bool c_tree_manager::ignite_nearest_tree(c_scene& scene, const mm_vec3d& position, float radius)
{
    tree_cell* const cell = find_cell(get_cell_coordinates(position));
    if (!cell)
        return false;
    uint32_t nearest = UINT32_MAX;
    double best = double{radius} * radius;
    for (uint32_t i = 0; i < cell->trees.size(); ++i)
    {
        const double distance = vec3d_distance_squared(cell->get_tree_position(i), position);
        if (distance < best && cell->states[i].can_ignite())
        {
            best = distance;
            nearest = i;
        }
    }
    ignite_tree(scene, *cell, nearest, 1);
    return nearest != UINT32_MAX;
}

bool c_tree_manager::on_explosion(c_scene& scene, const mm_vec3d& position, float radius, float strength)
{
    constexpr float push_force = 200000;
    bool has_ignited = false;
    const auto random_level = [] { return static_cast<uint8_t>(mm_rand() % 100 + 100); };
    for (tree_cell* cell : g_is_server ? find_cells(make_cube(position, radius)) : std::vector<tree_cell*>())
    {
        for (uint32_t i = 0; i < cell->trees.size(); ++i)
        {
            const double distance = vec3d_distance(cell->get_tree_position(i), position);
            if (!(distance < radius) || cell->states[i].flags & tree_state::felled)
                continue;
            if (distance < radius / 2 && one_in(10))
                fell_tree(scene, *cell, i, next_dynamic_id);
            else if (one_in(4) && cell->states[i].can_ignite())
            {
                ignite_tree(scene, *cell, i, random_level());
                has_ignited = true;
            }
        }
    }
    for (dynamic_tree& tree : dynamic_trees)
    {
        const mm_vec3d offset = tree.body->transform.columns[3].xyz - position;
        if (!(vec3d_length(offset) < radius))
            continue;
        if (g_is_server && one_in(4) && tree.state.can_ignite())
            ignite_dynamic_tree(tree, random_level());
        scene.physics->set_impulse(tree.body, vec3_normalized(vec3_init_from_vec3d(offset)) * (strength * push_force),
                                   {},
                                   /*wake*/ true);
    }
    return has_ignited;
}

void c_tree_manager::apply_water(c_particle_water_trail_list& water)
{
    constexpr double reach = 4;
    if (water.trails.empty())
        return;
    std::vector<tree_cell*> wet_cells = find_cells({water.bounds_min, water.bounds_max});
    std::erase_if(wet_cells, [](const tree_cell* cell) { return cell->burning.empty(); });

    // A drop cools all trees within reach, but only those of one cell.
    const auto douse_cell = [&](tree_cell& cell, c_particle_water_point& drop)
    {
        for (size_t slot = cell.burning.size(); slot-- > 0;)
        {
            const uint32_t index = cell.burning[slot].index;
            if (!(vec3d_distance_squared(cell.get_tree_position(index), drop.position) < reach * reach))
                continue;
            drop.spent = true;
            if (cool_tree(cell.states[index]) == e_tree_change::extinguished)
                extinguish_tree(cell, index);
            else
                announce(e_tree_change::state_changed, cell, index);
        }
    };
    const auto douse_dynamic_trees = [&](c_particle_water_point& drop)
    {
        for (dynamic_tree& tree : dynamic_trees)
        {
            if (tree.state.fire_level == 0 || !(vec3d_distance(get_trunk_base(tree), drop.position) < reach))
                continue;
            drop.spent = true;
            announce(cool_tree(tree.state), tree);
        }
    };
    for (const auto& trail : water.trails)
    {
        for (c_particle_water_point& drop : trail->points)
        {
            for (size_t i = 0; i < wet_cells.size() && !drop.spent; ++i)
                douse_cell(*wet_cells[i], drop);
            if (!drop.spent)
                douse_dynamic_trees(drop);
        }
    }
}

// ---- Events from the server ----

void c_tree_manager::apply_update_tree(c_scene& scene, e_tree_change kind, tree_cell& cell, uint32_t index,
                                       uint16_t state)
{
    if (index >= cell.trees.size() || cell.states[index].flags & tree_state::felled)
        return;
    const tree_state received = tree_state::from_word(state);
    if (kind == e_tree_change::extinguished || received.fire_level == 0)
        extinguish_tree(cell, index);
    else
        ignite_tree(scene, cell, index, received.fire_level);
    cell.is_render_dirty |= cell.states[index].flags != received.flags;
    cell.states[index].flags = received.flags;
}

void c_tree_manager::apply_update_tree_dynamic(uint32_t id, uint16_t state)
{
    if (dynamic_tree* const tree = find_dynamic_tree(id))
        tree->state = tree_state::from_word(state);
}

// ---- The tick ----

void c_tree_manager::update_fires(c_scene& scene)
{
    constexpr uint32_t ticks_per_fire_step = 30;
    if (fire_tick == 0)
    {
        for (size_t i = 0; i < burning_cells.size(); ++i) // spreading appends
            step_cell_fires(scene, *burning_cells[i]);
        for (dynamic_tree& tree : dynamic_trees)
            step_dynamic_fire(scene, tree);
        for (const mm_shared_ptr<c_scene_fire_source>& fire : scene.env_data->fire_sources)
        {
            if (g_is_server && fire->magnitude > 0.8f && one_in(50))
                spread_fire(scene, fire->position);
        }
    }
    fire_tick = (fire_tick + 1) % ticks_per_fire_step;
    std::erase_if(burning_cells, [](const tree_cell* cell) { return cell->burning.empty(); });
    if (!g_is_dedicated_server)
        emit_flames();
}

void c_tree_manager::emit_flames()
{
    const auto emit =
        [&](c_particle_effect_forest_fire_object& effect, const mm_vec3d& point, tree_state state, float scale)
    { effect.emit(point - wind_offset * 2, mm_vec3(), state.fire_level / 255.0f, scale); };

    for (const tree_cell* cell : burning_cells)
    {
        for (const auto& [index, effect] : cell->burning)
        {
            const float scale = cell->trees[index].scale;
            emit(*effect, cell->get_tree_position(index) + mm_vec3d{0, flame_height * scale, 0}, cell->states[index],
                 scale);
        }
    }
    for (const dynamic_tree& tree : dynamic_trees)
    {
        if (tree.state.fire_level > 0)
            emit(*tree.fire_effect, tree.render_transform * mm_vec3d{0, flame_height * tree.scale, 0.1}, tree.state,
                 tree.scale);
    }
}

void c_tree_manager::step_cell_fires(c_scene& scene, tree_cell& cell)
{
    const int32_t threshold = get_spread_threshold(scene, cell.origin);
    const bool may_be_wet = g_is_server && is_flooded(scene, cell.bounds);
    for (size_t slot = 0; slot < cell.burning.size();) // felling and extinguishing remove the entry
    {
        const uint32_t index = cell.burning[slot].index;
        const mm_vec3d position = cell.get_tree_position(index);
        tree_state& state = cell.states[index];
        if (g_is_server && state.flags & tree_state::burnt && one_in(750))
        {
            fell_tree(scene, cell, index, next_dynamic_id);
            continue;
        }
        const bool is_wet =
            may_be_wet && is_under_sea(scene, position + mm_vec3d{0, wet_height * cell.trees[index].scale, 0});
        if (!is_wet && step_fire_level(state))
        {
            cell.is_render_dirty = true;
            announce(e_tree_change::state_changed, cell, index);
        }
        if (is_wet || state.fire_level == 0 || state.flags & tree_state::felled)
        {
            extinguish_tree(cell, index);
            continue;
        }
        try_spread(scene, state, position, threshold);
        ++slot;
    }
}

void c_tree_manager::step_dynamic_fire(c_scene& scene, dynamic_tree& tree)
{
    if (tree.state.fire_level == 0)
        return;
    const mm_vec3d wet_point = tree.render_transform * mm_vec3d{0, wet_height * tree.scale, 0};
    if (g_is_server && is_under_sea(scene, wet_point))
        return extinguish_dynamic_tree(tree);
    if (step_fire_level(tree.state))
        announce(e_tree_change::state_changed, tree);
    try_spread(scene, tree.state, get_trunk_base(tree), get_spread_threshold(scene, wet_point));
}

void c_tree_manager::try_spread(c_scene& scene, tree_state& state, const mm_vec3d& position, int32_t threshold)
{
    if (g_is_server && state.fire_level > threshold && !(state.flags & tree_state::spread_exhausted) && one_in(25) &&
        !spread_fire(scene, position))
        state.flags |= tree_state::spread_exhausted;
}

// Ignites one tree near the point downwind of the source. Returns false if there is none.
bool c_tree_manager::spread_fire(c_scene& scene, const mm_vec3d& source)
{
    constexpr double reach = 10;
    const mm_vec3d target = source + get_wind_offset(scene.weather->sample(source)) * 5;
    tree_cell* best_cell = nullptr;
    uint32_t best_index = 0;
    double best = reach * reach;
    for (tree_cell* cell : find_cells(make_cube(target, reach)))
    {
        if (!(target.y > cell->bounds.min.y - reach && target.y < cell->bounds.max.y + reach))
            continue;
        for (uint32_t i = 0; i < cell->trees.size(); ++i)
        {
            const mm_vec3d offset = cell->get_tree_position(i) - target;
            const double distance = offset.x * offset.x + offset.z * offset.z;
            if (!(distance < best) || !cell->states[i].can_ignite())
                continue;
            best = distance;
            best_cell = cell;
            best_index = i;
            break; // within a cell the first tree in reach is taken, not the nearest
        }
    }
    if (best_cell)
    {
        ignite_tree(scene, *best_cell, best_index, 1);
        return true;
    }
    for (dynamic_tree& tree : dynamic_trees)
    {
        if (tree.state.can_ignite() && vec3d_distance(tree.body->transform.columns[3].xyz, target) < reach)
        {
            ignite_dynamic_tree(tree, 1);
            return true;
        }
    }
    return false;
}

float c_tree_manager::get_fire_intensity(const mm_vec3d& position, float radius) const
{
    double intensity = 0;
    const auto feel = [&](const mm_vec3d& base, tree_state state)
    {
        const double reach = state.fire_level / 255.0 * radius;
        if (const double distance_squared = vec3d_distance_squared(base, position); distance_squared < reach * reach)
            intensity = max(intensity, 1 - std::sqrt(distance_squared) / reach);
    };
    for (const tree_cell* cell : burning_cells)
    {
        if (max(std::abs(position.x - cell->origin.x), std::abs(position.z - cell->origin.z)) > cell_side / 2 + radius)
            continue;
        for (const tree_cell::burning_tree& entry : cell->burning)
            feel(cell->get_tree_position(entry.index), cell->states[entry.index]);
    }
    for (const dynamic_tree& tree : dynamic_trees)
        feel(get_trunk_base(tree), tree.state);
    return static_cast<float>(intensity);
}
