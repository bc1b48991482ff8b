"""The railway's stops: islands with a siding, a dock, a workbench beside the track and a rail switch."""

import math

from world import railway
from world.islands import (CIVILIAN, FAST_TRAVEL, MAP_LABEL, RED, SEA_FLOOR, TRAIN, YARD, YELLOW, add_dock, add_lamp, add_perches,
                           add_workbench, get_reach, island_height, make_models)
from world.lib.mesh import DARK, METAL, Mesh
from world.lib.output import write
from world.lib.tile import Model, Tile, write_collision
from world.lib.vehicle import UPRIGHT, Y_AHEAD, Y_ASTERN, Vehicle
from world.lib.xml import element

GROUND = railway.RAIL_HEIGHT - 0.2  # level with the track's deck
GRASS = GROUND - 0.1  # the yard beside it
SIDING = 6  # its distance from the main track
DOCK = (40, -102)  # its middle
PLATFORM_EDGE = 2.52  # from the track's middle, beyond the widest cars that a workbench builds
# Each stop with the exits of its track, numbered as in railway.py, and its name on the map.
STATIONS = {
    "arctic_island_shipbreaking": ((0, 4), "North Junction"),
    "island_33_tile_04": ((0,), "Long Bay Station"),
    "mega_island_8_0": ((0, 4), "Southport Station"),
    "mainland_container_depot": ((1,), "Container Depot"),
    "island_harbor_station": ((4,), "Harbor Station"),
}


def get_edge(points, offset):
    """Returns the line moved sideways."""
    edge = []
    for i, (x, z) in enumerate(points):
        (ax, az), (bx, bz) = points[max(i - 1, 0)], points[min(i + 1, len(points) - 1)]
        length = math.dist((ax, az), (bx, bz))
        edge.append((round(x + (bz - az) / length * offset, 3), round(z - (bx - ax) / length * offset, 3)))
    return edge


def get_strip(points, center, width, height):
    left, right = get_edge(points, center - width / 2), get_edge(points, center + width / 2)
    return [[(x, height, z) for x, z in (left[i], right[i], right[i + 1], left[i + 1])] for i in range(len(points) - 1)]


def add_track(tile, name, points, joins=None):
    """Adds a track along the points, which starts at the node `joins` if that is given."""
    deck = get_strip(points, 0, railway.DECK_WIDTH, GROUND)
    mesh = Mesh()
    railway.add_deck(mesh, deck)
    for side in (-railway.GAUGE / 2, railway.GAUGE / 2):
        for quad in get_strip(points, side, 0.12, railway.RAIL_HEIGHT):
            mesh.add_polygon(quad, METAL)
    for x, z in points:
        if math.hypot(x, z) > 45: # beyond the level ground
            mesh.add_box((x - 1, -50, z - 1), (x + 1, railway.RAIL_HEIGHT - 0.3, z + 1), railway.CONCRETE)
    path = f"meshes/tiles/{tile.name}_{name}"
    mesh.write(path + ".mesh")
    write_collision(path + ".phys", [[quad[i] for quad in deck for i in (0, 1, 2, 0, 2, 3)]])
    tile.add("meshes", file_name=path + ".mesh")
    tile.add("physics_meshes", file_name=path + ".phys")
    for quad in get_strip(points, 0, 2 * railway.DECK_WIDTH, 0):
        tile.draw_polygon_on_map([(x, z) for x, _, z in quad])
    previous = joins
    for i, (x, z) in enumerate(points):
        if i == 0 and joins:
            continue
        links = [element("links", {}, [element("link", {"id": previous})])] if previous else []
        previous = f"{name}_{i}"
        tile.add("train_tracks", (x, railway.RAIL_HEIGHT, z), id=previous, children=links)


def make_buffer():
    """Returns a beam on two posts, as high as the cars' floors, which stops them at a track's end."""
    buffer = Model("track_buffer").box((-1.5, 0.6, -0.2), (1.5, 1.6, 0.2), RED)
    for x in (-1.1, 0.8):
        buffer.box((x, 0, -0.2), (x + 0.3, 0.6, 1.2), DARK)
    return buffer.write()


def make_platform():
    """Returns a platform to the left of the track, as high as the cars' floors, so that people with crates in their arms
    reach over a car's side. A ramp leads up to its middle."""
    top, front, back, foot = railway.RAIL_HEIGHT + 1.1 - GRASS, -PLATFORM_EDGE, -PLATFORM_EDGE - 3, -PLATFORM_EDGE - 10
    platform = Model("loading_platform").box((back, -2, -4), (front, top, 4), railway.CONCRETE)
    sides = [[(back, top, z), (2 * foot - back, -top, z), (back, -top, z)] for z in (-1.2, 1.2)]
    platform.add_solid(platform.mesh.add_prism, *sides, railway.CONCRETE)
    # The rail keeps people from walking off, and lets what they carry pass. Its posts aren't solid, or people would climb it.
    platform.box((front - 0.08, top + 0.25, -4), (front, top + 0.33, 4), YELLOW)
    for z in (-4, -2, -0.04, 1.92, 3.92):
        platform.mesh.add_box((front - 0.08, top, z), (front, top + 0.25, z + 0.08), DARK)
    return platform.write()


def make_station(models, name, exits, label, seed):
    tile = Tile(name, is_island=True, tile_type=CIVILIAN, sea_floor_height=SEA_FLOOR)
    start = railway.EXIT_POINTS[exits[0]]
    length = math.hypot(*start)
    inward = (-start[0] / length, -start[1] / length)
    aside = (inward[1], -inward[0])

    def at(along, across=0.0):
        """Returns the point at distances from the tile's center, along the track's direction and to its right."""
        return tuple(round(inward[i] * along + aside[i] * across, 3) for i in (0, 1))

    ticks = [-length + i * (length - 30) / 22 for i in range(23)] + [0, 30, 75]
    ticks += [75 + i * (length - 75) / 22 for i in range(1, 23)] if len(exits) == 2 else []
    add_track(tile, "main", [at(along) for along in ticks])
    # A siding leaves the main track at its 23rd node, 30 m before the center.
    curve = [(-30 + 2.5 * i, SIDING * (1 - math.cos(math.pi * i / 24)) / 2) for i in range(25)]
    add_track(tile, "siding", [at(*point) for point in [*curve, (75, SIDING)]], joins="main_22")

    yaw = math.atan2(*inward)
    for across in (0, SIDING)[len(exits) - 1:]:
        x, z = at(73, across)
        tile.add_model(models["buffer"], (x, GROUND, z), yaw)

    radius, quay = 125, -85
    land = island_height(seed, radius, 0, yard=[(-70, -40, 70, 70)], yard_height=GRASS, quay=quay)
    ground = tile.add_terrain(land, get_reach(radius), 20)
    add_dock(tile, models, DOCK[1], x=DOCK[0]) # starts where the ground is as high
    add_lamp(tile, models, (37.4, YARD, quay + 1))
    add_perches(tile, ground, radius, seed)

    # Trains face the exit that leads to the stops that pay most for cargo, and not the end of a track. The workbench stands
    # on the yard, which ends 40 m south of the center.
    x, z = at(38)
    bench = at(38, -4.5)
    add_workbench(tile, models, (bench[0], GRASS, bench[1]), (x, railway.RAIL_HEIGHT + 3.1, z), TRAIN, bench_yaw=yaw,
                  area_yaw=yaw + math.pi * (len(exits) == 1), purchase="")
    # One lamp for the workbench and one for the rail switch. Worlds from before the second have a state of another size for
    # this tile. If it fitted, it would put the workbench and the dock back to where they stood then.
    for along in (33, -29):
        lamp = at(along, -5)
        add_lamp(tile, models, (lamp[0], GRASS, lamp[1]))
    arrival = at(40, -10)
    tile.add("tile_markers", (arrival[0], GROUND + 1, arrival[1]), marker_type=FAST_TRAVEL, string_data=label)
    tile.add("tile_markers", (0, GROUND, 0), marker_type=MAP_LABEL, string_data=label, icon=11)
    x, z = at(-25, -4)
    tile.add("edit_areas", (x, GRASS + 0.13, z), yaw, id="rail_switch", size=(2, 2, 2), is_static=True, default_vehicle="rail_switch")
    # Beside the wagon of a train that leaves the workbench. As a decoration, it leaves the tile's saved state as it was.
    x, z = at(38 + (7 if len(exits) == 1 else -7))
    tile.add_model(models["platform"], (x, GRASS, z), yaw, is_decoration=True)
    tile.write()


def make_rail_switch():
    """A post with a button that switches the nearest junction. Lamps on two sides are on while it leads to the siding."""
    post = Vehicle()
    post.add("battery_large", (0, 0, 0)) # lasts for two days
    post.fill([(0, y, 0) for y in (2, 3)], color="DCB428")
    switch = post.add("gate_rail_switch", (0, 4, 0), UPRIGHT)
    post.link(post.add("button_push", (0, 5, 0), custom_name="Main Track or Siding"), "State", switch, "Toggle")
    for voxel, rotation in (((0, 4, -1), Y_ASTERN), ((0, 4, 2), Y_AHEAD)):
        post.link(switch, "Switched", post.add("indicator_lamp", voxel, rotation, custom_name="Siding"), "On")
    post.connect_electrics()
    write("data/debris/rail_switch.xml", post.to_text())


def make():
    models = {**make_models(), "buffer": make_buffer(), "platform": make_platform()}
    make_rail_switch()
    for seed, (name, (exits, label)) in enumerate(STATIONS.items()):
        make_station(models, name, exits, label, 200 + seed)
