/*
 * Paints an icon at any stage between outline and filled, on its own grid scaled to the asked
 * area. Shapes come from a cache shared by all icons. Bodies are filled first, then details are
 * drawn or cut out, and outlines come last; the brush set at the start colours them all.
 */
#include "toolkit/canvas/glyph.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "toolkit/canvas/canvas.h"

namespace torvale {
namespace {

constexpr double kLine = 1.8, kBoldLine = 2.2;

void draw_line(QPainter& painter, const QPainterPath& path, double width) {
    painter.strokePath(path,
                       QPen(painter.brush(), width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
}

void draw_area(QPainter& painter, const QPainterPath& path, double zoom) {
    const QPointF middle = path.boundingRect().center();
    painter.save();
    painter.translate(middle);
    painter.scale(zoom, zoom);
    painter.translate(-middle);
    painter.fillPath(path, painter.brush());
    painter.restore();
}

// Grows inward from the outline.
void draw_filling(QPainter& painter, const QPainterPath& path, double fill) {
    const QRectF bounds = path.boundingRect();
    const double half = std::min(bounds.width(), bounds.height()) / 2;
    painter.save();
    painter.setClipPath(path, Qt::IntersectClip);
    // The stroke is centred on the outline and the clip hides its outer half, so its width is
    // twice the depth wanted. A body of 16 by 16 at half fill is covered 4.45 deep; at 1 the
    // stroke reaches the middle.
    draw_line(painter, path, 2 * std::lerp(kLine / 2, half, fill));
    painter.restore();
}

}  // namespace

const Glyph::Shapes& Glyph::shapes() const {
    static std::unordered_map<Shapes (*)(), Shapes> known;
    // Keyed by the function, so equal icons share one entry. References handed out stay valid as
    // the map grows.
    const auto [it, is_new] = known.try_emplace(draw_);
    if (is_new) it->second = draw_();
    return it->second;
}

void Canvas::glyph(const Glyph& glyph, Rect area, Color color, double fill) {
    const auto& shapes = glyph.shapes();
    const auto is_detail = [](const Glyph::Shape& shape) { return shape.role == Glyph::detail; };
    // Erasing would also hit what the canvas already shows, which is why cutting goes through
    // filtered().
    const bool cuts = fill > 0.5 && std::ranges::any_of(shapes, is_detail);
    // 1 at no fill, 0.5 at a quarter, 0 at half, and 1 again when full.
    const double detail = std::abs(2 * fill - 1);  // gone half way, where it stops being a line
    const double bold = std::lerp(kLine, kBoldLine, std::clamp(fill, 0.0, 1.0));
    const double opacity = dark ? color.dark_alpha : color.alpha;
    const auto draw = [&](Canvas& canvas) {
        QPainter& painter = canvas.painter_;
        painter.setBrush(QColor::fromRgb(dark ? color.dark : color.light));
        for (const auto& [role, path, solid] : shapes) {
            if (role == Glyph::body && fill > 0) draw_filling(painter, path.outline(), fill);
        }
        if (cuts) painter.setCompositionMode(QPainter::CompositionMode_DestinationOut);
        for (const auto& [role, path, solid] : shapes) {
            if (role != Glyph::detail || detail <= 0) continue;
            if (solid)
                draw_area(painter, path.outline(), detail);
            else
                draw_line(painter, path.outline(), kLine * detail);
        }
        // Back to normal before the outlines, or they would erase too.
        painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
        for (const auto& [role, path, solid] : shapes) {
            if (role == Glyph::detail) continue;
            if (solid)
                draw_area(painter, path.outline(), bold / kLine);
            else
                draw_line(painter, path.outline(), role == Glyph::line ? bold : kLine);
        }
    };
    save();
    move({area.x, area.y});
    painter_.scale(area.width / 24, area.height / 24);
    if (cuts || opacity < 1)
        filtered({0, 0, 24, 24}, {.opacity = opacity}, draw);
    else
        draw(*this);
    restore();
}

}  // namespace torvale
