"""The texture of a wind streak."""

import math

from world.lib.texture import write_texture


def make():
    side = 32
    write_texture("graphics/effects/wind_particle_2.txtr", side, lambda x, y: (
        1, 1, 1, math.sin(math.pi * x / side) * math.sin(math.pi * y / side) ** 8))
