#include "environment/particles/particle_manager.h"

#include "environment/expiring_records.h"
#include "foundation/math/values.h"
#include "platform/role.h"

static constexpr const char* definition_files[c_particle_manager::definition_count] = {
    "fire.xml",
    "flare.xml",
    "exhaust.xml",
    "exhaust_damage_1.xml",
    "exhaust_strip.xml",
    "exhaust_damage_1_strip.xml",
    "tyre_smoke.xml",
    "shark_blood.xml",
    "player_blood.xml",
    "player_blood_splash.xml",
    "player_blood_splash_underwater.xml",
    "vehicle_impact_smoke.xml",
    "vehicle_damage.xml",
    "sparks.xml",
    "explosion.xml",
    "door_spray.xml",
    "darkness.xml",
    "water_jet_strip.xml",
    "main_explosion.xml",
    "main_explosion_smoke.xml",
    "main_explosion_splash.xml",
    "main_explosion_smoke_plume.xml",
    "main_explosion_fire_plume.xml",
    "flare_launch.xml",
    "weapon_muzzle_blast.xml",
    "splash.xml",
    "steam.xml",
    "coal_dust.xml",
    "vehicle_impact_splash.xml",
    "flash.xml",
    "ash.xml",
    "volcanic_ash_lite.xml",
    "volcanic_smoke.xml",
    "volcanic_steam.xml",
    "lava_splash.xml",
    "lava_splash_small.xml",
    "big_splash.xml",
};

c_particle_manager::c_particle_manager() : particles_suppressed(g_is_dedicated_server) {}

c_particle_manager::~c_particle_manager() = default;

void c_particle_manager::load_definitions(mm_file_system& files)
{
    for (uint32_t i = 0; i < definition_count; ++i)
    {
        definitions[i].name = definition_files[i];
        definitions[i].index = i;
        definitions[i].load(files);
    }
}

void c_particle_manager::follow_settings(e_particle_effect_level level)
{
    static constexpr e_particle_effect_level reduced{1};
    particles_suppressed = g_is_dedicated_server || level == reduced;
}

void c_particle_manager::update(const mm_vec3& wind)
{
    remove_ended(emitters,
                 [&](const mm_shared_ptr<c_particle_emitter>& emitter)
                 {
                     if (emitter->particles.empty())
                         return true;
                     emitter->update(wind);
                     return false;
                 });
    remove_ended(spark_sets,
                 [](const mm_shared_ptr<c_particle_spark_set>& set) { return !(set->is_listed = !set->update()); });
    const auto update_effect = [&](const auto& effect)
    {
        effect->update(wind);
        return effect->is_spent();
    };
    remove_ended(fire_effects, update_effect);
    remove_ended(forest_fire_effects, update_effect);
    remove_ended(flare_effects, update_effect);
    update_flashes_and_glows();
}

void c_particle_manager::update_flashes_and_glows()
{
    remove_ended(light_flashes,
                 [](const mm_shared_ptr<c_particle_light_flash>& flash)
                 {
                     flash->expired = flash->ticks_left == 0;
                     flash->ticks_left -= !flash->expired;
                     return flash->expired;
                 });
    remove_ended(exhaust_glows,
                 [](const mm_shared_ptr<c_particle_exhaust_glow>& glow) { return glow.owner_count() <= 1; });
}

// ---- Emitters ----

mm_shared_ptr<c_particle_emitter> c_particle_manager::create_emitter(uint32_t definition_index)
{
    if (definition_index >= definition_count)
        return nullptr;
    return emitters.emplace_back(new c_particle_emitter(definitions[definition_index]));
}

void c_particle_manager::renew_emitter(mm_shared_ptr<c_particle_emitter>& owned, uint32_t definition_index)
{
    if (!owned || owned->particles.empty())
        owned = create_emitter(definition_index);
}

void c_particle_manager::emit_once(uint32_t definition_index, const c_particle_source& source, float magnitude)
{
    if (const mm_shared_ptr<c_particle_emitter> emitter = create_emitter(definition_index))
        emitter->emit(source, magnitude);
}

// ---- Sparks ----

bool c_particle_spark_set::update()
{
    bool is_first = true;
    remove_ended(sparks,
                 [&](c_particle_spark& spark)
                 {
                     spark.position += vec3d_init_from_vec3(spark.direction * spark.speed);
                     spark.time_left -= 1 / ticks_per_second;
                     if (spark.time_left <= 0)
                         return true;
                     bounds_min = is_first ? spark.position : vec3d_min(bounds_min, spark.position);
                     bounds_max = is_first ? spark.position : vec3d_max(bounds_max, spark.position);
                     is_first = false;
                     return false;
                 });
    return sparks.empty();
}

mm_shared_ptr<c_particle_spark_set> c_particle_manager::add_spark_set()
{
    const mm_shared_ptr<c_particle_spark_set> set(new c_particle_spark_set);
    set->is_listed = true;
    return spark_sets.push_back(set);
}

void c_particle_manager::add_spark(const mm_shared_ptr<c_particle_spark_set>& set, const mm_vec3d& position,
                                   const mm_vec3& direction, float speed, float length, float time)
{
    if (!set || g_is_dedicated_server)
        return;
    const mm_vec3 side = vec3_normalized(vec3_cross(direction, {0, 1, 0}));
    set->sparks.push_back(
        {position, direction, side, vec3_cross(direction, side), speed / ticks_per_second, length, time});
    if (!set->is_listed)
        spark_sets.push_back(set)->is_listed = true;
}

// ---- Flashes, glows and explosions ----

mm_shared_ptr<c_particle_light_flash>
c_particle_manager::add_light_flash(const mm_vec3d& position, const mm_vec3& color, float radius, uint32_t duration)
{
    return light_flashes.emplace_back(new c_particle_light_flash{
        .position = position, .color = color, .radius = radius, .ticks_left = duration, .ticks_total = duration});
}

mm_shared_ptr<c_particle_exhaust_glow> c_particle_manager::add_exhaust_glow(const mm_vec3d& position,
                                                                            const mm_vec3& axis, float size)
{
    return exhaust_glows.emplace_back(new c_particle_exhaust_glow{position, axis, size});
}

void c_particle_manager::queue_explosion(float magnitude, float emp_radius, const mm_vec3d& position,
                                         uint32_t emp_ticks)
{
    if (g_is_server)
        explosion_queue.push_back({position, magnitude, emp_radius, emp_ticks});
}
