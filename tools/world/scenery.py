"""The meshes and textures of the sky, the trees, the sea floor, mineral deposits and effects."""

import math
import random

from world.lib.mesh import DARK, METAL, Mesh
from world.lib.texture import Noise, write_texture

WHITE = (255, 255, 255)


def add_ellipsoid(mesh, center, radii, color, rings=4, sides=7, roughness=0, seed=0, inward=False, lowest=-1):
    """Adds a faceted ellipsoid. Points below `lowest` (-1 to 1) are raised to it, which flattens the underside."""
    dice = random.Random(seed)

    def point(ring, side):
        latitude, longitude = math.pi * (ring / rings - 0.5), 2 * math.pi * side / sides
        reach = 1 + roughness * (2 * dice.random() - 1)
        unit = (math.cos(latitude) * math.cos(longitude), max(math.sin(latitude), lowest),
                math.cos(latitude) * math.sin(longitude))
        return tuple(round(c + r * u * reach, 5) for c, r, u in zip(center, radii, unit))

    rows = [[point(ring, 0)] * sides if ring in (0, rings) else [point(ring, side) for side in range(sides)]
            for ring in range(rings + 1)]
    for low, high in zip(rows, rows[1:]):
        for i in range(sides):
            for triangle in ((low[i - 1], low[i], high[i]), (low[i - 1], high[i], high[i - 1])):
                if len(set(triangle)) == 3:
                    mesh.add_polygon(triangle[::-1] if inward else triangle, color)
    return mesh


def add_puff(mesh, center, radius, rings=7, sides=12):
    """Adds a smooth sphere."""
    def point(ring, side):
        latitude, longitude = math.pi * (ring / rings - 0.5), 2 * math.pi * (side % sides) / sides
        unit = (math.cos(latitude) * math.cos(longitude), math.sin(latitude), math.cos(latitude) * math.sin(longitude))
        return tuple(round(c + radius * u, 4) + 0.0 for c, u in zip(center, unit))

    triangles = []
    for ring in range(rings):
        for side in range(sides):
            a, b, c, d = point(ring, side), point(ring, side + 1), point(ring + 1, side + 1), point(ring + 1, side)
            triangles += [corners for corners in ((a, b, c), (a, c, d)) if len(set(corners)) == 3]
    return mesh.add_surface(triangles, lambda position, normal: WHITE)


def make_sky():
    add_ellipsoid(Mesh(), (0, 0, 0), (1, 1, 1), WHITE, 12, 24, inward=True).write("meshes/sky_sphere.mesh")
    # Clouds roll around their z axis, so they are long on it and look alike from all sides of it.
    for number in range(2, 9):
        dice, cloud = random.Random(number), Mesh()
        for puff in range(9):
            along = puff / 4 - 1
            size = (0.62 - 0.3 * along * along) * (0.8 + 0.4 * dice.random())
            angle, offset = 2 * math.pi * dice.random(), 0.35 * dice.random() * (1 - abs(along) / 2)
            add_puff(cloud, (offset * math.cos(angle), offset * math.sin(angle), 1.7 * along), size)
        cloud.write(f"meshes/cloud_0{number}.mesh")
    for number in range(1, 4):
        dice, bolt, top = random.Random(number), Mesh(), (0, 0, 0)
        for _ in range(16):
            bottom = (top[0] + 8 * dice.random() - 4, top[1] - 6, top[2] + 8 * dice.random() - 4)
            for x, z in ((0.25, 0), (0, 0.25)):
                corners = [(p[0] + s * x, p[1], p[2] + s * z) for p, s in ((top, -1), (top, 1), (bottom, 1), (bottom, -1))]
                bolt.add_polygon(corners, WHITE).add_polygon(corners[::-1], WHITE)
            top = bottom
        bolt.write(f"meshes/lightning_state_0{number}.mesh")

    side = 128
    craters = Noise(side, 16, 5)
    for haze in range(5):
        def disc(column, row, radius, halo):
            distance = math.hypot(column + 0.5 - side / 2, row + 0.5 - side / 2) / (side / 2)
            core = min(1, max(0, (radius - distance) / (0.02 + 0.05 * haze) + 0.5))
            return (core + halo * max(0, 1 - distance) ** 3) * (1 - 0.2 * haze)

        write_texture(f"graphics/effects/sun_{haze}.txtr", side, lambda x, y: [disc(x, y, 0.13, 0.5)] * 3 + [1])
        write_texture(f"graphics/effects/moon_{haze}.txtr", side,
                      lambda x, y: [disc(x, y, 0.11, 0.08) * (0.5 + 0.2 * craters(x, y))] * 3 + [1])


def make_trees():
    """A tree is 10 m high, with the base of its trunk at the origin."""
    for name, bark, needles, width in (("fir_tree", (84, 60, 40), (44, 92, 50), 2.2),
                                       ("fir_tree_burnt", (28, 25, 24), (36, 32, 30), 0.8),
                                       ("fir_tree_snow", (84, 60, 40), (215, 228, 232), 2.2)):
        for suffix, tiers, sides in (("", 4, 8), ("_lod_1", 2, 6), ("_lod_2", 1, 4)):
            tree = Mesh().add_cylinder((0, 1, 0), 1, 0.25, 3, bark, min(sides, 5))
            for tier in range(tiers):
                bottom = 2 + 8 * tier / tiers * 0.9
                length = min(10 - bottom, 14 / tiers)
                tree.add_cylinder((0, bottom + length / 2, 0), 1, width * (1 - 0.75 * tier / tiers), length, needles,
                                  sides, top_radius=0.03)
            tree.write(f"meshes/trees/{name}{suffix}.mesh")


def make_deposits():
    for name, fullest, color in (("coal", "full", (25, 25, 28)), ("iron", "high", (150, 78, 50)),
                                 ("aluminium", "high", (200, 205, 210)), ("gold", "full", (230, 185, 50)),
                                 ("gold_impure", "full", (170, 140, 70)), ("uranium", "high", (110, 190, 70))):
        for stage, lumps in (("low", 7), ("mid", 16), (fullest, 32)):
            rock = Mesh()
            for lump in range(lumps): # on the sides and the top of the boulder, which stays when they are gone
                height = (-0.3, 0.5, 1.2, 1.45)[lump % 4]
                reach = 0.8 if lump % 4 == 3 else 1.75 - height / 6
                angle = 2.4 * (lump // 4) + lump % 4
                center = (reach * math.cos(angle), height, reach * math.sin(angle))
                add_ellipsoid(rock, center, (0.5,) * 3, color, 3, 5, 0.2, lump)
            rock.write(f"meshes/deposits_{name}_{stage}.mesh")


def make_effects():
    screen = Mesh()
    for bar in range(5):  # Each bar has four triangles, since the game lights 12 indices per bar.
        x = -0.02 + 0.008 * bar
        corners = [(x, -0.008, -0.03), (x, -0.008, -0.022), (x + 0.006, -0.008, -0.022), (x + 0.006, -0.008, -0.03)]
        screen.add_polygon(corners, (90, 255, 90)).add_polygon(corners[::-1], (90, 255, 90))
    meshes = {
        "unit_cube": Mesh().add_box((-0.5,) * 3, (0.5,) * 3, WHITE),
        "smoke_particle": add_ellipsoid(Mesh(), (0, 0, 0), (0.5,) * 3, WHITE, roughness=0.1),
        "fx_laser": Mesh().add_cylinder((0, 4, 0), 1, 0.006, 8, WHITE, 4),
        "fx_projectile_tracer": Mesh().add_cylinder((0, 0, -0.5), 2, 0.003, 1, (255, 200, 0), 4, top_radius=0.01),
        "fx_muzzle_flash": Mesh().add_cylinder((0, 0.4, 0), 1, 0.16, 0.8, WHITE, 5, top_radius=0.01),
        "projectile_speargun": Mesh().add_cylinder((0, 0, 0), 2, 0.008, 0.8, METAL, 5)
                                     .add_cylinder((0, 0, 0.44), 2, 0.02, 0.08, METAL, 5, top_radius=0.002),
        "projectile_rocket": Mesh().add_cylinder((0, 0, 0), 2, 0.05, 0.7, (90, 100, 80), 8)
                                   .add_cylinder((0, 0, 0.43), 2, 0.05, 0.16, DARK, 8, top_radius=0.005),
        "meteor_1": add_ellipsoid(Mesh(), (0, 0, 0), (0.5,) * 3, (60, 52, 48), roughness=0.2),
        "meteor_additive": add_ellipsoid(Mesh(), (0, 0, -0.9), (0.6, 0.6, 1.6), WHITE, 6, 8),
        "ash__dome": add_ellipsoid(Mesh(), (0, 0, 0), (1, 1, 1), (60, 58, 56), 16, 32, lowest=0),
        "equipment_handitem_compass_needle": Mesh().add_box((-0.002, -0.02, -0.001), (0.002, 0, 0.001), WHITE)
                                                   .add_box((-0.002, 0, -0.001), (0.002, 0.02, 0.001), (220, 40, 40)),
        "equipment_handitem_pistol_slide": Mesh().add_box((-0.019, 0.03, -0.02), (0.019, 0.052, 0.11), DARK),
        "equipment_coal": add_ellipsoid(Mesh(), (0, 0, 0), (0.08, 0.06, 0.07), (25, 25, 28), roughness=0.2),
        "geiger_dial": Mesh().add_box((-0.001, 0, -0.025), (0.001, 0.002, 0), DARK),
        "geiger_screen": screen,
    }
    for name, mesh in meshes.items():
        mesh.write(f"meshes/{name}.mesh")

    def spot(column, row):
        return [min(1, max(0, 3 * (1 - math.hypot(column - 31.5, row - 31.5) / 31))) ** 2] * 3 + [1]

    def flame(column, row):
        along = row / 63
        heat = max(0, 1 - abs(column - 31.5) / (7.5 * (1 - 0.8 * along))) * (1 - along)
        return heat * 1.6, heat, heat * (1.4 - 2 * along), 1

    write_texture("graphics/texture_zero.txtr", 1, lambda x, y: (0, 0, 0, 0))
    write_texture("graphics/texture_one.txtr", 1, lambda x, y: (1, 1, 1, 1))
    write_texture("graphics/ies/ies_default.txtr", 64, spot)
    write_texture("graphics/effects/jet.txtr", 64, flame)


def make():
    make_sky()
    make_trees()
    make_deposits()
    make_effects()
