"""The example addon: a rescue off the start island, with a boat at the dock and a survivor in the water."""

from world.lib.output import write
from world.sample_vehicles import build_fishing_boat, vehicle_file

FOLDER = "data/missions/default_mission_locations"

SCRIPT = """\
-- A rescue mission: bring a survivor from the sea to the boat yard. It starts after ten minutes of play, or when a
-- player types "?rescue".
local REWARD = 2500
local PAUSE = 10 * 60 * 60 -- ticks between missions
local EVERYONE = -1

g_savedata = {countdown = PAUSE}

local function show_marker(peer)
    local mission = g_savedata.mission
    local x, _, z = matrix.position((server.getObjectPos(mission.survivor)))
    server.addMapObject(peer, mission.marker, 0, 1, x, z, 0, 0, 0, 0, "Survivor", 30, "Bring them to the boat yard")
end

local function start_mission()
    if g_savedata.mission then return end
    local boat, yard = g_savedata.last_boat, server.getStartTile()
    if boat and matrix.distance(server.getVehiclePos(boat), matrix.translation(yard.x, yard.y, yard.z)) < 100 then
        server.despawnVehicle(boat, true) -- it may be where the next one goes
    end
    g_savedata.mission = {marker = server.getMapID()}
    if not server.spawnNamedAddonLocation("Rescue") or not g_savedata.mission.survivor then
        g_savedata.mission = nil -- this world doesn't have the island
        g_savedata.countdown = PAUSE
        return
    end
    show_marker(EVERYONE)
    server.notify(EVERYONE, "Person overboard", "A boat is waiting at the dock. See your map.", 0)
end

local function end_mission(title, text)
    local mission = g_savedata.mission
    server.notify(EVERYONE, title, text, 4)
    server.removeMapID(EVERYONE, mission.marker)
    server.despawnObject(mission.survivor, false)
    if mission.boat then server.despawnVehicle(mission.boat, false) end
    g_savedata.last_boat = mission.boat
    g_savedata.mission = nil
    g_savedata.countdown = PAUSE
end

function onSpawnAddonComponent(id, name, kind, addon_index)
    if not g_savedata.mission or addon_index ~= server.getAddonIndex() then return end
    if kind == "character" then g_savedata.mission.survivor = id end
    if kind == "vehicle" then g_savedata.mission.boat = id end
end

function onCustomCommand(message, peer, is_admin, is_auth, command)
    if command == "?rescue" then start_mission() end
end

function onPlayerJoin(account, name, peer)
    if g_savedata.mission then show_marker(peer) end
end

function onTick()
    local mission = g_savedata.mission
    if not mission then
        if #server.getPlayers() > 1 then g_savedata.countdown = g_savedata.countdown - 1 end
        if g_savedata.countdown <= 0 then start_mission() end
        return
    end
    local survivor = server.getCharacterData(mission.survivor)
    local yard = server.getStartTile()
    if not survivor or survivor.dead then
        end_mission("Rescue failed", "The survivor is lost.")
    elseif matrix.distance(server.getObjectPos(mission.survivor), matrix.translation(yard.x, yard.y, yard.z)) < 20 then
        server.setCurrency(server.getCurrency() + REWARD)
        end_mission("Survivor rescued", "You have earned $" .. REWARD .. ".")
    end
end
"""

PLAYLIST = """\
<?xml version="1.0" encoding="UTF-8"?>
<playlist name="Rescue">
	<locations location_id_counter="1" component_id_counter="2">
		<locations>
			<l id="1" name="Rescue" tile="data/tiles/island12.xml">
				<components>
					<c id="1" component_type="3" display_name="Rescue boat" vehicle_is_show_on_map="true">
						<spawn_local_offset x="-12" y="0.5" z="-60"/>
						<spawn_bounds><min x="-2" y="-1" z="-6.5"/><max x="2" y="7" z="6"/></spawn_bounds>
					</c>
					<c id="2" component_type="2" display_name="Survivor" character_type="1" character_special_outfit="5">
						<spawn_local_offset x="-60" y="0.5" z="-320"/>
						<spawn_bounds><min x="-0.11" y="-0.8" z="-0.11"/><max x="0.11" y="0.8" z="0.11"/></spawn_bounds>
					</c>
				</components>
			</l>
		</locations>
	</locations>
</playlist>
"""


def make():
    write(f"{FOLDER}/playlist.xml", PLAYLIST)
    write(f"{FOLDER}/script.lua", SCRIPT)
    boat, links = build_fishing_boat()
    write(f"{FOLDER}/vehicle_1.xml", vehicle_file([boat], links))
