// What players get for the crates that they find.
#include "game/requests/rewards.h"
#include "serialisation/game_settings.h"
#include "server/industry/industry_session.h"

TEST(found_crates, pay_far_less_than_a_rescue)
{
    const bool had_all = std::exchange(get_game_mode_settings().unlock_all_components, true);
    int32_t least = INT32_MAX, most = 0;
    for (int i = 0; i < 1000; ++i)
    {
        mm_ring_queue<c_granted_reward> rewards;
        add_random_loot_reward(rewards);
        ASSERT_EQ(rewards.size(), 1u);
        least = std::min(least, rewards[0].amount);
        most = std::max(most, rewards[0].amount);
    }
    get_game_mode_settings().unlock_all_components = had_all;
    EXPECT_EQ(least, read_economy("FOUND_CRATE_LEAST"));
    EXPECT_EQ(most, read_economy("FOUND_CRATE_MOST"));
    EXPECT_LT(3 * most, read_economy("RESCUE_REWARD"));
}
