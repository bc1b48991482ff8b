#include "audio/audio_environment_manager.h"
#include "audio/audio_logic_emitter.h"
#include "audio/audio_loop_emitter.h"
#include "audio/audio_start_loop_end_emitter.h"
#include "audio/audio_toggle_sound.h"
#include "audio/sfx_definition.h"

using e_state = c_audio_loop_emitter::e_state;

static c_sfx_definition sound_with_layers(size_t count)
{
    c_sfx_definition sound;
    sound.layers.resize(count);
    return sound;
}

static c_audio_sound_handle make_sound()
{
    return {mm_shared_ptr<c_audio_sample>(new c_audio_sample), 7};
}

TEST(audio_positional_manager, stop_removes_sample_from_channels_and_queue)
{
    c_audio_positional_manager manager;
    const c_audio_sound_handle stopped = make_sound(), other = make_sound();
    manager.channels[3] = manager.channels[15] = stopped.sample;
    manager.channels[4] = other.sample;
    for (int i = 0; i < 40; ++i)
        manager.queue.push_back(i % 4 == 1 ? stopped : other);
    manager.queue.emplace_back(); // an empty one

    manager.stop_sample(nullptr);
    EXPECT_EQ(manager.queue.size(), 41u);
    manager.stop_sample(stopped.sample.get());
    EXPECT_EQ(stopped.sample.owner_count(), 1);
    EXPECT_EQ(manager.queue.size(), 31u);
    EXPECT_EQ(other.sample.owner_count(), 32);

    const c_audio_sound_handle played = manager.play("audio/fx4/sonar.ogg", {}, 2, 40, 1, 1, 1);
    EXPECT_FALSE(played.sample);
    EXPECT_EQ(played.tag, 0u);
}

TEST(audio_loop_emitter, starts_loops_and_stops_with_its_owner)
{
    c_sfx_definition engine = sound_with_layers(1);
    engine.layers[0].sfx_loop_blend_duration = 5;
    c_audio_loop_emitter emitter;
    emitter.update(1, true, {1, 2, 3}, 1, 1);
    EXPECT_EQ(emitter.state, e_state::idle) << "without a definition";

    emitter.set_definition(0, &engine);
    emitter.update(0.5f, true, {1, 2, 3}, 2, 1);
    EXPECT_EQ(emitter.state, e_state::looping);
    EXPECT_EQ(emitter.gain, 0.5f);
    EXPECT_EQ(emitter.loop_blend.current, 0);
    // The first step after a restart doesn't move a fade yet, and a value snaps when its duration is over.
    for (int i = 0; i < 6; ++i)
        emitter.update(1, true, {}, 1, 1);
    EXPECT_EQ(emitter.loop_blend.current, 1);
    EXPECT_FLOAT_EQ(emitter.fade.current, 0.6f);

    emitter.set_playing(false, {});
    EXPECT_EQ(emitter.state, e_state::stop_requested);
    emitter.set_playing(true, {});
    EXPECT_EQ(emitter.state, e_state::start_requested) << "a stop can still be taken back";
    emitter.update(1, false, {4, 5, 6}, 1, 1);
    EXPECT_EQ(emitter.state, e_state::idle);
    EXPECT_EQ(emitter.fade.target, 0);
    EXPECT_EQ(emitter.position, mm_vec3d(4, 5, 6));
}

TEST(audio_loop_emitter, advances_once_per_audible_layer)
{
    const struct
    {
        size_t layers;
        float target;
        float level;
        float steps; // Fade steps after ten calls.
    } cases[] = {{1, 1, 1, 10}, {3, 0.5f, 0.5f, 20}, {2, -5, 0, 20}, {3, NAN, 0, 20}, {0, 1, 0, 0}};
    for (const auto& row : cases)
    {
        const c_sfx_definition sound = sound_with_layers(row.layers);
        c_audio_loop_emitter emitter;
        emitter.set_definition(0, &sound);
        emitter.fade.duration = 100;
        emitter.set_playing(true, {});
        for (int i = 0; i < 10; ++i)
            emitter.set_level(1, 1, row.target);
        EXPECT_FLOAT_EQ(emitter.level, row.level) << row.layers;
        EXPECT_EQ(emitter.fade.step, row.steps) << row.layers;
    }
}

TEST(audio_loop_emitter, plays_once)
{
    const c_sfx_definition sound = sound_with_layers(1);
    c_audio_loop_emitter emitter;
    emitter.set_definition(0, &sound);
    emitter.play(1, 1, {}, false);
    emitter.update_layer(0);
    EXPECT_EQ(emitter.state, e_state::idle);
    EXPECT_EQ(emitter.fade.target, 1);

    emitter.play(1, 1, {}, false);
    emitter.set_playing(false, {});
    EXPECT_EQ(emitter.state, e_state::idle) << "there is no loop to end";

    emitter.play(1, 1, {}, true);
    emitter.update_layer(0);
    EXPECT_EQ(emitter.fade.target, 0);
}

TEST(audio_logic_emitter, follows_its_targets_and_fades)
{
    c_audio_logic_emitter emitter;
    const auto update = [&](bool on) { emitter.update(5, on, {}, 1, 1, 1, 0.75f, 10); };
    emitter.start_sound = emitter.loop_sound = emitter.end_sound = make_sound();
    for (float volume : {1, 2, 3, 4, 5, 5})
    {
        update(true);
        EXPECT_EQ(emitter.volume, volume);
    }
    EXPECT_EQ(emitter.fade.current, 0.5f);
    EXPECT_FALSE(emitter.start_sound.sample);
    EXPECT_FALSE(emitter.loop_sound.sample);
    EXPECT_EQ(emitter.end_sound.sample.owner_count(), 1);
    update(false);
    EXPECT_FALSE(emitter.end_sound.sample);
    EXPECT_EQ(emitter.fade.target, 0);
    update(true);
    EXPECT_EQ(emitter.fade.target, 1);
}

TEST(audio_start_loop_end_emitter, plays_start_and_end_sounds)
{
    c_audio_start_loop_end_emitter emitter;
    emitter.start_sound = emitter.loop_sound = emitter.end_sound = make_sound();
    emitter.update({}, true);
    EXPECT_FALSE(emitter.start_sound.sample);
    EXPECT_TRUE(emitter.loop_sound.sample);
    emitter.update({}, true);
    EXPECT_FALSE(emitter.loop_sound.sample);
    EXPECT_EQ(emitter.fade.target, 1);
    emitter.update({}, false);
    EXPECT_FALSE(emitter.end_sound.sample);
    EXPECT_EQ(emitter.fade.target, 1) << "the end sound covers the loop for one more tick";
    emitter.update({}, false);
    EXPECT_EQ(emitter.fade.target, 0);
}

TEST(audio_toggle_sound, needs_thirty_ticks_to_rise_and_to_fall)
{
    c_audio_toggle_sound sound;
    const auto update = [&](bool on, float open_amount)
    {
        for (int i = 0; i < 30; ++i)
            sound.update(on, {}, open_amount);
        return sound.level;
    };
    EXPECT_EQ(update(true, 1), 0) << "before it is enabled";
    sound.is_enabled = true;
    EXPECT_EQ(update(true, 0.4f), 0);
    EXPECT_TRUE(sound.is_active);
    EXPECT_NEAR(update(true, 0.6f), 1, 1e-5);
    EXPECT_NEAR(update(false, 0.6f), 0, 1e-5);
}

TEST(ambient_sound, gain_follows_the_height_and_drops_under_water)
{
    const struct
    {
        double height;
        bool is_underwater;
        float wind, rain, ocean;
    } cases[] = {{0, false, 0, 0, 0}, {15, false, 1.5f, 0, -40}, {500, false, 10, 0, -80}, {-5, true, -20, -30, 0}};
    c_audio_environment_manager audio;
    for (const auto& row : cases)
    {
        for (int tick = 0; tick < 200; ++tick)
            audio.set_listener({0, 2 + row.height, 0}, /*sea_level*/ 2, row.is_underwater);
        EXPECT_NEAR(audio.wind.gain, row.wind, 0.001) << row.height;
        EXPECT_NEAR(audio.rain.gain, row.rain, 0.001) << row.height;
        EXPECT_NEAR(audio.ocean.gain, row.ocean, 0.001) << row.height;
    }
}
