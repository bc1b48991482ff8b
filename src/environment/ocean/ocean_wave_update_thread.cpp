#include "environment/ocean/ocean_wave_update_thread.h"

#include "environment/ocean/ocean_surface_table.h"
c_scene_ocean_wave_update_thread_object::c_scene_ocean_wave_update_thread_object(uint32_t& random_state)
    : mm_thread_object("ocean_wave"), waves(random_state)
{
}

c_scene_ocean_wave_update_thread_object::~c_scene_ocean_wave_update_thread_object()
{
    {
        std::lock_guard hold(job_lock);
        leaving = true;
        job_signal.wake_all();
    }
    stop();
}

void c_scene_ocean_wave_update_thread_object::start_job(const job& next)
{
    std::lock_guard hold(job_lock);
    current = next;
    done = false;
    job_signal.wake_all();
}

void c_scene_ocean_wave_update_thread_object::wait_until_done()
{
    std::unique_lock hold(job_lock);
    done_signal.wait(hold, [this] { return done; });
}

void c_scene_ocean_wave_update_thread_object::on_start()
{
    raise_current_thread_priority();
}

void c_scene_ocean_wave_update_thread_object::tick()
{
    job work;
    {
        std::unique_lock hold(job_lock);
        job_signal.wait(hold, [this] { return !done || leaving; });
        if (done)
            return;
        work = current;
    }
    update_ocean_waves(work);
    std::lock_guard hold(job_lock);
    done = true;
    done_signal.wake_all();
}

void c_scene_ocean_wave_update_thread_object::update_ocean_waves(const job& work)
{
    if (work.amplitude != built_amplitude || work.wind != built_wind)
    {
        waves.rebuild_spectrum(work.amplitude, work.wind);
        built_amplitude = work.amplitude;
        built_wind = work.wind;
    }
    waves.update(work.time, work.choppiness, *work.table);
    if (work.has_cells)
        work.table->build_cells();
    if (!work.is_shaded)
        return;
    waves.update_shading();
    c_ocean_surface_table::nodes& nodes = work.table->get_nodes();
    for (uint32_t i = 0; i < nodes.count; ++i)
    {
        const c_ocean_waves::shading& shading = waves.get_shading(i / nodes.row_length, i % nodes.row_length);
        nodes.normal[i] = shading.normal;
        nodes.foam[i] = shading.foam;
    }
}
