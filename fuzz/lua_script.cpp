// Runs arbitrary text as a microcontroller script, with its callbacks. The script must not crash, run forever or leak
// memory.
#include "logic/links/logic_data.h"
#include "logic/microprocessor/microprocessor_lua_script.h"
#include "platform/platform.h"
#include "require.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size)
{
    static mm_platform platform;
    const auto account = std::make_shared<c_script_account>();
    account->spend(c_script_account::max_time - 5'000'000);
    c_vehicle_logic_data_composite input, output;
    input.channels[0] = 1e30f;
    {
        c_microprocessor_lua_script script;
        script.io.input = &input;
        script.io.output = &output;
        c_screen_draw_list list;
        script.screen.commands = &list;
        script.screen.drawing = true;
        script.start(std::string_view(reinterpret_cast<const char*>(data), size), account);
        for (int i = 0; i < 2; ++i)
        {
            account->refill();
            script.tick(platform);
        }
        require(script.get_memory_used() <= c_microprocessor_lua_script::max_memory);
        require(script.script_state == c_microprocessor_lua_script::e_script_state::running ||
                !script.error_text.empty());
    }
    require(account->get_memory_taken() == 0);
    return 0;
}
