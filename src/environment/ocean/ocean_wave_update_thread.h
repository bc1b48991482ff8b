// The worker thread that computes the waves, one job per tick.
#pragma once

#include "environment/ocean/ocean_waves.h"
#include "foundation/threads/signal.h"
#include "foundation/threads/thread.h"

class c_scene_ocean_wave_update_thread_object final : public mm_thread_object
{
public:
    struct job
    {
        float time = 0; // s
        float choppiness = 0;
        float amplitude = 0;
        mm_vec2 wind;
        c_ocean_surface_table* table = nullptr; // Must not be read until the job is done.
        bool has_cells = true;                  // Whether to prepare the table for searches.
        bool is_shaded = false;                 // Whether to compute normals and foam.
    };

    explicit c_scene_ocean_wave_update_thread_object(uint32_t& random_state);
    ~c_scene_ocean_wave_update_thread_object();

    void start_job(const job& next);
    void wait_until_done();

private:
    void on_start() override;
    void tick() override;
    void update_ocean_waves(const job& work);

    c_ocean_waves waves;
    float built_amplitude = 0; // The amplitude that the current spectrum was built with.
    mm_vec2 built_wind;

    std::mutex job_lock; // Guards the members below; not held while a job runs.
    mm_signal job_signal;
    mm_signal done_signal;
    job current;
    bool done = true;
    bool leaving = false;
};
