#include "audio/sound_bank.h"

TEST(sound_bank, slots_match_the_protocol)
{
    c_sound_bank bank;
    EXPECT_EQ(bank.get_slot(149), "");
    fill_sound_bank(bank);
    const std::pair<uint32_t, const char*> files[] = {
        {0, "audio/ui/sfx_gen_interact.ogg"},
        {6, "audio/ui/sfx_gen_interact.ogg"},
        {40, "audio/footsteps/cn_foot_concrete_dry_09.ogg"},
        {75, "audio/fx4/burner3.ogg"},
        {81, "audio/fx4/parachute_deploy.ogg"},
        {149, "audio/fx/connector_small.ogg"},
        {182, "audio/creature/bear_idle_10.ogg"},
        {338, "audio/creature/seal_idle_14.ogg"},
        {484, "audio/creature/tortoise_alert_09.ogg"},
        {498, "audio/creature/tortoise_alert_07.ogg"},
        {499, ""},
        {static_cast<uint32_t>(-1), ""},
    };
    for (const auto& [slot, file] : files)
        EXPECT_EQ(bank.get_slot(slot), file) << slot;

    EXPECT_EQ(bank.names.size(), 498u);
    fill_sound_bank(bank);
    EXPECT_EQ(bank.names.size(), 498u);
}

TEST(sound_bank, keeps_one_entry_for_each_name)
{
    c_sound_bank bank;
    for (const char* name : {"audio/a.ogg", "audio/A.ogg", "", "audio/a.ogg", ""})
        EXPECT_EQ(bank.intern_sound_name(name), name);
    EXPECT_EQ(bank.names, (mm_ring_queue<mm_string>{"audio/a.ogg", "audio/A.ogg", ""}));
}
