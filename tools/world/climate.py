"""The two noise textures that drive the weather, which multiplies samples from two moving positions.

The first holds temperature, rain and fog, the second wind direction and strength. The ranges give four dry days and
one of heavy rain in ten, and rare thick fog. The wind stays below 7 m/s for half of the time and below 12 m/s, in which
small boats can sail, for nine tenths. It blows a storm for some hours in one day of twelve.
"""

from world.lib.texture import Noise, write_texture


def make():
    side = 128
    warmth, rain, fog, direction, wind = (Noise(side, 4, seed) for seed in (1, 21, 41, 61, 81))
    write_texture("graphics/noise/weather_1.txtr", side, lambda x, y: (
        0.4 + 0.4 * warmth(x, y), 0.15 + 0.6 * rain(x, y), 0.7 * fog(x, y) ** 2, 1))
    write_texture("graphics/noise/weather_2.txtr", side, lambda x, y: (
        direction(x, y), 0.14 + 0.14 * wind(x, y) + 0.35 * wind(x, y) ** 24, 0, 1))
