#!/usr/bin/env python3
"""Makes the game data under rom/: a small world of the project's own, for ./run and the tests.

    tools/make_world.py

Everything follows from the numbers in here, so that a second run changes no byte. Run it after a change and commit
what it wrote.
"""

import itertools
import math
import pathlib
import re
import struct
from xml.sax.saxutils import quoteattr

ROM = pathlib.Path(__file__).resolve().parent.parent / "rom"


def write(path, data):
    file = ROM / path
    file.parent.mkdir(parents=True, exist_ok=True)
    file.write_bytes(data)


# ---- Textures ----

TEXTURE_RGBA = 2


def write_texture(path, side, texel):
    """A square texture from texel(column, row) -> (red, green, blue, alpha), each 0 to 1."""
    pixels = bytearray()
    for row in range(side):
        for column in range(side):
            pixels += bytes(min(255, max(0, round(value * 255))) for value in texel(column, row))
    header = struct.pack("<4sIIBHHH", b"TXTR", 3, TEXTURE_RGBA, 0, side, side, 1)
    write(path, header + struct.pack("<I", len(pixels)) + pixels)


class Noise:
    """Smooth noise on a square that repeats without a seam: values from 0 to 1, half of them below 0.5."""

    def __init__(self, side, cells, seed):
        layers = [self.layer(side, cells << octave, seed + octave) for octave in range(4)]
        self.side = side
        self.values = [sum(layer[i] / (1 << octave) for octave, layer in enumerate(layers)) for i in range(side * side)]
        order = sorted(range(side * side), key=self.values.__getitem__)
        for rank, i in enumerate(order):
            self.values[i] = rank / (side * side - 1)

    @staticmethod
    def layer(side, cells, seed):
        """One random value a cell corner, and curves between them."""
        state = seed * 7919 + 1
        corners = []
        for _ in range(cells * cells):
            state = (state * 214013 + 2531011) & 0xFFFFFFFF
            corners.append((state >> 16 & 0x7FFF) / 32767)
        values = []
        for row in range(side):
            for column in range(side):
                x, y = column * cells / side, row * cells / side
                i, j = int(x), int(y)
                u, v = ((3 - 2 * t) * t * t for t in (x - i, y - j))
                at = lambda a, b: corners[b % cells * cells + a % cells]
                low = at(i, j) + (at(i + 1, j) - at(i, j)) * u
                high = at(i, j + 1) + (at(i + 1, j + 1) - at(i, j + 1)) * u
                values.append(low + (high - low) * v)
        return values

    def __call__(self, column, row):
        return self.values[row * self.side + column]


def make_climate():
    """The two textures that the weather moves over each other: what it reads is a product of two places.

    The first holds warmth, rain and fog, the second wind direction and strength. Four days in ten are dry, and on one it
    pours; thick fog is rare; some wind blows nearly always.
    """
    side = 128
    warmth, rain, fog, direction, wind = (Noise(side, 4, seed) for seed in (1, 21, 41, 61, 81))
    write_texture("graphics/noise/weather_1.txtr", side, lambda x, y: (
        0.4 + 0.4 * warmth(x, y), 0.15 + 0.6 * rain(x, y), 0.7 * fog(x, y) ** 2, 1))
    write_texture("graphics/noise/weather_2.txtr", side, lambda x, y: (
        direction(x, y), 0.1 + 0.45 * wind(x, y), 0, 1))


# ---- Meshes of components ----

PAINT = (255, 125, 0)  # becomes the component's first colour, as 155 and 55 in place of 255 the others
METAL = (140, 145, 150)


class Mesh:
    """Triangles in metres, whose corners run clockwise seen from outside."""

    def __init__(self):
        self.vertices = []
        self.indices = []

    def add_polygon(self, corners, colour):
        a, b, c = corners[:3]
        u, v = ([q - p for p, q in zip(a, other)] for other in (c, b))
        normal = [u[1] * v[2] - u[2] * v[1], u[2] * v[0] - u[0] * v[2], u[0] * v[1] - u[1] * v[0]]
        length = math.sqrt(sum(n * n for n in normal))
        first = len(self.vertices)
        self.vertices += [(corner, colour, [n / length for n in normal]) for corner in corners]
        for i in range(1, len(corners) - 1):
            self.indices += [first, first + i, first + i + 1]

    def add_box(self, low, high, colour):
        for axis in range(3):
            for side in (0, 1):
                u, v = (axis + 1) % 3, (axis + 2) % 3
                corners = []
                for i, j in ((0, 0), (0, 1), (1, 1), (1, 0)) if side else ((0, 0), (1, 0), (1, 1), (0, 1)):
                    corner = [0, 0, 0]
                    corner[axis], corner[u], corner[v] = (low, high)[side][axis], (low, high)[i][u], (low, high)[j][v]
                    corners.append(corner)
                self.add_polygon(corners, colour)

    def add_tube(self, radius, length, colour, sides=12):
        """Around the z axis, open at both ends."""
        ring = [(radius * math.cos(2 * math.pi * i / sides), radius * math.sin(2 * math.pi * i / sides))
                for i in range(sides + 1)]
        for (x0, y0), (x1, y1) in zip(ring, ring[1:]):
            self.add_polygon([(x0, y0, -length / 2), (x0, y0, length / 2), (x1, y1, length / 2), (x1, y1, -length / 2)],
                             colour)

    def write(self, path):
        data = struct.pack("<4sHHHI", b"MESH", 1, 1, len(self.vertices), 19)
        for position, colour, normal in self.vertices:
            data += struct.pack("<3f4B3f", *position, *colour, 255, *normal)
        data += struct.pack(f"<I{len(self.indices)}H", len(self.indices), *self.indices)
        positions = list(zip(*(position for position, _, _ in self.vertices)))
        bounds = [min(p) for p in positions] + [max(p) for p in positions]
        data += struct.pack("<HIIHH6fHH3f", 1, 0, len(self.indices), 0, 0, *bounds, 0, 0, 0, 0, 0)
        write(path, data)


# ---- Definitions of components. A voxel is 0.25 m ----

SIDES = [(1, 0, 0), (-1, 0, 0), (0, 1, 0), (0, -1, 0), (0, 0, 1), (0, 0, -1)]
FULL, HALF, PORT, SLOPE, CORNER = 1, 2, 3, 6, 7
# Where the shapes lie in a voxel from -1 to 1, and where they look.
SHAPES = {
    FULL: ((0, 1, 0), [(-1, 1, -1), (1, 1, -1), (1, 1, 1), (-1, 1, 1)]),
    HALF: ((0, 1, 0), [(-1, 1, -1), (1, 1, -1), (-1, 1, 1)]),
    SLOPE: ((0, 1, 1), [(-1, 1, -1), (1, 1, -1), (1, -1, 1), (-1, -1, 1)]),
    CORNER: ((-1, 1, 1), [(-1, -1, -1), (1, 1, -1), (1, -1, 1)]),
}


def turned(orientation, rotation, point):
    """As the game turns a surface: quarter turns around y, then y to the side."""
    x, y, z = point
    for _ in range(rotation):
        x, z = z, -x
    return [(y, -x, z), (-y, x, z), (x, y, z), (-x, -y, z), (x, -z, y), (x, z, -y)][orientation]


def surface_of(normal, polygon):
    """The surface that covers a polygon of a voxel."""
    for shape, orientation, rotation in itertools.product(SHAPES, range(6), range(4)):
        shape_normal, corners = SHAPES[shape]
        if (turned(orientation, rotation, shape_normal) == normal and
                {turned(orientation, rotation, corner) for corner in corners} == set(polygon)):
            return shape, orientation, rotation
    raise ValueError(polygon)


def element(name, attributes, children=()):
    """Leaves out what is 0, as the game does."""
    text = f"<{name}" + "".join(f" {key}={quoteattr(str(value))}" for key, value in attributes.items() if value != 0)
    if not children:
        return text + "/>"
    return text + ">" + "".join(f"\n{child}" for child in children).replace("\n", "\n    ") + f"\n</{name}>"


def vector(name, v):
    return element(name, dict(zip("xyz", v)))


def surface(voxel, shape, orientation, rotation=0, trans_type=0):
    return element("surface", {"orientation": orientation, "rotation": rotation, "shape": shape,
                               "trans_type": trans_type}, [vector("position", voxel)])


def write_definition(name, title, description, attributes, voxels, surfaces, nodes=(), buoyancy=None, extra=()):
    attributes = {"name": title} | attributes
    children = [
        element("tooltip_properties", {"short_description": description, "description": ""}),
        element("surfaces", {}, surfaces),
        element("buoyancy_surfaces", {}, surfaces if buoyancy is None else buoyancy),
        element("logic_nodes", {}, [
            element("logic_node", {"orientation": SIDES.index(side), "label": label, "mode": mode, "type": kind,
                                   "description": text}, [vector("position", voxel)])
            for voxel, side, mode, kind, label, text in nodes]),
        element("voxels", {}, voxels), *extra]
    text = '<?xml version="1.0" encoding="UTF-8"?>\n' + element("definition", attributes, children) + "\n"
    write(f"data/definitions/{name}.xml", text.encode())


def solid(voxel, physics_shape=0, rotation=None):
    turn = [element("physics_shape_rotation", dict(rotation))] if rotation else []
    return element("voxel", {"flags": 1, "physics_shape": physics_shape}, [vector("position", voxel), *turn])


def closed(cells, ports={}):
    """The outer faces of full voxels. Ports replace some: {(voxel, side): what passes through}."""
    cells = set(cells)
    faces = []
    for cell in sorted(cells):
        for orientation, side in enumerate(SIDES):
            if tuple(a + b for a, b in zip(cell, side)) not in cells:
                port = ports.get((cell, side))
                faces.append(surface(cell, FULL if port is None else PORT, orientation, 0, port or 0))
    return faces


OUTPUT, INPUT = 0, 1
ON_OFF, NUMBER, FLUID, ELECTRIC = 0, 1, 3, 4
FLUID_PORT = 2


def make_blocks():
    corners = list(itertools.product((-1, 1), repeat=3))
    for block_type, (name, title, is_solid, physics) in enumerate([
            ("01_block", "Block", lambda x, y, z: True, (0,)),
            ("02_wedge", "Wedge", lambda x, y, z: y <= z, (1,)),
            # The physics shape has its solid corner at +x.
            ("03_pyramid", "Pyramid", lambda x, y, z: x + y - z <= -1,
             (2, {"00": "0", "02": 1, "20": -1, "22": "0"}))]):
        kept = [corner for corner in corners if is_solid(*corner)]
        faces = []
        for axis, side in itertools.product(range(3), (-1, 1)):
            face = [corner for corner in kept if corner[axis] == side]
            if len(face) >= 3:
                faces.append((tuple(side * int(i == axis) for i in range(3)), face))
        if block_type == 1:
            faces.append(((0, 1, -1), [corner for corner in kept if corner[1] == corner[2]]))
        if block_type == 2:
            faces.append(((1, 1, -1), [(x, y, z) for x, y, z in kept if x + y - z == -1]))
        write_definition(name, title, f"A {title.lower()} of the hull.",
                         {"mass": 1, "value": 2, "block_type": block_type}, [solid((0, 0, 0), *physics)],
                         [surface((0, 0, 0), *surface_of(*face)) for face in faces])


def make_pipe():
    mesh = Mesh()
    mesh.add_tube(0.07, 0.25, PAINT)
    mesh.write("meshes/component_pipe_straight.mesh")
    write_definition("trans_straight", "Pipe", "Carries fluid or torque straight on.",
                     {"category": 2, "type": 6, "mass": 1, "value": 2,
                      "mesh_data_name": "meshes/component_pipe_straight.mesh"},
                     [solid((0, 0, 0))], [surface((0, 0, 0), PORT, 4), surface((0, 0, 0), PORT, 5)], buoyancy=[])


def make_door(name, title, description, plane, width, height, price):
    """A powered door that slides along z in a frame around its hole. The plane gives its normal's axis, and that of its
    height."""
    normal, up = plane
    place = lambda along, high: tuple(along if axis == 2 else high if axis == up else 0 for axis in range(3))
    half_width, half_height = width // 2, height // 2
    ring = [place(along, high) for along in range(-half_width - 1, half_width + 2)
            for high in range(-half_height - 1, half_height + 2)
            if abs(along) > half_width or abs(high) > half_height]
    unit = lambda axis: [int(i == axis) for i in range(3)]
    size = [0.5 if axis == normal else width if axis == 2 else height for axis in range(3)]

    frame = Mesh()
    for cell in ring:
        frame.add_box([0.25 * c - 0.125 for c in cell], [0.25 * c + 0.125 for c in cell], PAINT)
    frame.write(f"meshes/component_{name}_frame.mesh")
    leaf = Mesh()
    leaf.add_box([-0.125 * s for s in size], [0.125 * s for s in size], METAL)
    leaf.write(f"meshes/component_{name}_leaf.mesh")
    corner = place(-half_width - 1, -half_height - 1)
    write_definition(
        name, title, description,
        {"category": 2, "type": 13, "mass": len(ring), "value": price, "door_upper_limit": width,
         "door_side_dist": width - 1, "door_up_dist": height - 1,
         "mesh_data_name": f"meshes/component_{name}_frame.mesh", "mesh_0_name": f"meshes/component_{name}_leaf.mesh"},
        [solid(cell) for cell in ring], closed(ring),
        [(corner, SIDES[2 * normal], INPUT, ON_OFF, "Open", "Opens the door while it is on."),
         (corner, SIDES[2 * normal], INPUT, ELECTRIC, "Electric", "Power for the motor.")],
        extra=[vector("door_size", size), vector("door_normal", unit(normal)), vector("door_side", unit(2)),
               vector("door_up", unit(up)), vector("door_base_pos", place(-half_width, -half_height))])


def make_battery():
    mesh = Mesh()
    mesh.add_box((-0.125, -0.125, -0.125), (0.125, 0.0625, 0.125), PAINT)
    for x in (-0.0625, 0.0625):
        mesh.add_box((x - 0.02, 0.0625, -0.02), (x + 0.02, 0.125, 0.02), METAL)
    mesh.write("meshes/component_battery_small.mesh")
    cell = (0, 0, 0)
    write_definition("battery_small", "Small Battery", "Stores electric charge.",
                     {"category": 10, "type": 31, "mass": 4, "value": 50, "electric_type": 2,
                      "electric_charge_capacity": 5, "mesh_data_name": "meshes/component_battery_small.mesh"},
                     [solid(cell)], closed([cell]),
                     [(cell, SIDES[2], OUTPUT, ELECTRIC, "Electric", "Charges and discharges here."),
                      (cell, SIDES[2], OUTPUT, NUMBER, "Charge", "How full it is, from 0 to 1.")])


def make_tank():
    cells = list(itertools.product((0, 1), repeat=3))
    mesh = Mesh()
    mesh.add_box((-0.115, -0.115, -0.115), (0.365, 0.365, 0.365), PAINT)
    for x, z in itertools.product((-0.125, 0.325), repeat=2):
        mesh.add_box((x, -0.125, z), (x + 0.05, 0.375, z + 0.05), METAL)
    mesh.write("meshes/component_fluid_tank_small.mesh")
    top, up, bottom, down = (0, 1, 0), SIDES[2], (1, 0, 1), SIDES[3]
    write_definition("fluid_tank_small", "Small Fluid Tank", "Holds 125 litres of any fluid.",
                     {"category": 9, "type": 24, "mass": 8, "value": 40, "water_component_type": 8,
                      "mesh_data_name": "meshes/component_fluid_tank_small.mesh"},
                     [solid(cell) for cell in cells],
                     closed(cells, {(top, up): FLUID_PORT, (bottom, down): FLUID_PORT}),
                     [(top, up, INPUT, FLUID, "Fluid", "Fills and empties the tank."),
                      (bottom, down, INPUT, FLUID, "Fluid", "Fills and empties the tank."),
                      (top, SIDES[1], OUTPUT, NUMBER, "Amount", "What the tank holds, in litres.")],
                     buoyancy=closed(cells))


# ---- Particles ----

def write_particles(name, **values):
    """One kind of particle. Speeds are metres a tick, a sixtieth of a second; what is left out has its default."""
    attributes = {key: str(value).lower() if isinstance(value, bool) else f"{value:.4g}"
                  for key, value in values.items() if not isinstance(value, tuple)}
    children = [element(key, {axis: f"{component:.4g}" for axis, component in
                              zip("rgba" if key.startswith("color") else "xyz", value)})
                for key, value in values.items() if isinstance(value, tuple)]
    write(f"graphics/particles/{name}.xml", (element("definition", attributes, children) + "\n").encode())


def smoke(name, grey, seconds, size, up=0.03, **more):
    """Rises, grows, drifts with the wind and gets lighter."""
    write_particles(name, **{
        "lifetime": seconds, "lifetime_variation": seconds / 4, "velocity_damping": 0.98, "wind_factor": 0.02,
        "scale_start": size / 4, "scale_end": size, "velocity_base": (0, up, 0),
        "velocity_variation": (up / 3, up / 3, up / 3), "color_start": (grey, grey, grey),
        "color_end": (grey // 2 + 100, grey // 2 + 100, grey // 2 + 100), "color_variation": (0, 0, 0, 12), **more})


def spray(name, color, seconds, size, speed, **more):
    """Thrown up, falls back."""
    write_particles(name, **{
        "lifetime": seconds, "lifetime_variation": seconds / 4, "velocity_damping": 0.99, "wind_factor": 0.002,
        "scale_start": size, "scale_end": size / 2, "velocity_base": (0, speed, 0),
        "velocity_variation": (speed / 2, speed / 2, speed / 2), "velocity_acceleration": (0, -0.0027, 0),
        "color_start": color, "color_end": color, "color_variation": (0, 0, 0, 16), **more})


def blaze(name, seconds, size, up=0.02, **more):
    """Glows, then darkens."""
    write_particles(name, **{
        "lifetime": seconds, "lifetime_variation": seconds / 3, "velocity_damping": 0.97, "wind_factor": 0.01,
        "is_fire": True, "scale_start": size, "scale_end": size / 5, "velocity_base": (0, up, 0),
        "velocity_variation": (up, up / 2, up), "color_start": (255, 210, 120), "color_end": (190, 50, 20), **more})


def make_particles():
    water, foam, blood = (200, 220, 230), (235, 242, 245), (130, 12, 10)

    blaze("fire", 0.8, 0.6)
    blaze("explosion", 0.6, 3, 0.1)
    blaze("main_explosion", 1.2, 8, 0.2)
    blaze("main_explosion_fire_plume", 2.5, 5, 0.35)
    blaze("weapon_muzzle_blast", 0.15, 0.8, 0.2)
    blaze("flare", 0.5, 0.3)
    blaze("flare_launch", 0.4, 0.5, 0.15)
    blaze("flash", 0.3, 4, 0.05, color_start=(255, 250, 235), color_end=(255, 220, 160))

    smoke("exhaust", 90, 2.5, 0.8)
    smoke("exhaust_damage_1", 35, 4, 1.4)
    smoke("exhaust_strip", 110, 2, 0.6, is_strip=True, strip_threshold=0.5)
    smoke("exhaust_damage_1_strip", 40, 3, 1, is_strip=True, strip_threshold=0.5)
    smoke("tyre_smoke", 200, 1.5, 1.2, 0.01)
    smoke("vehicle_impact_smoke", 150, 1.5, 1)
    smoke("vehicle_damage", 60, 2, 0.9)
    smoke("main_explosion_smoke", 45, 9, 12, 0.08)
    smoke("main_explosion_smoke_plume", 55, 12, 9, 0.25)
    smoke("steam", 235, 2, 1.2, 0.04)
    smoke("coal_dust", 25, 2, 0.8, 0.01)
    smoke("darkness", 0, 3, 2, 0.002)
    smoke("ash", 70, 8, 0.08, -0.01, wind_factor=0.05)
    smoke("volcanic_ash_lite", 80, 15, 6, 0.1)
    smoke("volcanic_smoke", 40, 25, 30, 0.3)
    smoke("volcanic_steam", 225, 10, 12, 0.15)

    spray("splash", foam, 0.8, 0.4, 0.06)
    spray("big_splash", foam, 2, 2, 0.2)
    spray("vehicle_impact_splash", foam, 1.2, 0.9, 0.1)
    spray("main_explosion_splash", foam, 4, 5, 0.45)
    spray("door_spray", water, 0.6, 0.25, 0.03)
    spray("water_jet_strip", water, 1.5, 0.3, 0.02, is_strip=True)
    spray("shark_blood", blood, 3, 0.8, 0.01, velocity_acceleration=(0, 0, 0), velocity_damping=0.95)
    spray("player_blood", blood, 0.8, 0.08, 0.04)
    spray("player_blood_splash", blood, 0.6, 0.2, 0.05)
    spray("player_blood_splash_underwater", blood, 3, 0.5, 0.01, velocity_acceleration=(0, 0, 0), velocity_damping=0.94)
    spray("sparks", (255, 200, 90), 0.7, 0.04, 0.09, is_dissolve=False)
    spray("lava_splash", (255, 110, 20), 2.5, 1.2, 0.2, is_fire=True)
    spray("lava_splash_small", (255, 120, 30), 1.2, 0.4, 0.1, is_fire=True)


# ---- The addon ----

LANDMARKS_SCRIPT = """\
-- Keeps the log of the drifting cargo: how much there was, and who has come to look for it.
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


def make_landmarks():
    """Three spots of the open sea, shown on the map, each with a few crates in it."""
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


# ---- Loose things ----

def make_movables():
    """A box for each mesh that the program's table of movables names, as large as the first type that uses it."""
    table = (ROM.parent / "src/world_objects/movables/movable_type.cpp").read_text()
    sizes = {"crate_xmas": (1, 1, 1)}
    for name, size in re.findall(r'^    \{"(\w+)", \{(.*?)\}', table, re.MULTILINE):
        sizes.setdefault(name, [float(extent.rstrip("f")) for extent in size.split(", ")])
    colours = {"equipment": (230, 170, 40), "dynamic": (200, 70, 50), "component": METAL, "oil": METAL}
    for name, size in sizes.items():
        mesh = Mesh()
        wood = (150, 110, 70)
        mesh.add_box([-extent / 2 for extent in size], [extent / 2 for extent in size],
                     colours.get(name.split("_")[0], wood))
        mesh.write(f"meshes/{name}.mesh")


# ---- The interface's pictures ----
# They are white, so that the widgets can colour them. A shape is a function that gives the distance of a point from
# its edge, negative inside; the picture reaches from -1 to 1, upwards and to the right.

DISC_RADIUS = 0.7  # the widgets count on this margin
STROKE = 0.13  # half the width of an icon's lines


def stroke(*points):
    def distance(x, y):
        nearest = math.inf
        for (ax, ay), (bx, by) in zip(points, points[1:] or points):
            length = (bx - ax) ** 2 + (by - ay) ** 2
            part = min(1, max(0, ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / length)) if length else 0
            nearest = min(nearest, math.hypot(x - ax - part * (bx - ax), y - ay - part * (by - ay)))
        return nearest - STROKE

    return distance


def loop(*points):
    return stroke(*points, points[0])


def frame(left, bottom, right, top):
    return loop((left, bottom), (right, bottom), (right, top), (left, top))


def ring(radius, centre=(0, 0), width=STROKE):
    return lambda x, y: abs(math.hypot(x - centre[0], y - centre[1]) - radius) - width


def arc(radius, first, last):
    """Between two angles, in degrees."""
    angles = (math.radians(degrees) for degrees in range(first, last + 1, 15))
    return stroke(*((radius * math.cos(angle), radius * math.sin(angle)) for angle in angles))


def rays(inner, outer, count):
    turns = [(math.cos(2 * math.pi * i / count), math.sin(2 * math.pi * i / count)) for i in range(count)]
    return [stroke((inner * x, inner * y), (outer * x, outer * y)) for x, y in turns]


def tip(dx, dy):
    """A triangle from one edge of the picture to the middle of the other."""
    return lambda x, y: (x * dx + y * dy + 2 * abs(x * dy + y * dx) - 1) / math.sqrt(5)


def sprite_texel(shapes, side, column, row):
    x, y = ((2 * i + 1) / side - 1 for i in (column, row))
    return 1, 1, 1, 0.5 - min(shape(x, y) for shape in shapes) * side / 2


ICONS = {
    "resume": [loop((-0.5, -0.75), (0.75, 0), (-0.5, 0.75))],
    "save": [stroke((-0.8, -0.3), (-0.8, -0.8), (0.8, -0.8), (0.8, -0.3)), stroke((0, 0.8), (0, -0.25)),
             stroke((-0.4, 0.15), (0, -0.25), (0.4, 0.15))],
    "load": [loop((-0.8, -0.65), (0.8, -0.65), (0.8, 0.4), (0, 0.4), (-0.2, 0.65), (-0.8, 0.65))],
    "mechanics": [ring(0.42), *rays(0.5, 0.78, 8)],
    "camera": [frame(-0.82, -0.65, 0.82, 0.5), ring(0.22, (0, -0.08)), stroke((-0.25, 0.7), (0.25, 0.7))],
    "wake": [ring(0.15), *rays(0.6, 0.8, 8)],
    "mission": [stroke((-0.6, -0.8), (-0.6, 0.8), (0.7, 0.35), (-0.6, -0.1))],
    "mainmenu": [arc(0.72, 135, 405), stroke((0, 0.1), (0, 0.8))],
    "action_tick": [stroke((-0.75, -0.05), (-0.25, -0.55), (0.75, 0.55))],
    "action_cross": [stroke((-0.6, -0.6), (0.6, 0.6)), stroke((-0.6, 0.6), (0.6, -0.6))],
    "activate": [ring(0.25, width=0.3)],
    "loading": [arc(0.72, 0, 270)],
    "warning": [stroke((0, 0.75), (0, -0.2)), stroke((0, -0.72))],
    "video_logic": [frame(-0.82, -0.7, 0.82, 0.7), loop((-0.15, -0.2), (0.2, 0), (-0.15, 0.2))],
    "bugs": [ring(0.2, width=0.25), *rays(0.4, 0.82, 6)],
    "discord": [loop((-0.8, 0.7), (0.8, 0.7), (0.8, -0.35), (-0.2, -0.35), (-0.8, -0.8))],
    "steam": [stroke((-0.7, -0.7), (0.3, 0.3)), stroke((0, 0.75), (0.75, 0))],
    "outfit_fire": [loop((-0.45, -0.75), (0.45, -0.75), (0.45, 0.15), (0.82, 0.3), (0.45, 0.72), (-0.45, 0.72),
                         (-0.82, 0.3), (-0.45, 0.15))],
}


def make_icon_atlas():
    side, cell, columns = 256, 48, 5
    icons = list(ICONS.values())

    def texel(column, row):
        index = row // cell * columns + column // cell
        if column >= columns * cell or index >= len(icons):
            return 1, 1, 1, 0
        return sprite_texel(icons[index], cell, column % cell, row % cell)

    path = "graphics/ui/gameicons/atlas_gameicons"
    write_texture(path + ".txtr", side, texel)
    regions = []
    for index, name in enumerate(ICONS):
        left, bottom = index % columns * cell / side, index // columns * cell / side
        edges = {"l": left, "r": left + cell / side, "b": bottom, "t": bottom + cell / side}
        regions.append(element("region", {"name": name, **edges}))
    size = {"width": side, "height": side}
    atlas = element("atlas", {"name": path + ".txtr", **size}, [element("regions", {}, regions)])
    write(path + ".xml", (atlas + "\n").encode())


def make_interface():
    side = 64
    sprites = {
        "main_ui/main_ui_circle": [lambda x, y: math.hypot(x, y) - DISC_RADIUS],
        "main_ui/main_ui_circle_outline": [ring(DISC_RADIUS, width=0.05)],
        "main_ui/main_ui_tooltip_up": [tip(0, 1)],
        "main_ui/main_ui_tooltip_down": [tip(0, -1)],
        "main_ui/main_ui_tooltip_left": [tip(-1, 0)],
        "main_ui/main_ui_tooltip_right": [tip(1, 0)],
        "ui/highlight_arrow": [stroke((-0.6, 0.1), (0, 0.7), (0.6, 0.1))],
    }
    for name, shapes in sprites.items():
        write_texture(f"graphics/{name}_d.txtr", side, lambda column, row: sprite_texel(shapes, side, column, row))
    make_icon_atlas()


make_climate()
make_interface()
make_particles()
make_blocks()
make_pipe()
make_door("door", "Door", "A powered door, 3 wide and 7 high.", (0, 1), 3, 7, 100)
make_door("hatch", "Hatch", "A powered hatch, 3 by 3.", (1, 0), 3, 3, 75)
make_battery()
make_tank()
make_landmarks()
make_movables()
