#include "platform/application_data.h"

#include "foundation/clock.h"
#include "platform/http_task.h"
#include "platform/p2p/p2p_service.h"
#include "platform/platform.h"
#include "platform/settings/content_packs.h"
#include "support/http_listener.h"
#include "support/run_until.h"

TEST(application_data, join_request_sets_the_connect_target)
{
    const struct
    {
        const char* text;
        bool is_request;
        uint64_t server;
    } cases[] = {
        {"+connect 72197232014746588", true, 72197232014746588},
        {"+connect  7 extra", true, 7},
        {"+connect abc", true, 0},
        {"+connect 99999999999999999999", true, 0},
        {"+connect ", true, 0},
        {"+connect", false, 5},
        {"connect 1", false, 5},
        {" +connect 1", false, 5},
        {"", false, 5},
    };
    for (const auto& wanted : cases)
    {
        mm_p2p_service service;
        uint64_t connect_target = 5;
        c_application_data data(nullptr, connect_target, nullptr, service);
        service.join(wanted.text);
        service.RunCallbacks();
        EXPECT_EQ(data.join_requested, wanted.is_request) << wanted.text;
        EXPECT_EQ(connect_target, wanted.server) << wanted.text;
    }
}

TEST(application_data_slow, starts_its_http_tasks_two_seconds_apart)
{
    mm_platform platform;
    http_listener listener;
    uint64_t connect_target = 0;
    const uint32_t start = get_time_milliseconds();
    c_application_data data(nullptr, connect_target, nullptr);
    for (const char* path : {"/1", "/2", "/3"}) // the last one is destroyed with its owner
    {
        auto task = std::make_unique<mm_http_manager_task>();
        task->set_request("127.0.0.1", path, 5000, listener.port);
        data.add_http_task(std::move(task));
    }

    uint32_t started = 0;
    for (const std::string path : {"/1", "/2"})
    {
        ASSERT_TRUE(poll_until([&] { return listener.was_called(); }, [&] { data.update_http_tasks(platform); }));
        EXPECT_TRUE(listener.receive().starts_with("GET " + path));
        EXPECT_GT(get_time_milliseconds() - start, ++started * 2000);
        listener.send("HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
    }
}

TEST(content_packs, are_encoded_as_a_bit_mask)
{
    c_content_pack_mask mask;
    for (const uint32_t bits : {0u, 1u, 2u, 3u, 0u})
    {
        get_content_pack_flags() = {.weapons_content_enabled = (bits & 1) != 0, .arid_content_enabled = bits > 1};
        mask.set_from_flags();
        EXPECT_EQ(mask.mask, bits);
        EXPECT_EQ(is_arid_content_enabled(), bits > 1);
    }
}
