#include "render/base/resources/resource_buffer.h"
#include "scene/streaming/vehicle_streaming.h"
#include "server/drawing/screen_session.h"

namespace
{
struct slow_pictures_slow : screen_session
{
    struct counts
    {
        uint32_t gl_buffers;
        size_t resources;

        bool operator==(const counts&) const = default;
    };
    counts get_counts() const
    {
        return {g_gpu_statistics.buffer_count, client.application.resource_manager->get_resource_count()};
    }
};
} // namespace

// The logic runs 60 times for each frame, and in between one vehicle comes and the previous one goes.
TEST_F(slow_pictures_slow, each_frame_shows_the_newest_vehicle_and_frees_the_previous_one)
{
    const auto count_red = [](const std::vector<mm_color8>& pixels)
    {
        return std::ranges::count_if(pixels, [](mm_color8 pixel)
                                     { return pixel.r > 100 && pixel.r > 2 * pixel.g && pixel.r > 2 * pixel.b; });
    };
    vehicle_design block;
    for (int x = -2; x <= 2; ++x)
        block.add("01_block", {x, 0, 0}, R"(bc="FF0000")");

    ASSERT_EQ(count_red(take_picture()), 0);
    uint32_t previous = spawn(block, {0, 0, 3});
    ASSERT_GT(count_red(take_picture("slow_picture")), 100);
    const counts before = get_counts();
    for (int i = 0; i < 20; ++i)
    {
        const uint32_t next = spawn(block, {0, 0, 3});
        despawn_vehicle(world, *world.vehicles->find_record(previous), 0);
        previous = next;
        session.run(60);
        ASSERT_GT(count_red(take_picture()), 100) << i;
    }
    take_picture(); // Deletes what the last despawn released.
    EXPECT_EQ(get_counts().gl_buffers, before.gl_buffers);
    EXPECT_LE(get_counts().resources, before.resources);
}
