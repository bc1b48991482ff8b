-- A rescue mission: bring a survivor from the sea to the boat yard. It starts every ten minutes of play, or when a
-- player types "?rescue".
local YARD = {x = 0, y = 3, z = 0} -- the middle of the boat yard, in the center of every world
local REWARD = 7000
local EARLY_REWARD = 2000 -- right after a rescue that was paid
local PAUSE = 10 * 60 * 60 -- ticks between missions
local FULL_PAY = 14 * 60 * 60 -- ticks after a paid rescue: the pause, and the time at sea
local EVERYONE, SERVER = -1, 0 -- as peers
local IDLE_SPEED = 6 -- of the boat's engine, at most, in rps
local FAR_AWAY = 500 -- from the dock and the survivor, in meters
local GOAL_RADIUS = 60 -- meters from the yard's middle, where a survivor is safe; includes the dock's berths
local GOAL = "to the boat yard or its dock"
local ADVICE = 'Walk or swim to them and press the interact key ("Follow").'
local AVERAGE_TIME = 20 * 60 -- of the boat's height, in ticks; longer than a wave lasts
local LOW_HEALTH = 50 -- percent, which is what a first aid kit heals
local FIRST_AID_KIT, SLOTS = 11, 9 -- an item, and the slots that players carry items in
local DIVING_DEPTH = 2 -- meters below the sea level, deeper than swimmers are between waves
local WAVE_TIME = 6 * 60 * 60 -- ticks; a tsunami or whirlpool ends sooner
local FLOAT_RANGE = 1 -- meters between the sea level and the average height of a boat that floats, at most
local BOAT_RADIUS = 8 -- meters from its middle, in which players may be aboard
local OFFER_TIME = 60 -- seconds in which "?rescue" replaces the boat at the dock, after a first one has said so
local NOTICE = 60 -- seconds in which those aboard can leave with it, once somebody else needs it
local PATIENCE_AT_SEA = 5 -- minutes in which players who have the survivor halve the way home, once others ask for a rescue
local REST = 5 -- minutes after the boat at the dock was replaced, in which that boat isn't
local HELP_RADIUS = 50 -- meters around a player who collapses, in which others may be in time
local NO_ROOM = "Other vehicles leave no room for a new boat within 100 m of the boat yard's dock."
local CALL_PAUSE = 30 * 60 -- ticks between two calls for the same player's help, at least

g_savedata = {countdown = 0, leftovers = {}} -- a new world's first players have no boat
local ticks = 0

-- Returns the players who have read what heals, by peer. A reload of the script keeps them.
local function get_advised()
    g_savedata.advised = g_savedata.advised or {} -- a world of an earlier version has none
    return g_savedata.advised
end

-- The cleats to which the boat is tied, the rope anchors on the boat, and the ropes' lengths in meters. The waves may push the
-- boat towards the dock, and the piles hold it off, so that no storm lifts its rudder onto the dock. Only a cleat that vanishes
-- releases its rope, so each post has one for the mission's boat beside the anchor for the players' ropes.
local BERTH = {x = -8, z = -54} -- its middle, from the yard
local MOORED_RADIUS = 5 -- meters from there, which the ropes let the boat's middle go, at most
local DOCK_EDGE = -3 -- beside the berth, as x from the yard
local DOCK = {width = 6, outer_end = -58, inner_end = -18, aisle = -0.6} -- as z and x from the yard; the aisle is free
local HOME, HOME_RADIUS = {x = -35, z = -5}, 5 -- where survivors go in the yard, from its middle
local PATIENCE = 5 -- seconds until a saved survivor who doesn't get on is put on the dock
local ARMS_LENGTH = 0.6 -- meters between a player and whom they carry, at most
local MOORINGS = {
    ["Left dock cleat"] = {boat = {-7, 8, -10}, length = 4.4},
    ["Right dock cleat"] = {boat = {7, 8, -10}, length = 4.4},
    ["Left pile cleat"] = {boat = {-7, 8, 4}, length = 6.7},
    ["Right pile cleat"] = {boat = {7, 8, 4}, length = 6.7}
}

local function is_player_near(place, distance)
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= SERVER and matrix.distance(server.getPlayerPos(player.id), place) < distance then return true end
    end
    return false
end

local function get_berth()
    return matrix.translation(YARD.x + BERTH.x, YARD.y, YARD.z + BERTH.z)
end

-- Returns whether a boat is where it was moored: in the berth or, if another vehicle was there, at `mooring`.
local function is_moored(place, mooring)
    return matrix.distance(place, get_berth()) < 20 or
        mooring ~= nil and matrix.distance(place, matrix.translation(mooring.x, YARD.y, mooring.z)) < 20
end

-- Returns whether no vehicle is in the berth. Its lowest meter is below the sea level, so that rafts count.
local function is_berth_clear()
    return server.isLocationClear(matrix.translation(YARD.x + BERTH.x, YARD.y - 1, YARD.z + BERTH.z), 10, 6, 4)
end

local function is_on_dock(place)
    local x, y, z = matrix.position(place)
    x, y, z = x - YARD.x, y - YARD.y, z - YARD.z
    return math.abs(x) < DOCK.width / 2 and y > -1 and z > DOCK.outer_end and z < DOCK.inner_end + 5
end

-- Returns the players who may be aboard a boat near the dock. Those who stand on the dock beside it are not.
local function list_players_aboard(boat_place)
    local found = {}
    for _, player in pairs(server.getPlayers()) do
        local place = server.getPlayerPos(player.id)
        local is_aboard = player.id ~= SERVER and matrix.distance(place, boat_place) < BOAT_RADIUS and not is_on_dock(place)
        if is_aboard then table.insert(found, player) end
    end
    return found
end

local CREW_RADIUS = 40 -- meters, half a large ship; closer to crates or a survivor, players may be the ones who bring them

-- Returns the players within this distance of the place, the nearest first.
local function list_players_near(place, max_distance)
    local found = {}
    for _, player in pairs(server.getPlayers()) do
        player.distance = matrix.distance(server.getPlayerPos(player.id), place)
        if player.id ~= SERVER and player.distance < max_distance then table.insert(found, player) end
    end
    table.sort(found, function(a, b) return a.distance < b.distance end)
    return found
end

-- Adds the players around the place to the accounts in `crew`.
local function remember_crew(crew, place, radius)
    for _, player in ipairs(list_players_near(place, radius)) do crew[player.steam_id] = true end
end

-- Returns the players who may be bringing what is at this place, the nearest first: those around it, and of its former `crew` also
-- those within `max_distance`. Others there have nothing to do with it. Returns nobody if `asker` is the nearest.
local function list_crew(crew, place, max_distance, asker)
    local found = {}
    for _, player in ipairs(list_players_near(place, max_distance)) do
        if player.id == asker and not found[1] then return {} end
        local is_crew = player.distance < CREW_RADIUS or crew[player.steam_id]
        if is_crew and player.id ~= asker then table.insert(found, player) end
    end
    return found
end

-- Returns the seconds in which somebody has played. It is called every second with true.
local function get_play_time(is_next_second)
    g_savedata.play_time = g_savedata.play_time or 0 -- a world of an earlier version has none
    if is_next_second and #server.getPlayers() > 1 then g_savedata.play_time = g_savedata.play_time + 1 end
    return g_savedata.play_time
end

local GRACE = 20 -- seconds for those who learn late that others are waiting

-- Tells the players who keep something from others until when they may, and returns the seconds that are left. `notice.last` is the
-- play time at which it ends, and `notice.told` the same by account. It doesn't begin again for players who leave and return, or
-- hand on what they keep.
local function give_notice(notice, players, tell)
    local now, last = get_play_time(), notice.last
    for _, player in ipairs(players) do
        if not notice.told[player.steam_id] then
            notice.told[player.steam_id] = math.max(notice.last, now + GRACE)
            tell(player.id, notice.told[player.steam_id] - now)
        end
        last = math.max(last, notice.told[player.steam_id])
    end
    return math.max(last - now, 0)
end
-- Returns for example "95 m northeast of ", which the caller completes.
local function describe_way(from, to)
    local x, _, z = matrix.position(from)
    local to_x, _, to_z = matrix.position(to)
    local directions = {"north", "northeast", "east", "southeast", "south", "southwest", "west", "northwest"}
    local direction = directions[math.floor(math.atan(to_x - x, to_z - z) / math.pi * 4 + 0.5) % 8 + 1]
    return math.floor(matrix.distance(from, to)) .. " m " .. direction .. " of "
end

-- Returns where the boat is, for players who look for it.
local function describe_boat(mission)
    local place, exists = server.getVehiclePos(mission.boat or 0)
    if not exists then return "" end
    local dock = matrix.translation(YARD.x + DOCK_EDGE, place[14], YARD.z + BERTH.z)
    if matrix.distance(place, dock) < 10 then return " The rescue boat is at the boat yard's dock." end
    return " The rescue boat is " .. describe_way(dock, place) .. "the boat yard's dock."
end

-- Returns the characters whom players have picked up and may still be carrying, by id, with the seconds until that is checked.
local function get_carried()
    g_savedata.carried = g_savedata.carried or {} -- a world of an earlier version has none
    return g_savedata.carried
end

function onCharacterPickup(carrier, character) get_carried()[character] = 2 end

-- No callback says that somebody has been put down. They are farther from the player then.
local function forget_put_down()
    for character, seconds in pairs(get_carried()) do
        local is_held = seconds > 0 or is_player_near(server.getObjectPos(character), ARMS_LENGTH)
        get_carried()[character] = is_held and math.max(seconds - 1, 0) or nil
    end
end

local waits = {} -- by survivor: where they have stayed, and for how many seconds

-- Leads a survivor who has been saved off the dock and into the yard. It is called every second. Characters walk only straight
-- ahead, so those at sea wait until their boat has stopped, and are put on the dock beside it. So are those who are stuck ashore,
-- but only once.
local function lead_home(left)
    local id, home = left.survivor, matrix.translation(YARD.x + HOME.x, YARD.y, YARD.z + HOME.z)
    local place, data = server.getObjectPos(id), server.getObjectData(id)
    local distance = matrix.distance(place, home)
    local is_carried = get_carried()[id] ~= nil
    if is_carried then left.is_ashore = nil end
    if is_carried or not data or data.dead or data.incapacitated or distance < HOME_RADIUS or distance > 2 * GOAL_RADIUS then
        waits[id] = nil
        return
    end
    local _, y, z = matrix.position(place)
    y, z = y - YARD.y, z - YARD.z
    local is_at_sea = z < DOCK.inner_end and not is_on_dock(place)
    if not waits[id] or matrix.distance(place, waits[id].place) > 3 then waits[id] = {place = place, seconds = 0} end
    waits[id].seconds = waits[id].seconds + 1
    local is_in_the_air = y > 10 -- in a helicopter
    if waits[id].seconds > PATIENCE and not is_in_the_air and (is_at_sea or not left.is_ashore) then
        local beside = math.max(DOCK.outer_end + 2, math.min(z, DOCK.inner_end - 2))
        server.setObjectPos(id, matrix.translation(YARD.x + DOCK.aisle, YARD.y, YARD.z + beside))
        waits[id], left.is_ashore = nil, true
    elseif is_on_dock(place) then
        server.setCreatureMoveTarget(id, matrix.translation(YARD.x + DOCK.aisle, YARD.y, YARD.z + DOCK.inner_end + 7))
    elseif not is_at_sea then
        server.setCreatureMoveTarget(id, home)
    end
end

-- Survivors of earlier missions stay until nobody is near them, and the last two boats until nobody is on their island.
local function tidy_up()
    local boats = 0
    for i = #g_savedata.leftovers, 1, -1 do
        local left = g_savedata.leftovers[i]
        local place = left.boat and server.getVehiclePos(left.boat) or server.getObjectPos(left.survivor)
        if left.boat then boats = boats + 1 end
        if not is_player_near(place, left.boat and boats <= 2 and 1000 or 100) then
            table.remove(g_savedata.leftovers, i)
            if left.boat then server.despawnVehicle(left.boat, true) else server.despawnObject(left.survivor, true) end
        end
    end
end

-- Returns the boats that a new one replaces, by id: `boat`, and those of earlier missions that were left at their mooring.
local function list_replaced_boats(boat)
    local found = {}
    local function add(id, mooring)
        local place, exists = server.getVehiclePos(id)
        local crew = exists and list_players_aboard(place)
        if exists and (id == boat or is_moored(place, mooring) and not crew[1]) then found[id] = {place = place, crew = crew} end
    end
    if boat then add(boat) end
    for _, left in ipairs(g_savedata.leftovers) do
        if left.boat then add(left.boat, left.mooring) end
    end
    return found
end

-- Those aboard are put on the dock.
local function remove_boats(boats)
    for id, old in pairs(boats) do
        for i, player in ipairs(old.crew) do
            server.setPlayerPos(player.id, matrix.translation(YARD.x + DOCK.aisle, YARD.y, YARD.z + BERTH.z + i % 16))
        end
        server.despawnVehicle(id, true)
    end
    for i = #g_savedata.leftovers, 1, -1 do
        if boats[g_savedata.leftovers[i].boat or 0] then table.remove(g_savedata.leftovers, i) end
    end
end

-- Removes the boats if the berth is free without them, and returns whether it is.
local function clear_berth(boats)
    for id in pairs(boats) do
        server.setVehiclePos(id, matrix.translation(YARD.x, YARD.y + 1000, YARD.z)) -- only for the next line
    end
    local is_clear = is_berth_clear()
    for id, old in pairs(is_clear and {} or boats) do server.setVehiclePos(id, old.place) end
    if is_clear then remove_boats(boats) end
    return is_clear
end

-- `mission.ropes` is "waiting" until the boat has been loaded, and "lost" once the boat has been moved.
local function tie_up(mission)
    mission.ropes = "waiting"
    for name, cleat in pairs(mission.cleats) do
        local x, y, z = table.unpack(MOORINGS[name].boat)
        local length = MOORINGS[name].length + (mission.mooring and mission.mooring.distance or 0)
        server.spawnVehicleRope(mission.boat, x, y, z, cleat, 0, 0, 0, length, 0)
    end
end

-- Ties the new boat up in the berth or, if another vehicle is there, in the nearest free place. So nobody can keep the rescue boat
-- from players who have no other. Returns false if there is no free place either.
local function moor(mission, is_berth_free)
    mission.mooring = nil
    if not is_berth_free then
        local berth = (server.getVehiclePos(mission.boat))
        local has_moved, place = server.setVehiclePosSafe(mission.boat, matrix.multiply(matrix.translation(0, 0, -1), berth))
        if not has_moved then return false end
        mission.mooring = {x = place[13], z = place[15], distance = matrix.distance(place, berth)}
    end
    tie_up(mission)
    return true
end

-- Ties the boat up again after clear_berth has put it back. This waits until the boat is unloaded: between loaded vehicles, a
-- rope that the waves have stretched would be refused for its length.
local function restore_ropes(mission)
    local is_loaded = server.getVehicleSimulating(mission.boat)
    if mission.ropes == "waiting" and is_loaded then mission.ropes = nil end
    if mission.ropes == "lost" and not is_loaded then tie_up(mission) end
end

local function cast_off(mission)
    for _, cleat in pairs(mission.cleats) do server.despawnVehicle(cleat, true) end
    mission.cleats = {}
    server.removeMapLabel(EVERYONE, mission.marker)
end

-- The boat stays tied until the helm calls for power, so that it doesn't drift while passengers are still boarding.
local function is_leaving(mission)
    local dial = server.getVehicleDial(mission.boat, "Engine speed (rps)")
    return dial and dial.value > IDLE_SPEED
end

-- `mission.marker` is where the players have to go, because the game leads those there who have marked the mission as active: to
-- the survivor, and once somebody has found them, to the yard. The survivor then has another mark, `mission.goal`.
local function show_markers(peer)
    local mission = g_savedata.mission
    local x, _, z = matrix.position((server.getObjectPos(mission.survivor)))
    server.addMapObject(peer, mission.goal or mission.marker, 2, 1, x, z, 0, 0, 0, mission.survivor, "Survivor", 30,
        ADVICE .. " Then bring them " .. GOAL .. '. If your boat is lost, type "?rescue" for a new one.')
    if next(mission.cleats) then -- The map shows a vehicle's name only below the pointer.
        local place = mission.mooring or {x = YARD.x + BERTH.x, z = YARD.z + BERTH.z}
        server.addMapLabel(peer, mission.marker, 0, "Rescue Boat", place.x, place.z)
    end
    if not mission.goal then return end
    server.addMapObject(peer, mission.marker, 0, 4, YARD.x, YARD.z, 0, 0, 0, 0, "Boat Yard", GOAL_RADIUS,
        "Bring the survivor " .. GOAL .. ".")
    server.addMapLabel(peer, mission.goal, 0, "Bring Survivor Here", YARD.x, YARD.z - 27) -- below the yard's name
end

local function announce_goal(peer, hint)
    server.notify(peer, "Survivor found", "Make them follow you (tap the interact key) or carry them (hold it) " .. GOAL ..
        "." .. (hint or "") .. " See your map (M).", 0)
end

local function remove_markers(mission)
    if mission.goal then server.removeMapID(EVERYONE, mission.goal) end
    server.removeMapID(EVERYONE, mission.marker)
end

-- Returns where the boat is waiting.
local function describe_mooring(mission)
    if not mission.mooring then return "at the boat yard's dock" end
    local dock = matrix.translation(YARD.x + DOCK_EDGE, YARD.y, YARD.z + BERTH.z)
    return describe_way(dock, matrix.translation(mission.mooring.x, YARD.y, mission.mooring.z)) ..
        "the boat yard's dock, where another vehicle is in its place"
end

local function announce_mission(reader, has_boat, has_old_boat)
    local mission = g_savedata.mission
    local reward = mission.reward or REWARD -- an earlier version's has none
    local later = reward < REWARD and ", and more later, up to $" .. REWARD or ""
    server.notify(reader, "Person overboard", (has_old_boat and
        'The boat of the last rescue is still in use. For a new one, leave it and type "?rescue".' or has_boat and
        "A boat is waiting " .. describe_mooring(mission) .. ". It casts off by itself." or
        "Somebody is waiting to be rescued.") .. " See your map (M). It pays $" .. math.floor(reward) .. later .. ".", 0)
end

-- Gives the mission a boat of an earlier one that is still moored and isn't in `ignored`. Returns whether there is one.
local function take_old_boat(mission, ignored)
    for i, left in ipairs(g_savedata.leftovers) do
        if left.boat and not ignored[left.boat] and is_moored(server.getVehiclePos(left.boat), left.mooring) then
            table.remove(g_savedata.leftovers, i)
            mission.boat, mission.mooring = left.boat, left.mooring
            return true
        end
    end
    return false
end

-- By peer: the play time until which "?rescue" replaces the boat at the dock. The mission has the other times, which have to survive a
-- restart: `rest_end`, from which the boat may be replaced again; `boat_request`, when somebody first asked for one while others were
-- using it at sea; `boat_notice` to those aboard at the dock; and `delay`, the notice to those who are with the survivor, who have to
-- halve the distance to the yard.
local offers = {}

local function start_mission()
    if g_savedata.mission then return end
    offers = {}
    tidy_up()
    local old_boats = list_replaced_boats()
    local is_berth_free = clear_berth(old_boats)
    g_savedata.mission = {marker = server.getMapID(), cleats = {}}
    if not server.spawnNamedAddonLocation("Rescue") or not g_savedata.mission.survivor then
        g_savedata.mission = nil -- this world doesn't have the island
        g_savedata.countdown = PAUSE
        return
    end
    server.setObjectPos(g_savedata.mission.survivor,
        matrix.translation(YARD.x + math.random(-160, 40), YARD.y + 0.5, YARD.z - math.random(260, 380)))
    local mission, new_boat = g_savedata.mission, g_savedata.mission.boat
    local has_old_boat = not is_berth_free and take_old_boat(mission, old_boats) -- with somebody aboard
    if not has_old_boat and moor(mission, is_berth_free) then
        if not is_berth_free then remove_boats(old_boats) end
    else
        cast_off(mission)
        server.despawnVehicle(new_boat, true)
        if not has_old_boat and not take_old_boat(mission, {}) then mission.boat = nil end
    end
    -- Typing "?rescue" pays no more for each minute than waiting does.
    local skipped = math.max((g_savedata.rest or 0) - (FULL_PAY - PAUSE), 0)
    g_savedata.mission.reward = math.floor(REWARD - (REWARD - EARLY_REWARD) * skipped / PAUSE)
    show_markers(EVERYONE)
    announce_mission(EVERYONE, mission.boat ~= nil, has_old_boat)
end

-- Pays the players, also in research points where components have to be researched. Returns what to tell them.
local function pay(reward)
    local has_research = not server.getGameSettings().unlock_all_components
    local points = has_research and math.ceil(reward / 1000) or 0
    server.setCurrency(server.getCurrency() + reward, server.getResearchPoints() + points)
    return "You have earned $" .. math.floor(reward) .. (has_research and " and " .. points .. " research points." or ".")
end
-- Returns for example " Thanks to Ada." with the players at this place, or nothing if only one is playing.
local function give_credit(place)
    local names, count = {}, 0
    for _, player in pairs(server.getPlayers()) do
        if player.id ~= SERVER then
            count = count + 1
            if matrix.distance(server.getPlayerPos(player.id), place) < 20 then table.insert(names, player.name) end
        end
    end
    return count > 1 and #names > 0 and " Thanks to " .. table.concat(names, " and ") .. "." or ""
end

local function end_mission(title, text, is_saved)
    local mission = g_savedata.mission
    server.notify(EVERYONE, title, text, is_saved and 4 or 2)
    remove_markers(mission)
    cast_off(mission)
    table.insert(g_savedata.leftovers, {survivor = mission.survivor, is_saved = is_saved})
    if mission.boat then table.insert(g_savedata.leftovers, {boat = mission.boat, mooring = mission.mooring}) end
    g_savedata.mission = nil
    g_savedata.countdown = PAUSE
    if is_saved then g_savedata.rest = FULL_PAY end -- ticks until every rescue pays in full
end

function onSpawnAddonComponent(id, name, kind, addon_index)
    if not g_savedata.mission or addon_index ~= server.getAddonIndex() then return end
    if kind == "character" then g_savedata.mission.survivor = id end
    if kind == "vehicle" and name == "Rescue Boat" then g_savedata.mission.boat = id end
    if MOORINGS[name] then g_savedata.mission.cleats[name] = id end
end

-- Returns whether a player besides `peer` may be using the boat at `place`: they are aboard, or closer to it than to the berth.
local function is_boat_used(place, peer)
    for _, player in pairs(server.getPlayers()) do
        local own_place = server.getPlayerPos(player.id)
        local distance = matrix.distance(own_place, place)
        local is_counted = player.id ~= SERVER and player.id ~= peer and distance < 100
        if is_counted and (distance < 10 or distance < matrix.distance(own_place, get_berth())) then return true end
    end
    return false
end

-- Players who can't build have no other boat. So they get a new one if theirs is abandoned, or if somebody else uses it far from
-- the survivor, as for cargo, or for long after they have asked.
local function is_boat_abandoned(mission, peer)
    local berth, place = get_berth(), (server.getVehiclePos(mission.boat))
    local survivor = (server.getObjectPos(mission.survivor))
    if is_moored(place, mission.mooring) or matrix.distance(server.getPlayerPos(peer), place) < 10 then return false end
    if mission.boat_request and get_play_time() >= mission.boat_request + REST * 60 then return true end
    if is_boat_used(place, peer) and
        (matrix.distance(place, berth) < FAR_AWAY or matrix.distance(place, survivor) < FAR_AWAY) then return false end
    return not (is_player_near(survivor, 100) and is_player_near(place, 100))
end

-- Returns the accounts of those who have been with the survivor since somebody found them.
local function get_crew(mission)
    mission.crew = mission.crew or {} -- an earlier version's has none
    return mission.crew
end

-- Returns the players who are with the survivor, the nearest first, or nobody if that is `asker`. On an island, they may go for a walk.
local function list_companions(mission, asker)
    local place = server.getObjectPos(mission.survivor)
    return list_crew(get_crew(mission), place, matrix.distance(place, get_berth()) < FAR_AWAY and 100 or FAR_AWAY, asker)
end

-- Returns whether players took the survivor far away and left them there. Before somebody finds them, everybody there may be searching.
local function is_survivor_left_behind(mission)
    local survivor = (server.getObjectPos(mission.survivor))
    if matrix.distance(survivor, get_berth()) < FAR_AWAY then return false end
    return not (list_companions(mission)[1] or not mission.goal and is_player_near(survivor, FAR_AWAY))
end

-- Nobody can take from players whom they carry. So that they can't end all rescues by staying at sea, they have to come closer to
-- the yard once somebody else asks for a rescue. Returns the nearest of them and the minutes that are left to them, or nil.
local function check_way_home(mission, asker)
    local companions = mission.goal and list_companions(mission, asker) or {}
    if not companions[1] then return nil end
    local distance = matrix.distance(server.getObjectPos(mission.survivor), matrix.translation(YARD.x, YARD.y, YARD.z))
    if not mission.delay or distance < mission.delay.distance / 2 then
        mission.delay = {distance = distance, last = get_play_time() + PATIENCE_AT_SEA * 60, told = {}}
    end
    local seconds = give_notice(mission.delay, companions, function(peer, left)
        server.notify(peer, "Others are waiting", "Bring the survivor " .. GOAL .. ". If you are hardly closer in " ..
            math.ceil(left / 60) .. " min, others can start a new rescue.", 7)
    end)
    return companions[1], math.ceil(seconds / 60)
end

local function give_up_mission()
    local mission = g_savedata.mission
    remove_markers(mission)
    cast_off(mission)
    server.despawnObject(mission.survivor, true)
    if mission.boat then table.insert(g_savedata.leftovers, {boat = mission.boat, mooring = mission.mooring}) end
    g_savedata.mission = nil
end

-- Returns whether the boat is gone, has capsized or sunk, or lies on land. A wave may lower a boat that floats as far as one that
-- has sunk, so only the average height tells them apart.
local function is_boat_lost(mission)
    local place, exists = server.getVehiclePos(mission.boat or 0) -- nil if somebody's own boat was at the berth
    return not exists or place[6] < 0 or math.abs(mission.height or 0) > FLOAT_RANGE
end

-- Tells the crew, who may have drowned and be anywhere, how to get another boat.
local function watch_boat(mission)
    if not mission.boat then return end
    if server.getVehicleSimulating(mission.boat) then
        local height = mission.height or 0
        local is_lifted = (g_savedata.wave or 0) > 0 -- or lowered, though it floats
        mission.height = is_lifted and 0 or height + (server.getVehiclePos(mission.boat)[14] - height) / AVERAGE_TIME
    end
    if mission.is_loss_known or not is_boat_lost(mission) then return end
    mission.is_loss_known = true
    server.notify(EVERYONE, "Rescue boat lost",
        'To leave it and get a new one, press Enter and type "?rescue". The survivor stays, unless they are far from the yard and alone.', 7)
end

-- Replaces a boat that is lost or abandoned, and leaves the survivor with its crew. Returns whether there was room for the new one,
-- and whether the old one is still there, which tidy_up removes later.
local function replace_boat()
    local mission = g_savedata.mission
    local old = {boat = mission.boat, cleats = mission.cleats, survivor = mission.survivor, mooring = mission.mooring}
    local place, exists = server.getVehiclePos(old.boat or 0)
    local was_moored = exists and is_moored(place, old.mooring)
    local had_ropes = was_moored and (old.mooring or matrix.distance(place, get_berth()) < MOORED_RADIUS)
    tidy_up()
    local old_boats = list_replaced_boats(was_moored and old.boat or nil)
    local is_berth_free = clear_berth(old_boats)
    mission.cleats = {}
    local has_spawned = server.spawnNamedAddonLocation("Rescue")
    if has_spawned and mission.survivor ~= old.survivor then server.despawnObject(mission.survivor, true) end
    mission.survivor = old.survivor
    if not has_spawned or not moor(mission, is_berth_free) then
        for _, cleat in pairs(mission.cleats) do server.despawnVehicle(cleat, true) end
        if has_spawned then server.despawnVehicle(mission.boat, true) end
        mission.boat, mission.cleats, mission.mooring = old.boat, old.cleats, old.mooring
        if had_ropes and mission.ropes ~= "waiting" then mission.ropes = "lost" end
        return false
    end
    for _, cleat in pairs(old.cleats) do server.despawnVehicle(cleat, true) end
    if not is_berth_free then remove_boats(old_boats) end
    local is_left = exists and not was_moored
    if is_left then table.insert(g_savedata.leftovers, {boat = old.boat}) end
    mission.height, mission.is_loss_known, mission.boat_request = nil, nil, nil
    remove_markers(mission)
    show_markers(EVERYONE)
    return true, is_left
end

-- The boat at the dock may be plundered, damaged or without fuel, or hold what players have stored. So only they can say whether
-- they want another one. Returns whether it was replaced, and otherwise how to replace it. Any visitor may, and everybody reads
-- about it, so it happens only once in a while.
local function replace_boat_at_dock(mission, peer)
    local place, now = server.getVehiclePos(mission.boat), get_play_time()
    if not is_moored(place, mission.mooring) then
        if matrix.distance(server.getPlayerPos(peer), place) < 10 then return false, "" end
        mission.boat_request = mission.boat_request or now
        local minutes = math.ceil((mission.boat_request - now) / 60) + REST
        return false, " If it is still in use in " .. minutes .. ' min, type "?rescue" for a new one.'
    end
    if now < (mission.rest_end or 0) then
        return false, " It is a replacement. The next one can come in " .. math.ceil((mission.rest_end - now) / 60) .. " min."
    end
    local others, is_aboard, seconds = {}, false, 0
    for _, player in ipairs(list_players_aboard(place)) do
        if player.id == peer then is_aboard = true else table.insert(others, player) end
    end
    if others[1] then
        if not mission.boat_notice or now >= mission.boat_notice.last + 5 * OFFER_TIME then
            mission.boat_notice = {last = now + NOTICE, told = {}}
        end
        seconds = math.ceil(give_notice(mission.boat_notice, others, function(other, left)
            server.notify(other, "Rescue boat", "Another player needs it. Leave the dock with it within " .. math.ceil(left) ..
                " s. After that, it can be replaced even while you are aboard.", 7)
        end))
    end
    if (offers[peer] or 0) > now and seconds == 0 and (others[1] or not is_aboard) then
        offers = {}
        if not replace_boat() then return false, " " .. NO_ROOM end
        mission.rest_end = now + REST * 60
        return true
    end
    offers[peer] = now + seconds + (others[1] and 5 or 1) * OFFER_TIME
    local condition = seconds > 0 and "wait " .. seconds .. " s or until " .. (others[2] and "the others have" or others[1].name ..
        " has") .. " left it, and " or is_aboard and not others[1] and "leave it and " or ""
    return false, " To replace it and all that is in it, " .. condition .. 'type "?rescue" again.'
end

function onCustomCommand(message, peer, is_admin, is_auth, command)
    if command == "?help" then
        server.announce("[Rescue]", '"?rescue" starts a rescue or replaces its boat.', peer)
    end
    if command ~= "?rescue" then return end
    local companion, minutes
    if g_savedata.mission then companion, minutes = check_way_home(g_savedata.mission, peer) end
    if g_savedata.mission and is_survivor_left_behind(g_savedata.mission) then
        give_up_mission()
        server.notify(EVERYONE, "Rescue given up", "The survivor was left far away.", 2)
    elseif minutes == 0 then
        give_up_mission()
        server.notify(EVERYONE, "Rescue given up", companion.name .. " didn't bring the survivor home.", 2)
    elseif g_savedata.mission and is_boat_lost(g_savedata.mission) then
        local is_replaced, is_left = replace_boat()
        return server.notify(peer, "Rescue", is_replaced and
            "A new boat is waiting " .. describe_mooring(g_savedata.mission) .. ". The map can take you there." ..
            (is_left and " The old one disappears when nobody is within 1 km." or "") or
            NO_ROOM .. " Use one of them, or move it and try again.", 0)
    elseif g_savedata.mission and is_boat_abandoned(g_savedata.mission, peer) then
        if not replace_boat() then return server.notify(peer, "Rescue", NO_ROOM, 0) end
        return server.notify(EVERYONE, "Rescue boat replaced", "The old one was out of reach, and disappears " ..
            "when nobody is within 1 km. A new one is waiting " .. describe_mooring(g_savedata.mission) .. ". The survivor stays.", 0)
    end
    if g_savedata.mission then
        local is_replaced, offer = replace_boat_at_dock(g_savedata.mission, peer)
        if is_replaced then
            return server.notify(EVERYONE, "Rescue boat replaced", "A new one is waiting " ..
                describe_mooring(g_savedata.mission) .. ".", 0)
        end
        local hint = describe_boat(g_savedata.mission) .. offer
        if companion then
            local distance = companion.distance < 10 and "with" or math.floor(companion.distance) .. " m from"
            return server.notify(peer, "Survivor found", companion.name .. " is " .. distance ..
                " the survivor. If the survivor is hardly closer to the boat yard in " .. minutes .. ' min, type "?rescue" for a new rescue.' .. hint, 0)
        end
        if g_savedata.mission.goal then return announce_goal(peer, hint) end
        return server.notify(peer, "Person overboard", "Somebody is still waiting to be rescued." .. hint .. " See your map (M).", 7)
    end
    start_mission()
end

function onPlayerJoin(account, name, peer)
    get_advised()[peer] = nil -- Before a restart, another player may have had this number.
    if not g_savedata.mission then return end
    show_markers(peer)
    if g_savedata.mission.goal then
        announce_goal(peer)
    else
        announce_mission(peer, next(g_savedata.mission.cleats) ~= nil)
    end
end

function onCreate()
    g_savedata.leftovers = g_savedata.leftovers or {} -- a world of an earlier version has none
    if g_savedata.last_boat then
        table.insert(g_savedata.leftovers, {boat = g_savedata.last_boat})
        g_savedata.last_boat = nil
    end
    -- An earlier version tied the boat to posts that vanished, or not at all.
    local mission = g_savedata.mission
    if mission then mission.cleats = mission.cleats or mission.posts or {} end
    g_savedata.has_posts = g_savedata.has_posts or server.spawnNamedAddonLocation("Dock posts")
end

-- Whoever picks them up or leads them is beside them. A winch may lift them in a seat.
local function is_survivor_found(mission, place)
    local _, is_seated = server.getCharacterVehicle(mission.survivor)
    return is_seated or is_player_near(place, 3)
end

local function has_first_aid_kit(character)
    for slot = 1, SLOTS do
        if server.getCharacterItem(character, slot) == FIRST_AID_KIT then return true end
    end
    return false
end

local last_calls = {} -- by account, in ticks; a modified client can collapse every second

-- Somebody close by has only seconds to come.
local function call_for_help(fallen)
    if ticks - (last_calls[fallen.steam_id] or -CALL_PAUSE) < CALL_PAUSE then return end
    last_calls[fallen.steam_id] = ticks
    local place = server.getPlayerPos(fallen.id)
    for _, player in pairs(server.getPlayers()) do
        local own_place = server.getPlayerPos(player.id)
        if player.id ~= SERVER and player.id ~= fallen.id and matrix.distance(own_place, place) < HELP_RADIUS then
            server.notify(player.id, fallen.name .. " has collapsed", "They are " .. describe_way(own_place, place) ..
                "you. Stay within 5 m: that gives them ten times as long. A defibrillator revives them. " ..
                "A new rescue boat's is beside its helm.", 7)
        end
    end
end

local last_health = {} -- by peer

-- Health doesn't return by itself, and nothing else tells players what heals. Those who drown have to surface first.
local function advise_injured_players()
    for _, player in pairs(server.getPlayers()) do
        local character, exists = server.getPlayerCharacterID(player.id)
        local data = exists and server.getObjectData(character)
        local is_under_water = server.getPlayerPos(player.id)[14] < -DIVING_DEPTH
        local health = data and data.hp or 0
        local is_healing = health > (last_health[player.id] or 0) -- or has just joined
        if data and data.incapacitated and (last_health[player.id] or 0) > 0 then call_for_help(player) end
        last_health[player.id] = health
        if health > 0 and health < LOW_HEALTH and not is_healing and not is_under_water and not get_advised()[player.id] then
            get_advised()[player.id] = true
            server.notify(player.id, "Injured", (has_first_aid_kit(character) and
                "Use the first aid kit that you carry. If it is empty, your boat may have another one." or
                "Use a first aid kit. Your boat may have one, and a new rescue boat's is beside its helm. For a new boat, " ..
                'press Enter and type "?rescue".') .. " A medical bed heals, too.", 7)
        end
    end
end

function onPlayerLeave(account, name, peer) get_advised()[peer], last_health[peer], offers[peer] = nil, nil, nil end

function onTsunami() g_savedata.wave = WAVE_TIME end
function onWhirlpool() g_savedata.wave = WAVE_TIME end

function onTick()
    ticks = ticks + 1
    if ticks % 60 == 0 then
        get_play_time(true)
        advise_injured_players()
        forget_put_down()
        for _, left in ipairs(g_savedata.leftovers) do
            if left.is_saved then lead_home(left) end
        end
    end
    if ticks % 600 == 0 then tidy_up() end
    local mission = g_savedata.mission
    g_savedata.rest = math.max((g_savedata.rest or 0) - 1, 0) -- also while nobody plays
    g_savedata.wave = math.max((g_savedata.wave or 0) - 1, 0)
    if not mission then
        if #server.getPlayers() > 1 then g_savedata.countdown = g_savedata.countdown - 1 end
        if g_savedata.countdown <= 0 then start_mission() end
        return
    end
    mission.reward = math.max(mission.reward or REWARD, REWARD * (FULL_PAY - g_savedata.rest) // FULL_PAY)
    if next(mission.cleats) and is_leaving(mission) then cast_off(mission) end
    if next(mission.cleats) then restore_ropes(mission) end
    watch_boat(mission)
    local survivor = server.getCharacterData(mission.survivor)
    local place = (server.getObjectPos(mission.survivor))
    if mission.goal and ticks % 60 == 0 then remember_crew(get_crew(mission), place, CREW_RADIUS) end
    if not survivor or survivor.dead then
        end_mission("Rescue failed", "The survivor is lost.")
    elseif matrix.distance(place, matrix.translation(YARD.x, YARD.y, YARD.z)) < GOAL_RADIUS then
        end_mission("Survivor rescued", pay(mission.reward) .. give_credit(place) ..
            (mission.boat and " You may use the rescue boat until the next rescue. Store nothing in it: a new one replaces it." or ""), true)
    elseif not mission.goal and is_survivor_found(mission, place) then
        remove_markers(mission)
        mission.goal = server.getMapID()
        show_markers(EVERYONE)
        announce_goal(EVERYONE)
    elseif not mission.goal and not mission.is_near_known and is_player_near(place, 15) then
        mission.is_near_known = true
        server.notify(EVERYONE, "Survivor nearby", ADVICE, 7)
    end
end
