"""Builds tile files: objects, terrain, collision meshes, trees and map geometry. Lengths are in meters."""

import math
import struct

from world.lib.mesh import Mesh
from world.lib.output import write
from world.lib.xml import DECLARATION, element, vector

# Each list element of a tile file, with the name of its items.
LISTS = {
    "meshes": "mesh", "physics_objects": "physics_object", "physics_meshes": "physics_mesh",
    "physics_dynamics": "physics_object", "lights_omni": "light", "lights_spot": "light", "lights_tube": "light",
    "screens": "screen", "edit_areas": "edit_area", "interactables": "interactable", "door_logic_nodes": "logic",
    "light_logic_nodes": "logic", "rotation_logic_nodes": "logic", "hangar_door_logic_nodes": "logic",
    "audio_logic_nodes": "logic", "tile_markers": "markers", "mission_zones": "zone",
    "dynamic_markers": "dynamic_marker", "ladders": "ladder", "perches": "perch", "fires": "fire",
    "train_tracks": "track", "volcano_markers": "volcano", "mineral_rocks": "rock"}

SAND, GRASS, ROCK = (194, 178, 128), (86, 125, 70), (110, 105, 100)


def smoothstep(low, high, value):
    t = min(1, max(0, (value - low) / (high - low)))
    return t * t * (3 - 2 * t)


class Random:
    """A generator whose sequence doesn't depend on the Python version."""

    def __init__(self, seed):
        self.state = seed

    def __call__(self, low=0.0, high=1.0):
        self.state = (self.state * 214013 + 2531011) & 0xFFFFFFFF
        return low + (self.state >> 16 & 0x7FFF) / 32767 * (high - low)


def rolling_noise(seed, wavelength):
    """Returns f(x, z), a smooth sum of waves between about -1 and 1."""
    random = Random(seed)
    waves = [(random(0, 2 * math.pi), random(0, 2 * math.pi), 2 * math.pi / wavelength * (1 + i / 2)) for i in range(6)]
    return lambda x, z: sum(math.sin((x * math.cos(angle) + z * math.sin(angle)) * frequency + phase) / (2 + i)
                            for i, (angle, phase, frequency) in enumerate(waves))


def get_ground_color(position, normal):
    """Blends from sand at the shore to grass, and to rock on steep slopes. Patches of grass differ in brightness."""
    x, y, z = position
    grass = 1 + 0.1 * math.sin(0.07 * x + 2 * math.sin(0.05 * z)) * math.sin(0.06 * z)
    green, stony = smoothstep(1, 2, y), smoothstep(0.12, 0.2, 1 - normal[1])
    return tuple(round((s + (g * grass - s) * green) * (1 - stony) + r * stony) for s, g, r in zip(SAND, GRASS, ROCK))


def write_collision(path, parts):
    """Writes a physics mesh. Each part is a triangle list, or the points of a convex hull."""
    data = struct.pack("<4sHH", b"PHYS", 1, len(parts))
    for points in parts:
        data += struct.pack("<H", len(points)) + b"".join(struct.pack("<3f", *point) for point in points)
        data += struct.pack("<H", 0)
    write(path, data)


class Model:
    """A mesh of boxes and cylinders, with a convex collision hull for each."""

    def __init__(self, name):
        self.path = f"meshes/tiles/{name}"
        self.mesh = Mesh()
        self.hulls = []

    def add_solid(self, add, *arguments, **options):
        first = len(self.mesh.vertices)
        add(*arguments, **options)
        self.hulls.append(sorted({tuple(position) for position, _, _ in self.mesh.vertices[first:]}))
        return self

    def box(self, low, high, color):
        return self.add_solid(self.mesh.add_box, low, high, color)

    def column(self, base, radius, height, color, top_radius=None):
        center = (base[0], base[1] + height / 2, base[2])
        return self.add_solid(self.mesh.add_cylinder, center, 1, radius, height, color, top_radius=top_radius)

    def write(self):
        self.mesh.write(self.path + ".mesh")
        write_collision(self.path + ".phys", self.hulls)
        return self


class Tile:
    def __init__(self, name, **attributes):
        self.name = name
        self.attributes = attributes
        self.objects = {key: [] for key in LISTS}
        self.trees = []
        self.map_layers = [[] for _ in range(11)]  # triangles of (x, z) points
        self.contours = [[] for _ in range(10)]  # segments of (x, z) points

    def add(self, list_name, position=(0, 0, 0), yaw=0, children=(), **attributes):
        """Adds an object. A tuple among the attributes becomes a vector element."""
        cos, sin = round(math.cos(yaw), 7) + 0.0, round(math.sin(yaw), 7) + 0.0
        cells = {"00": cos, "02": 0.0 - sin, "20": sin, "22": cos} if yaw else {}
        cells.update({f"3{axis}": round(value, 3) + 0.0 for axis, value in enumerate(position)})
        transform = element("transform", {key: str(value) for key, value in cells.items()})
        vectors = [vector(key, value) for key, value in attributes.items() if isinstance(value, tuple)]
        plain = {key: value for key, value in attributes.items() if not isinstance(value, tuple)}
        self.objects[list_name].append(element(LISTS[list_name], plain, [transform, *vectors, *children]))

    def add_model(self, model, position=(0, 0, 0), yaw=0, **attributes):
        """Adds a visible, solid object. The attributes go to its collision body, which the mesh follows."""
        attributes.setdefault("id", f"solid_{len(self.objects['physics_objects'])}")
        self.add("physics_objects", position, yaw, file_name=model.path + ".phys", **attributes)
        kind = {key: value for key, value in attributes.items() if key == "is_decoration"}
        self.add("meshes", position, yaw, file_name=model.path + ".mesh", parent_id=attributes["id"], **kind)

    def add_terrain(self, height, reach, step, color=None):
        """Adds the ground height(x, z) within `reach` of the center on both axes, and draws it on the map.

        Its edges must lie below the sea floor, or the island would end in a ledge.
        """
        lines = range(-reach, reach + 1, step)
        points = {(x, z): (x, round(height(x, z), 2), z) for x in lines for z in lines}
        assert all(y <= -48 for (x, z), (_, y, _) in points.items() if reach in (abs(x), abs(z))), "ends above the sea floor"
        triangles = [[points[x + i * step, z + j * step] for i, j in corners]
                     for x in lines[:-1] for z in lines[:-1]
                     for corners in (((0, 0), (1, 0), (0, 1)), ((1, 0), (1, 1), (0, 1)))]
        slopes = {(x, z): math.hypot(*(get_slope(points, (x, z), side, step) for side in ((1, 0), (0, 1)))) for x, z in points}
        for triangle in triangles:
            self.draw_on_map(triangle, [math.inf if color else slopes[x, z] for x, _, z in triangle])
        mesh = Mesh().add_surface(triangles, lambda position, normal: color or get_ground_color(position, normal))
        path = f"meshes/tiles/{self.name}_terrain"
        mesh.write(path + ".mesh")
        write_collision(path + ".phys", [[point for triangle in triangles for point in triangle]])
        self.add("meshes", file_name=path + ".mesh")
        self.add("physics_meshes", file_name=path + ".phys")

        def mesh_height(x, z):
            """Returns the height of the triangles, which differs from the function between the grid's points."""
            (x0, u), (z0, v) = ((int((c + reach) // step) * step - reach, (c + reach) % step / step) for c in (x, z))
            at = lambda i, j: points[x0 + i * step, z0 + j * step][1]
            if u + v <= 1:
                return at(0, 0) + (at(1, 0) - at(0, 0)) * u + (at(0, 1) - at(0, 0)) * v
            return at(1, 1) + (at(0, 1) - at(1, 1)) * (1 - u) + (at(1, 0) - at(1, 1)) * (1 - v)

        return mesh_height

    def draw_on_map(self, triangle, slopes):
        """Draws ground: rock where it is steep, sand at the shore and grass elsewhere. `slopes` are those of the corners."""
        def draw(layer, outline):
            self.map_layers[layer] += [(outline[0], a, b) for a, b in zip(outline[1:], outline[2:])]

        land = split([(x, z, y, slope) for (x, y, z), slope in zip(triangle, slopes)], 2, 0)[0]
        rock, soil = split(land, 3, 0.55)
        grass, sand = split(soil, 2, 1.5)
        for layer, part in ((0, land), (1, grass), (2, sand), (6, rock)):
            draw(layer, [(x, z) for x, z, _, _ in part])
        for i in range(4):
            draw(7 + i, clip_above(triangle, -5 + i * 1.25)[0])
        for i, contour in enumerate(self.contours):
            _, cut = clip_above(triangle, 0.01 + 10 * i)
            if len(cut) == 2 and cut[0] != cut[1]:
                contour.append(cut)

    def draw_rectangle_on_map(self, low, high):
        corners = (low, (high[0], low[1]), high, (low[0], high[1]))
        self.draw_polygon_on_map(corners)

    def draw_polygon_on_map(self, corners):
        for layer in (0, 5):  # fill and gravel
            self.map_layers[layer] += [(corners[0], a, b) for a, b in zip(corners[1:], corners[2:])]

    def draw_pavement_on_map(self, low, high):
        """Draws a rectangle in place of the grass, which the map shows above all other ground."""
        grass, self.map_layers[1] = self.map_layers[1], []
        for rest in map(list, grass):
            for axis in (0, 1):
                after, rest = split(rest, axis, high[axis])
                rest, before = split(rest, axis, low[axis])
                for part in (after, before):
                    self.map_layers[1] += [(part[0], a, b) for a, b in zip(part[1:], part[2:])]
        self.draw_rectangle_on_map(low, high)

    def plant_trees(self, height, count, reach, seed, is_allowed=lambda x, z: True):
        random = Random(seed)
        while len(self.trees) < count:
            x, z, scale = random(-reach, reach), random(-reach, reach), random(0.7, 1.4)
            if height(x, z) > 3.5 and is_allowed(x, z):
                self.trees.append([round(value, 2) for value in (x, height(x, z) - 0.2, z, scale)])

    def write(self):
        path = f"data/tiles/{self.name}"
        lists = [element(key, {}, items) for key, items in self.objects.items() if items]
        write(path + ".xml", DECLARATION + element("definition", self.attributes, lists) + "\n")
        if self.trees:
            trees = [f"<T>{element('p', dict(zip('xyzw', tree)))}</T>" for tree in self.trees]
            write(path + "_instances.xml", DECLARATION + element("Trees", {}, trees) + "\n")
        write(path + "_map_geometry.bin", b"".join([*map(pack_map_layer, self.map_layers), *map(pack_contour, self.contours)]))


def get_slope(points, corner, side, step):
    """Returns the ground's slope at a corner of the grid toward a side."""
    before, after = (tuple(c + way * s * step for c, s in zip(corner, side)) for way in (-1, 1))
    a, b = points.get(before, points[corner]), points.get(after, points[corner])
    return (b[1] - a[1]) / (b[0] - a[0] + b[2] - a[2])


def split(outline, field, level):
    """Splits a polygon into its parts above and below a level of one of its corners' fields."""
    parts = [], []
    for a, b in zip(outline, outline[1:] + outline[:1]):
        parts[a[field] <= level].append(a)
        if (a[field] > level) != (b[field] > level):
            t = (level - a[field]) / (b[field] - a[field])
            cut = tuple(round(u + (v - u) * t, 2) for u, v in zip(a, b))
            for part in parts:
                part.append(cut)
    return parts


def clip_above(triangle, level):
    """Returns the (x, z) outline of the triangle's part above `level`, and the points where its edges cross it."""
    outline, cut = [], []
    for a, b in zip(triangle, triangle[1:] + triangle[:1]):
        if a[1] > level:
            outline.append((a[0], a[2]))
        if (a[1] > level) != (b[1] > level):
            t = (level - a[1]) / (b[1] - a[1])
            cut.append((round(a[0] + (b[0] - a[0]) * t, 2), round(a[2] + (b[2] - a[2]) * t, 2)))
            outline.append(cut[-1])
    return outline, cut


def pack_map_layer(triangles):
    points = {}
    indices = [points.setdefault(point, len(points)) for triangle in triangles for point in triangle]
    assert len(indices) <= 32768
    return (struct.pack("<H", len(points)) + b"".join(struct.pack("<3f", x, 0, z) for x, z in points) +
            struct.pack(f"<H{len(indices)}H", len(indices), *indices))


def pack_contour(segments):
    """Turns each segment into a quad that is 2 m wide."""
    data = struct.pack("<H", 4 * len(segments))
    for a, b in segments:
        length = math.dist(a, b)
        side = (round((a[1] - b[1]) / length, 3), round((b[0] - a[0]) / length, 3))
        for (x, z), u, v in ((a, 0, 0), (a, 0, 1), (b, 1, 1), (b, 1, 0)):
            data += struct.pack("<5f", x + side[0] * (2 * v - 1), 0, z + side[1] * (2 * v - 1), u, v)
    return data
