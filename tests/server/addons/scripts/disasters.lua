-- Plans disasters near the players, warns them and keeps a record. Administrators change the pace with
-- "?disasters MINUTES" and end it with "?disasters 0"; "?forecast" tells everybody what is coming.

g_savedata = {pause = 10, countdown = 0, plan = false, history = {}, is_calm = false}

local ticks_per_second = 60
local warning_time = 20
local history_length = 50
local safe_distance = 1500
local ticks = 0
local weather = {fog = 0, rain = 0, wind = 0.2}

local kinds = {
    {name = "tsunami", text = "A great wave is on its way. Leave the beaches!", storm = 0.4,
        start = function(place) return server.spawnTsunami(place, 0.3) end},
    {name = "whirlpool", text = "The sea begins to turn. Keep your ships away!", storm = 0.5,
        start = function(place) return server.spawnWhirlpool(place, 0.4) end},
    {name = "tornado", text = "A funnel cloud has been seen. Seek shelter!", storm = 0.9,
        start = function(place) return server.spawnTornado(place) end},
    {name = "meteor", text = "Something bright is falling from the sky!", storm = 0.1,
        start = function(place) return server.spawnMeteor(place, 0.2, false) end},
}

local function warn(text)
    server.notify(-1, "Disaster warning", text, 2)
    server.announce("Observatory", text)
end

local function choose_player()
    local players = {}
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= 0 then
            players[#players + 1] = player
        end
    end
    return #players > 0 and players[math.random(#players)] or nil
end

local function choose_place(peer)
    local place, ok = server.getPlayerPos(peer)
    if not ok then
        return nil
    end
    local angle = math.random() * 2 * math.pi
    return {
        x = place[13] + math.cos(angle) * safe_distance,
        z = place[15] + math.sin(angle) * safe_distance,
    }
end

local function plan_next()
    local player = choose_player()
    local place = player and choose_place(player.id)
    if not place then
        return
    end
    local kind = math.random(#kinds)
    g_savedata.plan = {kind = kind, x = place.x, z = place.z, seconds = warning_time, near = player.name}
    warn(kinds[kind].text)
end

local function remember(plan, has_started)
    table.insert(g_savedata.history, {
        name = kinds[plan.kind].name,
        near = plan.near,
        day = server.getDateValue(),
        has_started = has_started,
    })
    if #g_savedata.history > history_length then
        table.remove(g_savedata.history, 1)
    end
end

local function carry_out(plan)
    local kind = kinds[plan.kind]
    remember(plan, kind.start(matrix.translation(plan.x, 0, plan.z)))
    g_savedata.plan = false
    g_savedata.countdown = g_savedata.pause
end

-- Storms grow before a disaster and fade after it. The weather only follows while "override_weather" is on.
local function update_weather()
    local goal = g_savedata.plan and kinds[g_savedata.plan.kind].storm or 0.2
    weather.wind = weather.wind + (goal - weather.wind) * 0.1
    weather.rain = math.max(0, weather.wind - 0.3)
    weather.fog = weather.rain * 0.5
    server.setWeather(weather.fog, weather.rain, weather.wind)
end

function onCreate(is_new_world)
    server.setGameSetting("override_weather", true)
    if is_new_world then
        g_savedata.countdown = g_savedata.pause
    end
end

function onDestroy()
    server.setGameSetting("override_weather", false)
end

function onPlayerJoin(account, name, peer)
    if g_savedata.plan then
        server.notify(peer, "Disaster warning", kinds[g_savedata.plan.kind].text, 2)
    end
end

function onCustomCommand(message, peer, is_admin, is_auth, command, argument)
    if command == "?forecast" then
        local plan = g_savedata.plan
        local text = plan and "A " .. kinds[plan.kind].name .. " near " .. plan.near or
            "Nothing for " .. math.ceil(g_savedata.countdown) .. " seconds"
        server.announce("Observatory", text, peer)
    elseif command == "?disasters" and is_admin then
        local minutes = tonumber(argument) or 0
        g_savedata.is_calm = minutes <= 0
        g_savedata.pause = math.max(minutes * 60, 1)
        g_savedata.countdown = math.min(g_savedata.countdown, g_savedata.pause)
        g_savedata.plan = false
    end
end

function onTick()
    ticks = ticks + 1
    if ticks % ticks_per_second ~= 0 then
        return
    end
    update_weather()
    if g_savedata.is_calm then
        return
    end
    if g_savedata.plan then
        g_savedata.plan.seconds = g_savedata.plan.seconds - 1
        if g_savedata.plan.seconds <= 0 then
            carry_out(g_savedata.plan)
        end
    else
        g_savedata.countdown = g_savedata.countdown - 1
        if g_savedata.countdown <= 0 then
            plan_next()
        end
    end
end
