"""The railway's tiles: viaducts that connect two or three of a tile's edges and corners."""

import math

from world.lib.mesh import DARK, METAL, Mesh
from world.lib.tile import Tile, write_collision
from world.lib.xml import element

# Exits are numbered clockwise from north (+z). Odd ones are corners.
EXIT_POINTS = [(0, 500), (500, 500), (500, 0), (500, -500), (0, -500), (-500, -500), (-500, 0), (-500, 500)]
PIECES = {
    "track_straight": (0, 4),
    "track_bridge_straight": (0, 4),
    "track_straight_horizontal": (2, 6),
    "track_bridge_straight_horizontal": (2, 6),
    "track_diagonal_right": (1, 5),
    "track_bridge_diagonal_right": (1, 5),
    "track_diagonal_left": (3, 7),
    "track_bridge_diagonal_left": (3, 7),
    "track_curve_left_diagonal_rot_0": (4, 7),
    "track_curve_left_diagonal_rot_1": (1, 6),
    "track_curve_left_diagonal_rot_2": (0, 3),
    "track_curve_left_diagonal_rot_3": (2, 5),
    "track_curve_right_diagonal_rot_0": (1, 4),
    "track_curve_right_diagonal_rot_1": (3, 6),
    "track_curve_right_diagonal_rot_2": (0, 5),
    "track_curve_right_diagonal_rot_3": (2, 7),
    "track_curve_right_diagonal_variant_rot_0": (1, 4),
    "track_curve_right_diagonal_variant_rot_1": (3, 6),
    "track_curve_right_diagonal_variant_rot_2": (0, 5),
    "track_curve_right_diagonal_variant_rot_3": (2, 7),
    "track_diagonal_left_fork_straight_rot_0": (0, 3, 7),
    "track_diagonal_left_fork_straight_rot_1": (1, 2, 5),
    "track_diagonal_left_fork_straight_rot_2": (3, 4, 7),
    "track_diagonal_left_fork_straight_rot_3": (1, 5, 6),
    "track_diagonal_right_fork_straight_rot_0": (0, 1, 5),
    "track_diagonal_right_fork_straight_rot_1": (2, 3, 7),
    "track_diagonal_right_fork_straight_rot_2": (1, 4, 5),
    "track_diagonal_right_fork_straight_rot_3": (3, 6, 7),
    "track_diagonal_variant_rot_0": (3, 7),
    "track_diagonal_variant_rot_1": (1, 5),
    "track_diagonal_variant_rot_2": (3, 7),
    "track_diagonal_variant_rot_3": (1, 5),
    "track_straight_fork_left_rot_0": (0, 4, 7),
    "track_straight_fork_left_rot_1": (1, 2, 6),
    "track_straight_fork_left_rot_2": (0, 3, 4),
    "track_straight_fork_left_rot_3": (2, 5, 6),
    "track_straight_fork_right_rot_0": (0, 1, 4),
    "track_straight_fork_right_rot_1": (2, 3, 6),
    "track_straight_fork_right_rot_2": (0, 4, 5),
    "track_straight_fork_right_rot_3": (2, 6, 7),
    "track_straight_variant_rot_0": (0, 4),
    "track_straight_variant_rot_1": (2, 6),
    "track_straight_variant_rot_2": (0, 4),
    "track_straight_variant_rot_3": (2, 6),
}

RAIL_HEIGHT, GAUGE, DECK_WIDTH, SEGMENTS = 10, 1.5, 5, 64
CONCRETE = (170, 170, 165)


def get_lines(exits):
    """Returns the pairs of exits that a train can pass between. A fork has two, which share one exit."""
    return [(a, b) for a in exits for b in exits if a < b and min(b - a, 8 - b + a) >= 3]


def get_points(line):
    """Returns a quadratic curve that meets both exits head-on."""
    (ax, az), (bx, bz) = (EXIT_POINTS[end] for end in line)
    steps = [i / SEGMENTS for i in range(SEGMENTS + 1)]
    return [(ax * (1 - t) ** 2 + bx * t * t, az * (1 - t) ** 2 + bz * t * t) for t in steps]


def get_edge(line, offset):
    """Returns the curve moved sideways."""
    (ax, az), (bx, bz) = (EXIT_POINTS[end] for end in line)
    edge = []
    for i, (x, z) in enumerate(get_points(line)):
        t = i / SEGMENTS
        dx, dz = bx * t - ax * (1 - t), bz * t - az * (1 - t)
        length = math.hypot(dx, dz)
        edge.append((round(x + dz / length * offset, 3), round(z - dx / length * offset, 3)))
    return edge


def get_strip(line, center, width, height):
    left, right = get_edge(line, center - width / 2), get_edge(line, center + width / 2)
    return [[(x, height, z) for x, z in (left[i], right[i], right[i + 1], left[i + 1])] for i in range(SEGMENTS)]


def add_deck(mesh, strip):
    """Adds a bridge's deck below the strip."""
    def lower(corner):
        return corner[0], corner[1] - 0.8, corner[2]

    for quad in strip:
        a, b, c, d = quad
        mesh.add_polygon(quad, CONCRETE).add_polygon([*map(lower, reversed(quad))], DARK)
        for start, end in ((a, d), (c, b)):
            mesh.add_polygon([start, end, lower(end), lower(start)], CONCRETE)


def write_line(line):
    """Writes one line's mesh and collision, which all tiles with that line share, and returns their path."""
    path = "meshes/tiles/railway_%d_%d" % line
    deck = get_strip(line, 0, DECK_WIDTH, RAIL_HEIGHT - 0.2)
    mesh = Mesh()
    add_deck(mesh, deck)
    for side in (-GAUGE / 2, GAUGE / 2):
        for quad in get_strip(line, side, 0.12, RAIL_HEIGHT):
            mesh.add_polygon(quad, METAL)
    for x, z in get_points(line)[4::8]:
        mesh.add_box((x - 1, -40, z - 1), (x + 1, RAIL_HEIGHT - 0.3, z + 1), CONCRETE)
    mesh.write(path + ".mesh")
    write_collision(path + ".phys", [[quad[i] for quad in deck for i in (0, 1, 2, 0, 2, 3)]])
    return path


def make():
    for name, exits in PIECES.items():
        tile = Tile(name)
        for line in get_lines(exits):
            path = write_line(line)
            tile.add("meshes", file_name=path + ".mesh")
            tile.add("physics_meshes", file_name=path + ".phys")
            for quad in get_strip(line, 0, 2 * DECK_WIDTH, 0):
                tile.draw_polygon_on_map([(x, z) for x, _, z in quad])
            for i, (x, z) in enumerate(get_points(line)):
                links = [element("links", {}, [element("link", {"id": "%d_%d_%d" % (*line, i - 1)})])] if i else []
                tile.add("train_tracks", (x, RAIL_HEIGHT, z), id="%d_%d_%d" % (*line, i), children=links)
        tile.write()
