-- Two ships sail a route in line, and a helicopter goes with them. "?mayday" sends the helicopter to the caller.
-- The vehicles "convoy_ship" and "convoy_helicopter" need a seat with the name "Helm".

g_savedata = {units = {}, leg = 1, laps = 0, arrivals = {}}

local route = {{x = 60, z = 380}, {x = -150, z = 300}, {x = -100, z = 120}, {x = 120, z = 150}}
local flight_height = 60
local start_height = 150 -- the helicopter falls until its rotor is fast enough
local near_point = 130  -- a ship stops 100 m before its target
local near_caller = 60
local start = {x = 0, y = 0, z = 150}
local ticks = 0

local function say(text, peer)
    server.announce("Convoy", text, peer or -1)
end

local function at(x, y, z)
    return matrix.translation(x, y, z)
end

local function add_unit(kind, vehicle_name, x, y, z)
    local vehicle, ok = server.spawnVehicle(at(x, y, z), vehicle_name)
    if not ok then
        return say("There is no vehicle \"" .. vehicle_name .. "\".")
    end
    local pilot = server.spawnCharacter(at(x, y + 4, z), 1)
    server.setCharacterData(pilot, 100, false, true)
    server.setVehicleTooltip(vehicle, "Convoy " .. kind)
    table.insert(g_savedata.units, {kind = kind, vehicle = vehicle, pilot = pilot, order = ""})
end

local function distance_to(unit, x, z)
    local place, ok = server.getVehiclePos(unit.vehicle)
    return ok and matrix.distance(place, at(x, place[14], z)) or math.huge
end

-- Where the unit should be now. The second ship and the helicopter keep to the side of the first.
local function get_goal(unit, index)
    if unit.kind == "helicopter" and g_savedata.caller then
        return g_savedata.caller.x, g_savedata.caller.z, flight_height
    end
    local point = route[math.floor(g_savedata.leg)]
    local side = (index - 1) * 70
    return point.x + side, point.z, unit.kind == "helicopter" and flight_height or 0
end

-- Orders are given again after a reload, and whenever the pilot had to be seated again.
local function give_order(unit, index)
    local x, z, height = get_goal(unit, index)
    local state = 1
    if unit.kind == "helicopter" and distance_to(unit, x, z) < 800 then
        state = 2 -- hover, which needs no wide turn
    end
    local order = string.format("%d %.0f %.0f", state, x, z)
    if unit.order ~= order then
        unit.order = order
        server.setAITarget(unit.pilot, at(x, height, z))
        server.setAIState(unit.pilot, state)
    end
end

-- Returns whether the pilot is in the seat. Both can only be used while a player is near.
local function is_manned(unit)
    if not server.getVehicleSimulating(unit.vehicle) or not server.getObjectSimulating(unit.pilot) then
        unit.order = ""
        return false
    end
    local vehicle, is_seated = server.getCharacterVehicle(unit.pilot)
    if is_seated and vehicle == unit.vehicle then
        return true
    end
    unit.order = ""
    server.setCharacterData(unit.pilot, 100, false, true)
    server.setSeated(unit.pilot, unit.vehicle, "Helm")
    return false
end

local function advance_route()
    for index, unit in ipairs(g_savedata.units) do
        if unit.kind == "ship" then
            local x, z = get_goal(unit, index)
            if distance_to(unit, x, z) > near_point then
                return
            end
        end
    end
    table.insert(g_savedata.arrivals, g_savedata.leg)
    say("The convoy has reached point " .. math.floor(g_savedata.leg) .. ".")
    g_savedata.leg = g_savedata.leg % #route + 1
    if g_savedata.leg == 1 then
        g_savedata.laps = g_savedata.laps + 1
    end
end

local function look_after_caller(unit)
    local caller = g_savedata.caller
    if caller and not caller.is_reached and distance_to(unit, caller.x, caller.z) < near_caller then
        caller.is_reached = true
        say("The helicopter is above " .. caller.name .. ".")
    end
end

function onCreate(is_new_world)
    for _, unit in ipairs(g_savedata.units) do
        unit.order = ""
    end
    if #g_savedata.units == 0 then
        add_unit("ship", "convoy_ship", start.x, start.y, start.z)
        add_unit("ship", "convoy_ship", start.x + 70, start.y, start.z)
        add_unit("helicopter", "convoy_helicopter", start.x + 140, start_height, start.z)
    end
end

function onVehicleDespawn(vehicle)
    for index, unit in ipairs(g_savedata.units) do
        if unit.vehicle == vehicle then
            say("We have lost a " .. unit.kind .. ".")
            server.despawnObject(unit.pilot, true)
            table.remove(g_savedata.units, index)
            return
        end
    end
end

function onCustomCommand(message, peer, is_admin, is_auth, command)
    if command == "?mayday" then
        local place, ok = server.getPlayerPos(peer)
        if ok then
            g_savedata.caller = {x = place[13], z = place[15], name = server.getPlayerName(peer), is_reached = false}
            say("We are on our way.", peer)
        end
    elseif command == "?thanks" then
        g_savedata.caller = nil
    elseif command == "?convoy" then
        for _, unit in ipairs(g_savedata.units) do
            local place = server.getVehiclePos(unit.vehicle)
            say(string.format("%s at %.0f, %.0f", unit.kind, place[13], place[15]), peer)
        end
    end
end

function onTick()
    ticks = ticks + 1
    if ticks % 10 ~= 0 then
        return
    end
    for index, unit in ipairs(g_savedata.units) do
        if is_manned(unit) then
            give_order(unit, index)
            if unit.kind == "helicopter" then
                look_after_caller(unit)
            end
        end
    end
    if #g_savedata.units > 0 then
        advance_route()
    end
end
