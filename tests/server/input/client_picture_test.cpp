#include "game_states/simulation/simulation_state.h"
#include "platform/role.h"
#include "scene/scene.h"
#include "support/off_screen.h"
#include "support/simulated/simulated_session.h"

TEST(client_picture_slow, joined_client_draws_the_sea_below_the_sky)
{
    simulated_session session;
    simulated_machine& client = session.start_client(2);
    c_application_state_game& application = client.application;
    application.has_graphics = true;
    ASSERT_TRUE(session.run_until(
        [&] {
            return application.get_game_state() == e_game_state::simulation && application.scene->get_local_character();
        }));
    session.run(120);
    g_is_server = g_is_dedicated_server = false;
    off_screen screen = {client.platform, *application.resource_manager, 800, 450};
    application.simulation->player_camera.pitch = 0;
    screen.capture([&] { application.render(screen.target); });
    const test_image image = screen.capture([&] { application.render(screen.target); });
    image.save("client_picture");
    EXPECT_GT(image.at(200, 420).b, image.at(200, 420).r);
    EXPECT_NE(image.at(200, 420), image.at(200, 100));
}
