// The price of scripts, beside the bare Lua library.
#include "logic/microprocessor_lua_script.h"
#include "platform/platform.h"
#include "ratio.h"

#include <lauxlib.h>
#include <lua.h>
#include <lualib.h>

// A state without any limits, and a script of a vehicle, both with the same source.
struct c_pair
{
    explicit c_pair(const char* source) : bare(luaL_newstate())
    {
        luaL_openlibs(bare);
        if (luaL_dostring(bare, source))
            std::abort();
        script.start(source, account);
    }
    ~c_pair() { lua_close(bare); }

    void compare(ratio_report& report, const char* name, double limit)
    {
        report.compare(
            name, limit,
            [&]
            {
                account->refill();
                script.tick(platform);
            },
            [&]
            {
                lua_getglobal(bare, "onTick");
                if (lua_pcall(bare, 0, 0, 0))
                    std::abort();
            });
        if (script.script_state != c_microprocessor_lua_script::e_script_state::running)
            std::abort();
    }

    lua_State* bare;
    std::shared_ptr<c_script_account> account = std::make_shared<c_script_account>();
    mm_platform platform;
    c_microprocessor_lua_script script;
};

int main()
{
    ratio_report report;
    c_pair("function onTick() end").compare(report, "an empty callback, beside a bare lua_pcall", 3);
    c_pair("function onTick() for i = 1, 10000 do math.abs(i) end end")
        .compare(report, "10,000 calls of a library function", 2);
    c_pair("text = ('speed=12; depth=-3.5; '):rep(20)\n"
           "function onTick() for k, v in text:gmatch('(%a+)=(-?[%d.]+)') do last = k end end")
        .compare(report, "40 matches of a pattern", 1.5);
    c_pair("function onTick() local t = {} for i = 1, 1000 do t[i] = i * 7919 % 1009 end table.sort(t) end")
        .compare(report, "sorting 1,000 numbers", 1.5);
    c_pair("function onTick() local t = {} for i = 1, 1000 do table.insert(t, i) end "
           "for i = 1, 1000 do table.remove(t) end end")
        .compare(report, "1,000 values into a table and out of it", 1.5);
    return report.exit_code();
}
