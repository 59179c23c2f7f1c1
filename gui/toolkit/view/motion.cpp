/*
 * Computes where an animation is at a given time, from time alone, so a skipped or repeated frame
 * does no harm.
 */
#include "toolkit/view/motion.h"

#include <cmath>

namespace torvale {

double Ease::at(double part) const {
    if (part <= 0 || part >= 1) return part > 0;
    const auto curve = [](double first, double second, double t) {
        return 3 * (1 - t) * (1 - t) * t * first + 3 * (1 - t) * t * t * second + t * t * t;
    };
    // Halves the range for the curve's own `t` until its x matches `part`, then takes y there;
    // this needs an x that only rises.
    double low = 0, high = 1;
    while (high - low > 1e-6) {
        const double middle = (low + high) / 2;
        (curve(x1, x2, middle) < part ? low : high) = middle;
    }
    return curve(y1, y2, low);
}

std::pair<double, double> Motion::at(double now) const {
    double t = now - start, x = from - target, half = spring.damping / 2, b = speed + half * x;
    double decay = std::exp(-half * t), inner = spring.stiffness - half * half;
    if (inner < 1e-6 * spring.stiffness)  // critical; none of ours has more damping
        return {target + decay * (x + b * t), decay * (b - half * (x + b * t))};
    // Less than critical damping swings around the target while `decay` shrinks it.
    double f = std::sqrt(inner), c = std::cos(f * t), s = std::sin(f * t);
    double left = x * c + b / f * s;
    return {target + decay * left, decay * (b * c - x * f * s - half * left)};
}

}  // namespace torvale
