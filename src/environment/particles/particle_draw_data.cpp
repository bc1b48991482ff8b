#include "environment/particles/particle_draw_data.h"

#include "environment/particles/particle_manager.h"
#include "environment/particles/water_trails.h"
#include "environment/sky/scene_weather_particles.h"
#include "environment/weather/weather_tornado.h"
#include "foundation/math/values.h"
#include "vehicle/body/effects/vehicle_spray.h"

#include <algorithm>

namespace
{

struct quad
{
    mm_vec3 corners[4];

    quad reversed() const { return {{corners[3], corners[2], corners[1], corners[0]}}; }
};

quad facing_quad(const c_particle_view& view, const mm_vec3d& centre, float reach)
{
    const mm_vec3 at = vec3_init_from_vec3d(centre);
    return {{at - view.b * reach, at + view.a * reach, at + view.b * reach, at - view.a * reach}};
}

constexpr mm_vec2 sprite_uv[4] = {{0, 0}, {0, 1}, {1, 1}, {1, 0}};

// `life` falls from 1 to 0 as the sprite dissolves; -1 shows all of it. The random values choose its outline.
void add_sprite(c_quad_buffer<c_particle_sprite_vertex>& out, const quad& shape, mm_color8 color, float life,
                float random_a, float random_b)
{
    for (uint32_t i = 0; i < 4; ++i)
        out.vertices.push_back({shape.corners[i], color, sprite_uv[i], {life, random_a, random_b}});
}

void add_fire(c_quad_buffer<c_particle_fire_vertex>& out, const quad& shape, float value_0, float value_1,
              float value_2)
{
    for (uint32_t i = 0; i < 4; ++i)
        out.vertices.push_back({shape.corners[i], sprite_uv[i], {value_0, value_1, value_2}});
}

void add_points(c_quad_buffer<mm_vec3>& out, const quad& shape)
{
    out.vertices.insert(out.vertices.end(), shape.corners, shape.corners + 4);
}

// ---- Emitters ----

struct look
{
    mm_color8 color;
    float size = 0;
    float dissolve = -1;
};

look get_look(const c_particle& particle, const c_particle_definition& definition)
{
    const auto fade = [&](uint8_t start, uint8_t end)
    { return static_cast<uint8_t>(end + truncate_to_i32(static_cast<float>(start - end) * particle.life)); };
    const mm_color8 a = particle.color_start, b = particle.color_end;
    return {{fade(a.r, b.r), fade(a.g, b.g), fade(a.b, b.b), fade(a.a, b.a)},
            lerp(definition.scale_end, definition.scale_start, particle.life) * particle.size,
            definition.is_dissolve ? particle.life : -1};
}

void build_loose_particles(const c_particle_emitter& emitter, const c_particle_view& view, c_particle_draw_buffers& out)
{
    for (const c_particle& particle : emitter.particles)
    {
        if (!out.fire.has_room() || !out.sprites.has_room())
            return;
        if (particle.life <= 0)
            continue;
        const look seen = get_look(particle, emitter.definition);
        const quad shape = facing_quad(view, particle.position, seen.size / 2);
        if (emitter.definition.is_fire)
            add_fire(out.fire, shape, seen.dissolve, particle.random_a, particle.random_b);
        else
            add_sprite(out.sprites, shape, seen.color, seen.dissolve, particle.random_a, particle.random_b);
    }
}

// One end of a ribbon segment, which is drawn as two crossed bands.
struct ribbon_end
{
    const c_particle& particle;
    mm_vec3 position;
    mm_vec3 axes[2];
    look seen;
};

void add_band(c_quad_buffer<c_particle_sprite_vertex>& out, const ribbon_end& from, const ribbon_end& to)
{
    for (uint32_t axis = 0; axis < 2; ++axis)
    {
        const mm_vec3 from_edge = from.axes[axis] * from.seen.size, to_edge = to.axes[axis] * to.seen.size;
        const auto corner = [](const ribbon_end& end, const mm_vec3& edge, float v)
        {
            return c_particle_sprite_vertex{end.position + edge,
                                            end.seen.color,
                                            {0.5f, v},
                                            {end.seen.dissolve, end.particle.random_a, end.particle.random_b}};
        };
        const c_particle_sprite_vertex corners[4] = {corner(from, -from_edge, 0), corner(from, from_edge, 1),
                                                     corner(to, to_edge, 1), corner(to, -to_edge, 0)};
        out.vertices.insert(out.vertices.end(), std::begin(corners), std::end(corners));
        out.vertices.insert(out.vertices.end(), std::rbegin(corners), std::rend(corners));
    }
}

void build_ribbons(const c_particle_emitter& emitter, c_quad_buffer<c_particle_sprite_vertex>& out)
{
    static constexpr float shortest = 0.01f;
    static constexpr uint32_t quads_per_segment = 17; // quads

    std::optional<ribbon_end> previous;
    for (uint32_t i = 0; i + 1 < emitter.particles.size() && out.has_room(quads_per_segment); ++i)
    {
        const c_particle &p = emitter.particles[i], &q = emitter.particles[i + 1];
        const mm_vec3 way = vec3_init_from_vec3d(q.position - p.position);
        if (p.chain_end || !(vec3_length(way) > shortest))
            continue;
        const mm_vec3 direction = vec3_normalized(way);
        const mm_vec3 reference = std::abs(direction.y) > 0.99f ? mm_vec3{0, 0, 1} : mm_vec3{0, 1, 0};
        const mm_vec3 side = vec3_normalized(vec3_cross(direction, reference));
        const mm_vec3 binormal = vec3_cross(side, direction);
        const ribbon_end from = {
            p, vec3_init_from_vec3d(p.position), {side, binormal}, get_look(p, emitter.definition)};
        const ribbon_end to = {q, vec3_init_from_vec3d(q.position), {side, binormal}, get_look(q, emitter.definition)};
        if (previous && !previous->particle.chain_end) // Bridge the gap at a bend.
            add_band(out, *previous, from);
        add_band(out, from, to);
        previous.emplace(to);
    }
}

// ---- Fires ----

// Fades in over the first eighth of a particle's life.
float get_fire_size(float life)
{
    const float grown = clamped((1 - life) * 8, 0.0f, 1.0f);
    return life * grown * grown * (3 - 2 * grown);
}

// Returns the effects with particles. If not all of these fit into the buffer, the nearest effects come first.
template <class effect_type>
std::vector<const effect_type*> choose_effects(const mm_ring_queue<std::unique_ptr<effect_type>>& effects,
                                               const c_particle_view& view, uint32_t room)
{
    std::vector<const effect_type*> chosen;
    size_t particle_count = 0;
    for (const std::unique_ptr<effect_type>& effect : effects)
    {
        if (effect->particles.empty())
            continue;
        chosen.push_back(effect.get());
        particle_count += effect->particles.size();
    }
    if (particle_count > room)
        std::ranges::stable_sort(chosen, {},
                                 [&](const effect_type* effect)
                                 { return vec3d_distance_squared(effect->particles.front().position, view.eye); });
    return chosen;
}

template <class effect_type, class function>
void build_fires(const mm_ring_queue<std::unique_ptr<effect_type>>& effects, const c_particle_view& view,
                 c_quad_buffer<c_particle_fire_vertex>& out, function get_scale)
{
    for (const effect_type* const effect : choose_effects(effects, view, out.capacity - out.count()))
    {
        for (const c_particle_fire& particle : effect->particles)
        {
            const float scale = get_scale(*effect, particle);
            if (!out.has_room())
                return;
            if (particle.ticks_left == 0 || !(scale > 0))
                continue;
            const float life = static_cast<float>(particle.ticks_left) / static_cast<float>(particle.ticks_total);
            add_fire(out, facing_quad(view, particle.position, scale * get_fire_size(life) / 2), particle.heat,
                     particle.random_a, particle.random_b);
        }
    }
}

} // namespace

void build_fire_draw_data(const c_particle_manager& particles, const c_particle_view& view, float size_factor,
                          c_particle_draw_buffers& out)
{
    build_fires(particles.fire_effects, view, out.fire,
                [&](const c_particle_effect_fire& effect, const c_particle_fire& particle)
                { return effect.intensity * size_factor * 0.15f * 20 * particle.size; });
}

void build_forest_fire_draw_data(const c_particle_manager& particles, const c_particle_view& view, float size_factor,
                                 c_particle_draw_buffers& out)
{
    build_fires(particles.forest_fire_effects, view, out.forest_fire,
                [&](const c_particle_effect_forest_fire& effect, const c_particle_fire&)
                { return effect.size_scale * effect.intensity * size_factor * 0.3f * 20; });
}

void build_flare_draw_data(const c_particle_manager& particles, const c_particle_view& view,
                           c_particle_draw_buffers& out)
{
    const auto to_byte = [](float channel)
    { return static_cast<uint8_t>(255 * std::pow(clamped(channel, 0.0f, 1.0f), 2.2f)); };
    for (const c_particle_effect_flare* const effect :
         choose_effects(particles.flare_effects, view, out.flare.capacity - out.flare.count()))
    {
        for (const c_particle_flare& particle : effect->particles)
        {
            if (particle.ticks_left == 0 || !out.flare.has_room())
                continue;
            const mm_vec3& color = particle.color;
            add_sprite(out.flare, facing_quad(view, particle.position, particle.size * particle.fade_in / 2),
                       {to_byte(color.x), to_byte(color.y), to_byte(color.z), 255}, 1 - particle.dissolve,
                       particle.random_a, particle.random_b);
        }
    }
}

void build_spark_draw_data(const c_particle_manager& particles, c_particle_draw_buffers& out)
{
    static constexpr uint32_t max_quads = 1024; // four a spark
    static constexpr float half_width = 0.025f;

    for (const mm_shared_ptr<c_particle_spark_set>& set : particles.spark_sets)
    {
        for (const c_particle_spark& spark : set->sparks)
        {
            if (spark.time_left <= 0 || out.sparks.count() >= max_quads)
                continue;
            const float glow = min(spark.time_left, 1.0f);
            const mm_color8 bright = {static_cast<uint8_t>(255 * glow), static_cast<uint8_t>(192 * glow),
                                      static_cast<uint8_t>(32 * glow), 255};
            const mm_vec3 tail = vec3_init_from_vec3d(spark.position), head = tail + spark.direction * spark.length;
            for (const mm_vec3& axis : {spark.side, spark.binormal})
            {
                const mm_vec3 edge = axis * half_width;
                const c_particle_spark_vertex corners[4] = {{tail - edge, {0, 0, 0, 255}},
                                                            {tail + edge, {0, 0, 0, 255}},
                                                            {head + edge, bright},
                                                            {head - edge, bright}};
                std::vector<c_particle_spark_vertex>& vertices = out.sparks.vertices;
                vertices.insert(vertices.end(), std::begin(corners), std::end(corners));
                vertices.insert(vertices.end(), std::rbegin(corners), std::rend(corners));
            }
        }
    }
}

void build_draw_data(const c_particle_manager& particles, const c_particle_view& view, c_particle_draw_buffers& out)
{
    out.fire.vertices.clear();
    out.flare.vertices.clear();
    out.forest_fire.vertices.clear();
    out.sprites.vertices.clear();
    out.sparks.vertices.clear();
    for (const mm_shared_ptr<c_particle_emitter>& emitter : particles.emitters)
    {
        if (emitter->definition.is_strip)
            build_ribbons(*emitter, out.sprites);
        else
            build_loose_particles(*emitter, view, out);
    }
    build_fire_draw_data(particles, view, 1, out);
    build_forest_fire_draw_data(particles, view, 1, out);
    build_flare_draw_data(particles, view, out);
    build_spark_draw_data(particles, out);
}

void c_particle_draw_buffers::create_resources(c_resource_manager_deferred& resources)
{
    fire.create_resources(resources);
    flare.create_resources(resources);
    forest_fire.create_resources(resources);
    sprites.create_resources(resources);
    sparks.create_resources(resources);
}

void c_particle_draw_buffers::send(c_resource_manager_deferred& resources) const
{
    fire.send(resources);
    flare.send(resources);
    forest_fire.send(resources);
    sprites.send(resources);
    sparks.send(resources);
}

// ---- Water ----

static void build_droplets(const c_particle_droplets& droplets, const c_particle_view& view, float reach_a_tick,
                           c_quad_buffer<mm_vec3>& out)
{
    out.vertices.clear();
    for (const c_particle_droplet& droplet : droplets)
    {
        if (droplet.ticks_left > 0 && out.has_room())
            add_points(out, facing_quad(view, droplet.position, static_cast<float>(droplet.ticks_left) * reach_a_tick));
    }
}

void build_droplet_draw_data(const c_particle_droplets& droplets, const c_particle_view& view,
                             c_quad_buffer<mm_vec3>& out)
{
    build_droplets(droplets, view, 0.001f, out);
}

void build_draw_data(const c_particle_group& group, const c_particle_view& view, mm_color8 color,
                     c_quad_buffer<c_particle_sprite_vertex>& splash, c_quad_buffer<mm_vec3>& droplets)
{
    splash.vertices.clear();
    for (const c_particle_splash& drop : group.splash)
    {
        const float left = static_cast<float>(drop.ticks_left);
        if (left > 0 && splash.has_room())
        {
            const float direction = std::atan2(drop.velocity.z, drop.velocity.x) / (2 * pi); // the same in each frame
            add_sprite(splash, facing_quad(view, drop.position, 0.02f * left), color, left / 40, direction, 0);
        }
    }
    build_droplets(group.droplets, view, 0.0001f, droplets);
}

void build_draw_data(const c_particle_water_trail_list& water, const c_particle_view& view, mm_color8 color,
                     float width_factor, c_quad_buffer<c_particle_sprite_vertex>& out)
{
    static constexpr uint32_t quads_a_piece = 4;
    static constexpr float lifetime = 300;

    out.vertices.clear();
    for (const mm_shared_ptr<c_particle_water_trail>& trail : water.trails)
    {
        for (uint32_t k = 0; k + 1 < trail->points.size() && out.has_room(quads_a_piece); ++k)
        {
            const c_particle_water_point& point = trail->points[k];
            if (point.ticks_left == 0)
                continue;
            const float life = static_cast<float>(point.ticks_left) / lifetime, fade = life * life;
            const float reach = point.width * (1 - fade) * width_factor * 8;
            mm_color8 tint = point.custom_color ? point.color : color;
            tint.a = static_cast<uint8_t>(static_cast<float>(min(tint.a, color.a)) * fade); // It thins as it spreads.
            for (uint32_t i = 0; i < quads_a_piece; ++i)
            {
                const float t = static_cast<float>(i) / quads_a_piece;
                const mm_vec3d centre = lerp(point.position, trail->points[k + 1].position, t);
                add_sprite(out, facing_quad(view, centre, reach), tint, fade, point.offset_a + t, point.offset_b + t);
            }
        }
    }
}

void build_draw_data(const c_scene_weather_particles& weather, const c_particle_view& view,
                     c_quad_buffer<c_weather_burst_vertex>& out)
{
    out.vertices.clear();
    for (const c_weather_particle_burst& burst : weather.bursts)
    {
        const mm_vec3 origin = vec3_init_from_vec3d(burst.origin);
        for (const c_weather_particle_burst_particle& drop : burst.particles)
        {
            if (drop.remaining_life == 0 || !out.has_room())
                continue;
            const float reach = 0.03f * static_cast<float>(drop.remaining_life) / 20;
            for (const mm_vec3& corner : facing_quad(view, drop.position, reach).corners)
                out.vertices.push_back({corner, origin});
        }
    }
}

void build_billboards(const c_spray_particle_system& spray, const c_particle_view& view, mm_color8 color,
                      uint32_t level, c_quad_buffer<c_particle_sprite_vertex>& out)
{
    static constexpr uint32_t finest_level = 8;

    const float reach_a_tick = 0.02f * static_cast<float>(1u << (finest_level - min(level, finest_level)));
    out.vertices.clear();
    for (const c_spray_particle& particle : spray.particles)
    {
        const float left = static_cast<float>(particle.life);
        if (left > 0 && out.has_room())
            add_sprite(out, facing_quad(view, particle.position, left * reach_a_tick), color, left / 40,
                       particle.jitter_a, particle.jitter_b);
    }
}

void build_geometry(const c_wake_patch_set& wake, c_quad_buffer<c_wake_vertex>& out)
{
    out.vertices.clear();
    for (const c_wake_patch& patch : wake.patches)
    {
        if (!patch.is_active() || !out.has_room())
            continue;
        const float cosine = std::cos(patch.angle), sine = std::sin(patch.angle);
        const float fade = lerp(0.1f, 1.0f, static_cast<float>(patch.age) / static_cast<float>(patch.lifetime));
        for (uint32_t i = 0; i < 4; ++i)
        {
            const mm_vec2 corner = (sprite_uv[i] - mm_vec2{0.5f, 0.5f}) * (2 * patch.get_half_size());
            const mm_vec3 turned = {cosine * corner.x + sine * corner.y, 0, cosine * corner.y - sine * corner.x};
            out.vertices.push_back({vec3_init_from_vec3d(patch.position) + turned, sprite_uv[i], {0, 1, 0}, {fade}});
        }
    }
}

// ---- Debris and specks ----

void render_debris(const c_weather_tornado& tornado, const c_particle_view& view,
                   c_quad_buffer<c_particle_sprite_vertex>& out)
{
    const float flicker = std::sin(tornado.time) * 0.1f;
    out.vertices.clear();
    for (const c_weather_tornado_debris& piece : tornado.debris)
    {
        const float life = static_cast<float>(piece.remaining_life) / static_cast<float>(piece.initial_life);
        if (out.has_room())
            add_sprite(out, facing_quad(view, piece.position, piece.size * (2 - life) / 2), piece.color,
                       max(flicker + 0.5f * life, 0.0f), piece.size, 0);
    }
}

void build_draw_data(const c_particle_ambient_field& field, const mm_vec3d& camera, const c_particle_view& view,
                     c_quad_buffer<mm_vec3>& out)
{
    static constexpr double side = c_particle_ambient_field::cell_size;

    out.vertices.clear();
    for (const c_particle_ambient_field::mote& speck : field.motes)
    {
        mm_vec3d position;
        for (uint32_t axis = 0; axis < 3; ++axis)
        {
            const double end = camera[axis] + side / 2; // Upper bound of the cube around the camera.
            position[axis] = (std::floor(end / side) + speck.position[axis]) * side;
            position[axis] -= position[axis] > end ? side : 0;
        }
        if (out.has_room())
            add_points(out, facing_quad(view, position - camera, 0.005f));
    }
}
