#include "audio/sound_bank.h"

#include <algorithm>

// A run of consecutively numbered files, which takes one slot per file.
struct sound_files
{
    std::string_view first;
    uint32_t count = 1;
};

// The order defines the slot numbers, which are sent over the network. Do not reorder.
static constexpr sound_files slot_files[] = {
    {"audio/ui/sfx_gen_interact.ogg"},
    {"audio/misc/sfx_hud_examine_2.ogg"},
    {"audio/ui/sfx_hud_dialogue_arrow.ogg"},
    {"audio/ui/sfx_gen_badinput.ogg"},
    {"audio/fx/servo_small_start.ogg"},
    {"audio/ui/sfx_gen_continuetext.ogg"},
    {"audio/ui/sfx_gen_interact.ogg"},
    {"audio/ui/sfx_hud_direction.ogg"},
    {"audio/fx/servo_small_end.ogg"},
    {"audio/fx2/tidewright_setactivemission.ogg"},
    {"audio/fx/wind_outdoor_low.ogg"},
    {"audio/fx/wind_outdoor_medium.ogg"},
    {"audio/fx/wind_outdoor_high.ogg"},
    {"audio/fx/wind_indoor_low.ogg"},
    {"audio/fx/wind_indoor_medium.ogg"},
    {"audio/fx/wind_indoor_high.ogg"},
    {"audio/fx/ocean_low.ogg"},
    {"audio/fx/ocean_medium.ogg"},
    {"audio/fx/ocean_high.ogg"},
    {"audio/fx/ocean_low_indoor.ogg"},
    {"audio/fx/ocean_medium_indoor.ogg"},
    {"audio/fx/ocean_high_indoor.ogg"},
    {"audio/fx/rain_outdoor_low.ogg"},
    {"audio/fx/rain_outdoor_medium.ogg"},
    {"audio/fx/rain_outdoor_high.ogg"},
    {"audio/fx/rain_indoor_low.ogg"},
    {"audio/fx/rain_indoor_medium.ogg"},
    {"audio/fx/rain_indoor_high.ogg"},
    {"audio/elevator/cn_elevator_start.ogg"},
    {"audio/elevator/cn_elevator_lp.ogg"},
    {"audio/elevator/cn_elevator_end.ogg"},
    {"audio/footsteps/cn_foot_concrete_dry_00.ogg", 10},
    {"audio/fx2/tidewright_underwater_loop.ogg"},
    {"audio/fx2/tidewright_water_submerge_01.ogg", 3},
    {"audio/fx2/tidewright_water_emerge_01.ogg", 3},
    {"audio/fx2/tidewright_jump_01.ogg", 3},
    {"audio/fx2/tidewright_land_01.ogg", 3},
    {"audio/fx2/tidewright_injury_01.ogg", 3},
    {"audio/fx2/tidewright_explosion_medium_close_01.ogg", 3},
    {"audio/fx2/tidewright_explosion_medium_distant_01.ogg", 3},
    {"audio/fx2/tidewright_explosion_large_close_01.ogg", 3},
    {"audio/fx2/tidewright_explosion_large_distant_01.ogg", 3},
    {"audio/fx2/tidewright_fasttravelwhoosh.ogg"},
    {"audio/fx4/burn_fizz.ogg"},
    {"audio/fx4/burn_thud.ogg"},
    {"audio/fx4/burner.ogg"},
    {"audio/fx4/burner_distant.ogg"},
    {"audio/fx4/burner2.ogg", 2},
    {"audio/fx4/jet_starter_start.ogg"},
    {"audio/fx4/jet_starter_loop.ogg"},
    {"audio/fx4/jet_starter_end.ogg"},
    {"audio/fx3/tidewright_smallengine_loop.ogg"},
    {"audio/fx4/train_brakes.ogg"},
    {"audio/fx4/parachute_deploy.ogg"},
    {"audio/fx4/parachute_loop.ogg"},
    {"audio/fx4/tree_fire.ogg"},
    {"audio/fx4/tree_fall.ogg"},
    {"audio/fx4/tree_rustle.ogg"},
    {"audio/fx4/flare_launch.ogg"},
    {"audio/fx4/flare_launch_2.ogg"},
    {"audio/fx4/flare_ignite.ogg"},
    {"audio/fx4/flare_burn.ogg"},
    {"audio/fx4/spark.ogg"},
    {"audio/misc/tidewright_buzzer_3.ogg"},
    {"audio/fx4/button_click.ogg"},
    {"audio/fx4/radio_click.ogg"},
    {"audio/fx4/roger_beep.ogg"},
    {"audio/fx4/torch_start.ogg"},
    {"audio/fx4/torch_loop.ogg"},
    {"audio/fx4/electric_start.ogg"},
    {"audio/fx4/electric_loop.ogg"},
    {"audio/fx4/oxygen_mask.ogg"},
    {"audio/fx4/night_vision.ogg"},
    {"audio/fx4/extinguisher_start.ogg"},
    {"audio/fx4/connect_rope.ogg"},
    {"audio/fx4/connect_cable.ogg"},
    {"audio/fx4/connect_hose.ogg"},
    {"audio/fx4/flare_reload.ogg"},
    {"audio/fx4/flare_unload.ogg"},
    {"audio/fx4/swap_equipment.ogg"},
    {"audio/fx4/equip.ogg"},
    {"audio/fx4/counter_click.ogg"},
    {"audio/fx4/valve_squeak.ogg"},
    {"audio/fx4/crank_squeak_1.ogg", 4},
    {"audio/fx4/steam_hiss_loop.ogg"},
    {"audio/fx4/speargun.ogg"},
    {"audio/fx4/pistol.ogg"},
    {"audio/fx4/smg.ogg"},
    {"audio/fx4/rifle.ogg"},
    {"audio/fx4/gunshot_0.ogg"},
    {"audio/fx4/gunshot_small_alt.ogg"},
    {"audio/fx4/gunshot_small.ogg"},
    {"audio/fx4/gun_click.ogg"},
    {"audio/fx4/autogun_heavy_fire.ogg"},
    {"audio/fx4/rocket_launch.ogg"},
    {"audio/fx4/overheat.ogg"},
    {"audio/fx4/rocket_loop.ogg"},
    {"audio/fx4/impact_small.ogg"},
    {"audio/fx4/impact_small_short.ogg"},
    {"audio/fx4/tornado.ogg"},
    {"audio/fx4/volcano_ambience.ogg"},
    {"audio/fx4/volcano_rumble.ogg"},
    {"audio/fx4/volcano_flow.ogg"},
    {"audio/fx4/meteor_loop.ogg"},
    {"audio/fx4/fish_slap_1.ogg", 3},
    {"audio/fx4/fish_splash_1.ogg", 3},
    {"audio/fx4/horror_sound_1.ogg", 6},
    {"audio/fx4/sonar.ogg"},
    {"audio/fx4/sonar_short.ogg"},
    {"audio/fx/connector_small.ogg"},
    {"audio/creature/badger_alert_01.ogg", 8},
    {"audio/creature/badger_idle_01.ogg", 8},
    {"audio/creature/bear_alert_01.ogg", 7},
    {"audio/creature/bear_idle_01.ogg", 12},
    {"audio/creature/cat_alert_01.ogg", 4},
    {"audio/creature/cat_idle_01.ogg", 6},
    {"audio/creature/chicken_alert_01.ogg", 8},
    {"audio/creature/chicken_idle_01.ogg", 11},
    {"audio/creature/cow_alert_01.ogg", 3},
    {"audio/creature/cow_idle_01.ogg", 4},
    {"audio/creature/cryptid_alert_01.ogg", 4},
    {"audio/creature/cryptid_idle_01.ogg", 8},
    {"audio/creature/deer_alert_01.ogg", 6},
    {"audio/creature/deer_idle_01.ogg", 9},
    {"audio/creature/fox_alert_01.ogg", 6},
    {"audio/creature/fox_idle_01.ogg", 6},
    {"audio/creature/goat_alert_01.ogg", 2},
    {"audio/creature/goat_idle_01.ogg", 5},
    {"audio/creature/hare_alert_01.ogg", 9},
    {"audio/creature/hare_idle_01.ogg", 4},
    {"audio/creature/horse_alert_01.ogg", 2},
    {"audio/creature/horse_idle_01.ogg", 6},
    {"audio/creature/largedog_alert_01.ogg", 7},
    {"audio/creature/largedog_idle_loop.ogg"},
    {"audio/creature/penguin_alert_01.ogg", 5},
    {"audio/creature/penguin_idle_01.ogg", 9},
    {"audio/creature/pig_alert_01.ogg", 2},
    {"audio/creature/pig_idle_01.ogg", 9},
    {"audio/creature/seal_alert_01.ogg", 5},
    {"audio/creature/seal_idle_01.ogg", 10},
    {"audio/creature/seal_idle_12.ogg", 3},
    {"audio/creature/sheep_alert_01.ogg", 5},
    {"audio/creature/sheep_idle_01.ogg", 13},
    {"audio/creature/smalldog_alert_01.ogg", 8},
    {"audio/creature/wildcat_alert_01.ogg", 5},
    {"audio/creature/wildcat_idle_01.ogg", 5},
    {"audio/creature/wolf_alert_01.ogg", 7},
    {"audio/creature/wolf_idle_01.ogg", 9},
    {"audio/creature/zombie_attack_01.ogg", 8},
    {"audio/creature/zombie_idle_01.ogg", 5},
    {"audio/creature/zombie_pain_01.ogg", 5},
    {"audio/creature/bighorn_alert_01.ogg", 8},
    {"audio/creature/bighorn_idle_01.ogg", 6},
    {"audio/creature/buffalo_alert_01.ogg", 4},
    {"audio/creature/buffalo_idle_01.ogg", 8},
    {"audio/creature/crocodile_alert_01.ogg", 3},
    {"audio/creature/crocodile_idle_01.ogg", 12},
    {"audio/creature/lizard_alert_01.ogg", 7},
    {"audio/creature/lizard_idle_01.ogg", 3},
    {"audio/creature/mountainlion_alert_01.ogg", 6},
    {"audio/creature/mountainlion_idle_01.ogg", 11},
    {"audio/creature/roadrunner_idle_01.ogg", 6},
    {"audio/creature/tortoise_alert_08.ogg", 2},
    {"audio/creature/tortoise_idle_01.ogg", 7},
    {"audio/creature/tortoise_alert_01.ogg", 7},
};

static constexpr uint32_t count_slot_files()
{
    uint32_t count = 0;
    for (const sound_files& files : slot_files)
        count += files.count;
    return count;
}
static_assert(count_slot_files() == c_sound_bank::slot_count);

mm_string c_sound_bank::intern_sound_name(const mm_string& name)
{
    const auto found = std::find(names.begin(), names.end(), name);
    return found != names.end() ? *found : names.push_back(name);
}

const mm_string& c_sound_bank::get_slot(uint32_t index) const
{
    static const mm_string none;
    return index < slot_count ? slots[index] : none;
}

// Returns the name of the file `offset` places after the first one of a run.
static mm_string name_in_run(std::string_view first, uint32_t offset)
{
    mm_string name = first;
    char* const end = name.end() - std::string_view(".ogg").size();
    for (char* digit = end - 1; offset; --digit)
    {
        offset += static_cast<uint32_t>(*digit - '0');
        *digit = static_cast<char>('0' + offset % 10);
        offset /= 10;
    }
    return name;
}

void fill_sound_bank(c_sound_bank& bank)
{
    mm_string* slot = bank.slots;
    for (const sound_files& files : slot_files)
    {
        for (uint32_t i = 0; i < files.count; ++i)
            *slot++ = bank.intern_sound_name(name_in_run(files.first, i));
    }
}
