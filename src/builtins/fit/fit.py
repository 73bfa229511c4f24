#!/usr/bin/env python3
"""Prints math/coefficients.h: the constants and polynomials of the mathematical functions. Needs mpmath.

    src/builtins/fit/fit.py >src/builtins/math/coefficients.h

Each polynomial interpolates its function at Chebyshev's nodes, which is within a bit of the best one, and has
the lowest degree that keeps its error.
"""
from mpmath import (asin, atan, cos, erf, erfc, exp, floor, log, loggamma, lu_solve, matrix, mp, mpf, pi, sin, sqrt,
                    workprec)

mp.prec = 400
ERFC_CENTRE = 4
STIRLING_START = 8

CONSTANTS = {
    'PI': pi, 'INVERSE_PI': 1 / pi, 'LN2': log(2), 'LN10': log(10), 'LOG2E': 1 / log(2), 'LOG10E': 1 / log(10),
    'LOG10_2': log(2) / log(10), 'LOG2_10': log(10) / log(2), 'TWO_THIRDS': mpf(2) / 3,
    'LOG_SQRT_2PI': log(2 * pi) / 2,
}


def of_square(function):
    return lambda z: function(sqrt(z))


def scaled_erfc(t):
    x = ERFC_CENTRE * (1 + t) / (1 - t)
    return (1 + 2 * x) * exp(x * x) * erfc(x)


def stirling(w):
    x = 1 / w
    return x * (loggamma(x) - (x - 0.5) * log(x) + x - log(2 * pi) / 2)


def polynomials(digits):
    """Name, meaning, function, interval, and the absolute error allowed, in units of 2^-digits."""
    erfc_end = 10.1 if digits == 24 else 27.3
    return [
        ('exp_tail', 'e^r = 1 + r + r^2 P(r) for |r| <= ln 2 / 2',
         lambda r: (exp(r) - 1 - r) / r**2, (-0.3467, 0.34671), 0.3),
        ('log_tail', 'ln((1 + s) / (1 - s)) = 2s + 2/3 s^3 + s^5 P(s^2) for |s| <= 3 - 2 sqrt 2',
         of_square(lambda s: (log((1 + s) / (1 - s)) - 2 * s - 2 * s**3 / 3) / s**5), (0, 0.0295), 0.8),
        ('sin_tail', 'sin r = r + r^3 P(r^2) for |r| <= pi / 4',
         of_square(lambda r: (sin(r) - r) / r**3), (0, 0.63), 0.5),
        ('cos_tail', 'cos r = 1 - r^2 / 2 + r^4 P(r^2) for |r| <= pi / 4',
         of_square(lambda r: (cos(r) - 1 + r**2 / 2) / r**4), (0, 0.63), 0.5),
        ('asin_tail', 'asin x = x + x^3 P(x^2) for |x| <= 1 / 2',
         of_square(lambda x: (asin(x) - x) / x**3), (0, 0.25), 1),
        ('atan_tail', 'atan x = x + x^3 P(x^2) for |x| <= 1',
         of_square(lambda x: (atan(x) - x) / x**3), (0, 1), 0.6),
        ('erf_tail', 'erf x = x + x P(x^2) for |x| <= 1', of_square(lambda x: erf(x) / x - 1), (0, 1), 0.6),
        ('scaled_erfc', f'(1 + 2x) e^(x^2) erfc x = P((x - {ERFC_CENTRE}) / (x + {ERFC_CENTRE})) for x up to {erfc_end}',
         scaled_erfc, (-1, (erfc_end - ERFC_CENTRE) / (erfc_end + ERFC_CENTRE)), 1),
        ('stirling_tail', f'ln gamma x = (x - 1/2) ln x - x + ln sqrt(2 pi) + P(1 / x^2) / x from {STIRLING_START} on',
         of_square(stirling), (0, 1 / mpf(STIRLING_START)**2), 0.3),
        ('log_gamma_near_two', 'ln gamma (2 + t) = t P(t) for |t| <= 1 / 4',
         lambda t: loggamma(2 + t) / t, (-0.25, 0.25001), 0.5),
    ]


def nodes(interval, count):
    low, high = map(mpf, interval)
    return [(low + high) / 2 + (high - low) / 2 * cos(pi * (i + 0.5) / count) for i in range(count)]


def fit(function, interval, error):
    """The coefficients, from the highest power down."""
    samples = [(x, function(x)) for x in nodes(interval, 200)]
    for count in range(2, 40):
        xs = nodes(interval, count)
        powers = matrix([[x**power for power in reversed(range(count))] for x in xs])
        coefficients = list(lu_solve(powers, matrix([function(x) for x in xs])))
        if all(abs(mp.polyval(coefficients, x) - y) <= error for x, y in samples):
            return coefficients
    raise ValueError('no polynomial is good enough')


def parts(value, digits, count):
    """Numbers of so many binary digits whose sum is near the value, as literals."""
    for _ in range(count):
        with workprec(digits):
            part = +value
        value -= part
        mantissa, exponent = float(part).hex().split('p')
        yield f'{mantissa.rstrip("0")}p{exponent}{"f" if digits == 24 else ""}'


def print_format(digits):
    for name, value in CONSTANTS.items():
        print(f'#define {name} make_pair({", ".join(parts(+value, digits, 2))})')
    print(f'#define PI_THIRD_PART ({list(parts(+pi, digits, 3))[2]})')
    for name, meaning, function, interval, error in polynomials(digits):
        first, *rest = (next(parts(c, digits, 1)) for c in fit(function, interval, mpf(error) / 2**digits))
        print(f'\n// {meaning}\nINLINE T {name}(T x) {{\n  T p = {first};')
        for coefficient in rest:
            print(f'  p = mul_add(p, x, {coefficient});')
        print('  return p;\n}')


def print_two_over_pi(count):
    with workprec(32 * count + 64):
        words = [f'0x{int(floor(2 / pi * 2**(32 * i))) % 2**32:08x}' for i in range(count)]
    lines = (', '.join(words[i:i + 8]) for i in range(0, count, 8))
    print('\n// The bits of 2 / pi; the first word stands before the point.\n#define TWO_OVER_PI_WORDS \\')
    print(', \\\n'.join(f'  {line}' for line in lines))


print('// Constants and polynomials, written by fit/fit.py.\n// clang-format off\n#pragma once\n\n#include "pair.h"\n')
print(f'#define ERFC_CENTRE {ERFC_CENTRE}\n#define STIRLING_START {STIRLING_START}')
print_two_over_pi(38)
print('\n#if BITS(T) == 32\n')
print_format(24)
print('\n#else\n')
print_format(53)
print('\n#endif')
