// An addon without files that records every callback except "onTick":
//
//     test_addon addon(*scene.scripts);
//     ...
//     EXPECT_THAT(addon.take_calls(), ElementsAre("onVehicleDespawn 7 -1", "onFireExtinguished 1.0 2.0 3.5"));
//
// Integers print without a decimal point, and a matrix as its position "(1.0 2.0 3.0)". The host must outlive it.
#pragma once

#include "scripting/host/script_host.h"
#include "scripting/host/script_instance.h"

#include <gmock/gmock.h>
#include <lua.h>

class test_addon
{
public:
    // Callbacks defined in `source` replace the recording ones; they can call hear(name, ...) to record.
    explicit test_addon(c_playlist_script_host& host, const std::string& source = "")
        : test_addon(host.add_script(), source)
    {
    }

    test_addon(c_playlist_script_instance& instance, const std::string& source) : script(instance.script)
    {
        instance.source = source;
        script.path = "data/missions/test";
        script.start(listener);
        script.run_source(source);
    }

    // Returns the calls since the last time that start with the prefix, and drops the others.
    std::vector<std::string> take_calls(const std::string& beginning = "")
    {
        mm_ring_queue<mm_string> lines;
        mm_string(evaluate("table.concat(heard, '\\n')")).split("\n", lines);
        script.run_source("heard = {}");
        std::vector<std::string> calls;
        for (const mm_string& line : lines)
        {
            if (!line.empty() && line.view().starts_with(beginning))
                calls.emplace_back(line.view());
        }
        return calls;
    }

    // Evaluates a Lua expression and returns its values separated by spaces, or the error.
    std::string evaluate(const std::string& expression) { return evaluate(script, expression); }
    static std::string evaluate(c_playlist_lua_script& script, const std::string& expression)
    {
        const std::string source = "local values = table.pack(" + expression + ") " +
                                   "for i = 1, values.n do values[i] = tostring(values[i]) end " +
                                   "evaluated = table.concat(values, ' ')";
        const e_playlist_script_state state = script.state;
        const bool succeeded = script.run_source(source);
        script.state = state;
        if (!succeeded)
            return "error:" +
                   std::string(script.errors.empty() ? "" : script.errors.take_at(script.errors.size() - 1).view());
        lua_getglobal(script.get_state(), "evaluated");
        const std::string result = lua_tostring(script.get_state(), -1);
        lua_pop(script.get_state(), 1);
        return result;
    }

    c_playlist_lua_script& script;

private:
    static constexpr const char* listener = R"lua(
        heard = {}
        function hear(...)
            local words = table.pack(...)
            for i = 1, words.n do
                local word = words[i]
                words[i] = type(word) == "table" and "(" .. table.concat(word, " ", 13, 15) .. ")" or tostring(word)
            end
            heard[#heard + 1] = table.concat(words, " ")
        end
        for name in ([[onCreate onDestroy onCustomCommand onChatMessage onPlayerJoin onPlayerLeave onPlayerDie
            onPlayerRespawn onToggleMap onPlayerSit onPlayerUnsit onCharacterSit onCharacterUnsit onCreatureSit
            onCreatureUnsit onCharacterPickup onCreaturePickup onEquipmentPickup onEquipmentDrop onVehicleSpawn
            onVehicleLoad onVehicleUnload onVehicleTeleport onVehicleDespawn onObjectLoad onObjectUnload
            onVehicleDamaged onButtonPress onSpawnAddonComponent onTsunami onWhirlpool onMeteor onTornado onVolcano
            onFireExtinguished onForestFireSpawned onForestFireExtinguished onOilSpill httpReply]]):gmatch("%a+") do
            _ENV[name] = function(...) hear(name, ...) end
        end
    )lua";
};
