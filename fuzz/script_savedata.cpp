// Loads arbitrary script save data, and checks that it round-trips without loss.
#include "require.h"
#include "scripting/host/playlist_lua_script.h"

#include <lua.h>

// Compares tables down to the maximum saved depth. NaN equals NaN here.
static constexpr const char* comparing = R"lua(
    function covers(a, b, depth)
        if type(a) ~= "table" or type(b) ~= "table" then return a == b or (a ~= a and b ~= b) end
        for key, value in pairs(depth <= 256 and a or {}) do
            if not covers(value, b[key], depth + 1) then return false end
        end
        return true
    end
    function onCreate() before = g_savedata end
    function onDestroy() if not (covers(before, g_savedata, 1) and covers(g_savedata, before, 1)) then differ() end end
)lua";

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size)
{
    c_playlist_lua_script script;
    script.start(comparing);
    if (script.load_savedata(std::string_view(reinterpret_cast<const char*>(bytes), size)))
    {
        script.call_callback("onCreate", {});
        mm_string saved;
        require(script.save_savedata(saved) && script.load_savedata(saved));
        script.call_callback("onDestroy", {});
    }
    require(script.errors.empty() && lua_gettop(script.get_state()) == 0);
    return 0;
}
