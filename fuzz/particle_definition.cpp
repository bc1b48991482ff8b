// Emits and updates particles from an arbitrary definition. Their number and lifetime must stay within bounds.
#include "environment/particles/particle_draw_data.h"
#include "environment/particles/particle_manager.h"
#include "foundation/io/archive.h"
#include "require.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    mm_archive archive(e_archive_format::xml, false);
    if (!archive.load_text(std::string_view(reinterpret_cast<const char*>(data), size)))
        return 0;
    c_particle_manager manager;
    archive.serialize("definition", manager.definitions[0]);

    const mm_shared_ptr<c_particle_emitter> emitter = manager.create_emitter(0);
    emitter->emit({.velocity = {1, 2, 3}, .extents = {1, 1, 1}}, 0.6f);
    require(emitter->particles.size() <= 4096);
    emitter->emit({.position = {2, 0, 0}}, 0.6f);
    emitter->emit({.position = {4, 0, 0}}, 0);
    c_particle_draw_buffers drawn;
    for (int tick = 0; tick < 3; ++tick)
    {
        manager.update({0.1f, 0, 0});
        build_draw_data(manager, {{1, 0, 0}, {0, 1, 0}}, drawn);
        require(drawn.sprites.count() + drawn.fire.count() <= 2 * c_particle_draw_buffers::capacity);
    }
    for (c_particle& particle : emitter->particles)
        require(particle.lifetime >= 1 / 60.0f);
    return 0;
}
