"""The default addon: three zones on the open sea, shown on the map, each with a few drifting crates."""

from world.lib.output import write

LANDMARKS_SCRIPT = """\
-- Counts the drifting crates and the visits of each player.
g_savedata = {pieces = 0, visits = {}}

function onSpawnAddonComponent(id, name, kind)
    if kind == "object" and name == "Drifting crate" then
        g_savedata.pieces = g_savedata.pieces + 1
    end
end

function onCreate(is_world_create)
    debug.log(string.format("%d crates were lost at sea.", g_savedata.pieces))
end

function onPlayerJoin(account, name)
    g_savedata.visits[account] = (g_savedata.visits[account] or 0) + 1
    debug.log(string.format("Visit %d of %s.", g_savedata.visits[account], name))
end
"""


def make():
    def component(number, attributes, x, z, half_size):
        corner = lambda name, value: f'<{name} x="{value}" y="{value}" z="{value}"/>'
        return (f'\t\t\t\t\t<c id="{number}" {attributes}>\n'
                f'\t\t\t\t\t\t<spawn_local_offset x="{x}" z="{z}"/>\n'
                f'\t\t\t\t\t\t<spawn_bounds>{corner("min", -half_size)}{corner("max", half_size)}</spawn_bounds>\n'
                '\t\t\t\t\t</c>\n')

    zone = 'name="landmark,cargo" display_name="Lost cargo" show_zone_on_map="true" zone_type="1" zone_radius="40"'
    crate = 'component_type="1" dynamic_object_type="2" display_name="Drifting crate"'
    components = [component(1, zone, 0, 0, 40)]
    components += [component(2 + i, crate, x, z, 0.5) for i, (x, z) in enumerate([(-12, 5), (3, -9), (17, 14)])]
    playlist = ('<?xml version="1.0" encoding="UTF-8"?>\n'
                '<playlist name="Landmarks">\n'
                f'\t<locations location_id_counter="1" component_id_counter="{len(components)}">\n'
                '\t\t<locations>\n'
                '\t\t\t<l id="1" name="Lost cargo" is_env_mod="true" env_mod_spawn_num="3">\n'
                f'\t\t\t\t<components>\n{"".join(components)}\t\t\t\t</components>\n'
                '\t\t\t</l>\n\t\t</locations>\n\t</locations>\n</playlist>\n')
    write("data/missions/default_landmarks/playlist.xml", playlist.encode())
    write("data/missions/default_landmarks/script.lua", LANDMARKS_SCRIPT.encode())
