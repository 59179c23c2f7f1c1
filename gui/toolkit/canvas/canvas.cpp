#include "toolkit/canvas/canvas.h"

#include <QImage>
#include <QPainter>
#include <QPainterPath>
#include <cmath>
#include <map>
#include <sstream>

#include "toolkit/canvas/font.h"
#include "toolkit/canvas/line.h"

namespace torvale {
namespace {

QRectF qt(Rect r) {
    return {r.x, r.y, r.width, r.height};
}

QColor qt(Color color, bool dark) {
    double alpha = dark ? color.dark_alpha : color.alpha;
    return QColor::fromRgba((dark ? color.dark : color.light) | quint32(std::lround(alpha * 255))
                                                                    << 24);
}

struct Shape {
    char role;     // body, line; detail: cut out of a filled body
    double width;  // of its line, 0: solid
    const char* path;
};

const std::map<std::string_view, std::vector<Shape>> glyphs = {
#include "toolkit/canvas/glyphs.inc"
};

QPainterPath parse(const char* data) {
    QPainterPath path;
    std::istringstream in(data);
    auto point = [&] {
        double x = 0, y = 0;
        in >> x >> y;
        return QPointF(x, y);
    };
    for (char command; in >> command;) {
        QPointF a = command == 'Z' ? QPointF() : point();
        if (command == 'M')
            path.moveTo(a);
        else if (command == 'L')
            path.lineTo(a);
        else if (command == 'Q')
            path.quadTo(a, point());
        else if (command == 'C') {
            QPointF b = point();
            path.cubicTo(a, b, point());
        } else
            path.closeSubpath();
    }
    return path;
}

const QPainterPath& outline(std::string_view name, bool filled) {
    static std::map<std::pair<std::string, bool>, QPainterPath> known;
    auto [it, fresh] = known.try_emplace({std::string(name), filled});
    if (!fresh) return it->second;
    QPainterPath ink, holes;
    ink.setFillRule(Qt::WindingFill);
    for (const Shape& shape : glyphs.at(name)) {
        QPainterPath path = parse(shape.path);
        QPen pen(Qt::black, shape.width + (filled && shape.role == 'l' ? 0.4 : 0), Qt::SolidLine,
                 Qt::RoundCap, Qt::RoundJoin);
        QPainterPath drawn = shape.width ? QPainterPathStroker(pen).createStroke(path) : path;
        if (filled && shape.role == 'b') ink.addPath(path);
        (filled && shape.role == 'd' ? holes : ink).addPath(drawn);
    }
    return it->second = holes.isEmpty() ? ink : ink.subtracted(holes);
}

}  // namespace

void Picture::record(Size size, double scale, const std::function<void(Canvas&)>& draw, Rect part) {
    auto image = pixels_;
    QSize pixels(int(std::ceil(size.width * scale)), int(std::ceil(size.height * scale)));
    if (!image || image->size() != pixels) {
        image = std::make_shared<QImage>(pixels, QImage::Format_ARGB32_Premultiplied);
        image->setDevicePixelRatio(scale);
        part = {};
    }
    if (part.empty()) image->fill(0);
    QPainter painter(image.get());
    painter.setRenderHint(QPainter::Antialiasing);
    if (!part.empty()) {
        const QRect pixels_of_part = qt(part).toAlignedRect();
        painter.setClipRect(pixels_of_part);
        painter.setCompositionMode(QPainter::CompositionMode_Source);
        painter.fillRect(pixels_of_part, Qt::transparent);
        painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
    }
    Canvas canvas(painter, scale, part);
    draw(canvas);
    pixels_ = image;
}

bool Picture::operator==(const Picture& other) const {
    return *pixels_ == *other.pixels_;
}

bool Picture::save(const std::string& path) const {
    return pixels_ && pixels_->save(QString::fromStdString(path));
}

void Canvas::fill(Rect area, Color color, double upper, double lower) {
    if (!upper && !lower) return painter_.fillRect(qt(area), qt(color, dark));
    QPainterPath path;
    path.setFillRule(Qt::WindingFill);
    double radius = std::max(upper, lower);
    path.addRoundedRect(qt(area), radius, radius);
    if (!upper) path.addRect(area.x, area.y, area.width, radius);
    if (!lower) path.addRect(area.x, area.bottom() - radius, area.width, radius);
    painter_.fillPath(path, qt(color, dark));
}

void Canvas::frame(Rect area, Color color, double width, double radius) {
    QPainterPath path;
    path.addRoundedRect(qt(area.grown(-width / 2)), radius - width / 2, radius - width / 2);
    painter_.strokePath(path, QPen(qt(color, dark), width));
}

void Canvas::shadow(Rect area, double radius, double down, double blur, Color color) {
    // Faint outlines, one inside the other, add up to a soft edge. Drawn once, then a picture.
    static std::map<std::vector<double>, Picture> known;
    double alpha = dark ? color.dark_alpha : color.alpha;
    Picture& soft = known[{area.width, area.height, radius, blur, alpha, scale}];
    Size size{area.width + 2 * blur, area.height + 2 * blur};
    if (!soft)
        soft.record(size, scale, [&](Canvas& canvas) {
            Rect inner{blur, blur, area.width, area.height};
            canvas.dark = dark;
            for (double out = blur; out > -blur; out -= 2) {
                double bell = std::exp(-2 * out * out / blur / blur) / blur * 1.6;
                canvas.fill(inner.grown(out), color.fade(bell), radius + out);
            }
        });
    picture(soft, {area.x - blur, area.y - blur + down});
}

void Canvas::fall(Rect area, Color from) {
    for (double y = 0; y < area.height; y += 1 / scale) {  // exact, unlike Qt's gradients
        double t = y / area.height, left = 1 - t * t * (3 - 2 * t);
        fill({area.x, area.y + y, area.width, 1 / scale}, from.fade(left));
    }
}

void Canvas::glyph(std::string_view name, Rect area, Color color, bool filled) {
    save();
    painter_.translate(area.x, area.y);
    painter_.scale(area.width / 24, area.height / 24);
    painter_.fillPath(outline(name, filled), qt(color, dark));
    restore();
}

void Canvas::emoji(std::string_view text, Rect area) {
    const Line& line = line_of(text, {area.height, area.height});
    QRectF bounds;
    for (const auto& [path, color] : line.emoji)
        bounds |= path.boundingRect();
    const QPointF by = qt(area).center() - bounds.center();
    painter_.translate(by);
    for (const auto& [path, color] : line.emoji)
        painter_.fillPath(path, color);
    painter_.translate(-by);
}

void Canvas::text(std::string_view text, Rect area, TextStyle style, Color color) {
    const Line& line = line_within(area.width, text, style);
    // Whole pixels, as browsers place a line: text then stands equally in every row.
    const Font& font = *Font::for_weight(style.weight).front();
    const double rise = std::round(font.ascent() * style.size);
    const double fall = std::ceil(font.descent() * style.size);
    const Point base{area.x, area.y + std::floor((area.height - rise - fall) / 2) + rise};
    move(base);
    painter_.fillPath(line.ink, qt(color, dark));
    for (const auto& [path, own] : line.emoji)
        painter_.fillPath(path, own);
    move(base * -1);
}

void Canvas::picture(const Picture& picture, Point at) {
    painter_.drawImage(QPointF(at.x, at.y), *picture.pixels_);
}

void Canvas::save() {
    painter_.save();
}

void Canvas::restore() {
    painter_.restore();
}

void Canvas::move(Point by) {
    painter_.translate(by.x, by.y);
}

void Canvas::zoom(Rect area, double factor) {
    move({area.width / 2, area.height / 2});
    painter_.scale(factor, factor);
    move({-area.width / 2, -area.height / 2});
}

void Canvas::clip(Rect area) {
    painter_.setClipRect(qt(area), Qt::IntersectClip);
}

}  // namespace torvale
