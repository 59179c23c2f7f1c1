#include "toolkit/view/motion.h"

#include <cmath>

namespace torvale {

std::pair<double, double> Motion::at(double now) const {
    double t = now - start, x = from - target, half = spring.damping / 2, b = speed + half * x;
    double decay = std::exp(-half * t), inner = spring.stiffness - half * half;
    if (inner < 1e-6 * spring.stiffness)  // critical; none of ours has more damping
        return {target + decay * (x + b * t), decay * (b - half * (x + b * t))};
    double f = std::sqrt(inner), c = std::cos(f * t), s = std::sin(f * t);
    double left = x * c + b / f * s;
    return {target + decay * left, decay * (b * c - x * f * s - half * left)};
}

}  // namespace torvale
