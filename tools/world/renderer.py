"""The noise and falloff textures of the renderer's programs."""

import math
import random

from world.lib.texture import Noise, write_texture


def make_blue_noise(side, generator):
    """Returns evenly distributed values without low frequencies: white noise, high-pass filtered and ranked."""
    values = [generator.random() for _ in range(side * side)]
    for _ in range(4):
        filtered = [9 * values[y * side + x] - sum(values[(y + j) % side * side + (x + i) % side]
                                                   for i in (-1, 0, 1) for j in (-1, 0, 1))
                    for y in range(side) for x in range(side)]
        for rank, i in enumerate(sorted(range(side * side), key=filtered.__getitem__)):
            values[i] = rank / (side * side - 1)
    return values


def make():
    side = 64
    generator = random.Random(1)
    blue = [make_blue_noise(side, generator) for _ in range(3)]
    write_texture("graphics/noise/blue_noise.txtr", side, lambda i, j: [layer[j * side + i] for layer in blue] + [1])
    write_texture("graphics/noise/white_noise.txtr", side, lambda i, j: [generator.random() for _ in range(3)] + [1])
    noise = Noise(128, 8, 77)
    write_texture("graphics/noise/fractal_noise_1.txtr", 128, lambda i, j: (noise(i, j),) * 3 + (1,))
    write_texture("graphics/effects/foam/foam_particle.txtr", side,
                  lambda i, j: (1.1 - math.hypot(i - 31.5, j - 31.5) / 28,) * 3 + (1,))
