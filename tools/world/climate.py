"""The two noise textures that drive the weather, which multiplies samples from two moving positions.

The first holds temperature, rain and fog, the second wind direction and strength. The ranges give four dry days and
one of heavy rain in ten, and rare thick fog. The wind stays below 10 m/s for half of the time and below 20 m/s for nine
tenths. Storms are rare.
"""

from world.lib.texture import Noise, write_texture


def make():
    side = 128
    warmth, rain, fog, direction, wind = (Noise(side, 4, seed) for seed in (1, 21, 41, 61, 81))
    write_texture("graphics/noise/weather_1.txtr", side, lambda x, y: (
        0.4 + 0.4 * warmth(x, y), 0.15 + 0.6 * rain(x, y), 0.7 * fog(x, y) ** 2, 1))
    write_texture("graphics/noise/weather_2.txtr", side, lambda x, y: (
        direction(x, y), 0.13 + 0.18 * wind(x, y) + 0.3 * wind(x, y) ** 10, 0, 1))
