/*
 * Paints through a QPainter and keeps what was painted as pictures. A Canvas turns logical places
 * and two-sided colours into Qt's; what save, move, zoom and clip change in its painter holds for
 * the calls after them. Picture::record runs a drawing function on a Canvas over its own image,
 * and Canvas::filtered does so over a temporary one, which is then whitened, softened and painted
 * back. Such a nested canvas knows the one it lies on, and this chain lets Canvas::behind gather
 * what has been painted so far.
 */
#include "toolkit/canvas/canvas.h"

#include <webp/decode.h>

#include <QImage>
#include <QImageReader>
#include <QPaintEngine>
#include <QPainter>
#include <QPainterPath>
#include <cmath>
#include <map>

#include "toolkit/canvas/blur.h"
#include "toolkit/canvas/line.h"

namespace torvale {
namespace {

QRectF qt(Rect r) {
    return {r.x, r.y, r.width, r.height};
}

QColor qt(Color color, bool dark) {
    // Alpha goes into the top byte, so the colours must have nothing there, and it has to be from
    // 0 to 1. 0.5 gives 127.5, rounded to 128.
    double alpha = dark ? color.dark_alpha : color.alpha;
    return QColor::fromRgba((dark ? color.dark : color.light) | quint32(std::lround(alpha * 255))
                                                                    << 24);
}

// What is softened much is as well made smaller: that takes a quarter of the time.
void soften(QImage& image, double deviation) {
    if (deviation < 0.1) return;
    if (deviation < 4) return blur(image, deviation);
    // Rounded up, so that a side of one pixel doesn't vanish. A deviation of 10 becomes 5 at half
    // the size.
    QImage half = image.scaled((image.width() + 1) / 2, (image.height() + 1) / 2,
                               Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    blur(half, deviation / 2);
    image = half.scaled(image.size(), Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
}

// Null: it's of another kind, damaged, or too big for any picture.
QImage decode_webp(Bytes file) {
    int width = 0, height = 0;
    if (!WebPGetInfo(file.data(), file.size(), &width, &height)) return {};
    // The limit is in megabytes, and a pixel takes four bytes. The product is made in 64 bits, as
    // it could overflow an int.
    if (int64_t(width) * height * 4 > int64_t(QImageReader::allocationLimit()) << 20) return {};
    QImage image(width, height, QImage::Format_ARGB32);
    if (image.isNull() ||
        !WebPDecodeBGRAInto(file.data(), file.size(), image.bits(), size_t(image.sizeInBytes()),
                            int(image.bytesPerLine())))
        return {};
    return image;
}

}  // namespace

void Picture::record(Size size, double scale, const std::function<void(Canvas&)>& draw, Rect part) {
    // The image is painted over in place if its size in pixels still fits, so copies of this
    // Picture, which share it, change too. Otherwise a new one is made, and they keep the old.
    auto image = pixels_;
    QSize pixels(int(std::ceil(size.width * scale)), int(std::ceil(size.height * scale)));
    if (!image || image->size() != pixels) {
        image = std::make_shared<QImage>(pixels, QImage::Format_ARGB32_Premultiplied);
        image->setDevicePixelRatio(scale);
        part = {};
    }
    if (part.empty()) image->fill(0);
    QPainter painter(image.get());
    if (!part.empty()) {
        // Source replaces instead of blending, so the old pixels of the part become transparent.
        // The clip stays for the drawing, which leaves the rest untouched.
        painter.setClipRect(qt(part));
        painter.setCompositionMode(QPainter::CompositionMode_Source);
        painter.fillRect(qt(part), Qt::transparent);
        painter.setCompositionMode(QPainter::CompositionMode_SourceOver);
    }
    painter.setRenderHint(QPainter::Antialiasing);
    Canvas canvas(painter, scale, part);
    draw(canvas);
    pixels_ = image;
}

Picture Picture::decode(Bytes file) {
    Picture picture;
    QImage image = decode_webp(file);
    if (image.isNull()) image = QImage::fromData(file.data(), int(file.size()));
    if (!image.isNull())
        picture.pixels_ =
            std::make_shared<QImage>(image.convertToFormat(QImage::Format_ARGB32_Premultiplied));
    return picture;
}

bool Picture::operator==(const Picture& other) const {
    return *pixels_ == *other.pixels_;
}

bool Picture::save(const std::string& path) const {
    return pixels_ && pixels_->save(QString::fromStdString(path));
}

uint64_t Picture::digest() const {
    uint64_t digest = 0xCBF29CE484222325;
    for (int y = 0; y < pixels_->height(); ++y) {
        const auto* line = reinterpret_cast<const QRgb*>(pixels_->constScanLine(y));
        for (int x = 0; x < pixels_->width(); ++x)
            digest = (digest ^ line[x]) * 0x100000001B3;
    }
    return digest;
}

Pixels Picture::pixels() {
    if (!pixels_) return {};
    // The rows follow each other without gaps, as a pixel has four bytes, and Pixels::at relies on
    // it. What is written there shows in all copies that share the image.
    return {reinterpret_cast<uint32_t*>(pixels_->bits()), pixels_->width(), pixels_->height()};
}

std::vector<uint8_t> Picture::bytes() const {
    std::vector<uint8_t> result;
    for (int y = 0; pixels_ && y < pixels_->height(); ++y)
        for (int x = 0; x < pixels_->width(); ++x) {
            const QRgb pixel = pixels_->pixel(x, y);
            for (const int part : {qAlpha(pixel), qRed(pixel), qGreen(pixel), qBlue(pixel)})
                result.push_back(uint8_t(part));
        }
    return result;
}

void Canvas::fill(Rect area, Color color, double upper, double lower) {
    if (!upper && !lower) return painter_.fillRect(qt(area), qt(color, dark));
    fill(Path::box(area, upper, lower), color);
}

void Canvas::fill(const Path& path, Color color) {
    painter_.fillPath(path.outline(), qt(color, dark));
}

void Canvas::clear(Rect area) {
    save();
    painter_.setCompositionMode(QPainter::CompositionMode_Clear);
    painter_.fillRect(qt(area), Qt::black);
    restore();
}

void Canvas::line(const Path& path, Color color, double width) {
    painter_.strokePath(path.outline(),
                        QPen(qt(color, dark), width, Qt::SolidLine, Qt::RoundCap, Qt::RoundJoin));
}

void Canvas::frame(Rect area, Color color, double width, double upper, double lower) {
    // Half of a stroke lies on each side of its path. With a width of 2 and a radius of 8, the
    // path runs 1 inside the area with a radius of 7, and the outer edge gets its 8 back.
    const auto middle = [&](double radius) { return std::max(radius - width / 2, 0.0); };
    line(Path::box(area.grown(-width / 2), middle(upper), middle(lower)), color, width);
}

void Canvas::shadow(Rect area, double radius, double down, double soft, Color color) {
    // Drawn once for each size and then kept, as long as there are few. The softer it is, the fewer
    // pixels it takes.
    constexpr size_t kMost = 32;
    static std::map<std::vector<double>, QImage> known;
    // Three deviations of room on each side hold nearly all of the blur. With soft 24 and a scale
    // of 2, the deviation is 12, the room 36 and the detail 0.25, so the mask is softened by 3
    // pixels, which is the most it can be.
    const double deviation = soft / 2, room = 1.5 * soft, detail = std::min(scale, 3 / deviation);
    // Neither the colour nor the way down is in the key, as they only matter when the mask is
    // painted.
    const std::vector<double> key{area.width, area.height, radius, soft, detail};
    // Emptied before the new entry is made, since mask refers into the map until the end.
    if (known.size() >= kMost && !known.contains(key)) known.clear();
    QImage& mask = known[key];
    if (mask.isNull()) {
        const Rect inner{room, room, area.width, area.height};
        mask = QImage(int(std::ceil((area.width + 2 * room) * detail)),
                      int(std::ceil((area.height + 2 * room) * detail)), QImage::Format_Alpha8);
        mask.fill(0);
        QPainter painter(&mask);
        painter.setRenderHint(QPainter::Antialiasing);
        painter.scale(detail, detail);
        painter.fillPath(Path::box(inner, radius).outline(), Qt::black);
        painter.end();
        blur(mask, deviation * detail);
    }
    QImage shadow(mask.size(), QImage::Format_ARGB32_Premultiplied);
    shadow.fill(qt(color, dark));
    QPainter painter(&shadow);
    painter.setCompositionMode(QPainter::CompositionMode_DestinationIn);
    painter.drawImage(0, 0, mask);
    painter.end();
    save();
    painter_.setRenderHint(QPainter::SmoothPixmapTransform);
    // The size is taken from the mask, whose sides were rounded up to whole pixels, so that
    // nothing is squeezed: 173 wide at a detail of 0.25 makes 44 pixels, which cover 176.
    painter_.drawImage(QRectF(area.x - room, area.y - room + down, shadow.width() / detail,
                              shadow.height() / detail),
                       shadow);
    restore();
}

void Canvas::fall(Rect area, Color from, bool sideways) {
    // A line of pixels, exact unlike Qt's gradients, is stretched over the area.
    const int length = int(std::ceil((sideways ? area.width : area.height) * scale));
    QImage line(sideways ? length : 1, sideways ? 1 : length, QImage::Format_ARGB32_Premultiplied);
    for (int i = 0; i < length; ++i) {
        // Starts and ends gently: 1 at the start, 0.84 after a quarter, 0.5 in the middle.
        // Sideways, the line is filled from the right.
        const double t = double(i) / length, left = 1 - t * t * (3 - 2 * t);
        const QColor color = qt(from.fade(left), dark);
        line.setPixelColor(sideways ? length - 1 - i : 0, sideways ? 0 : i, color);
    }
    painter_.drawImage(qt(area), line);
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
    set(line, {area.x, area.y + baseline_in(area.height, style)}, color);
}

Rect Canvas::seen() const {
    const QRectF seen = painter_.clipBoundingRect();
    return {seen.x(), seen.y(), seen.width(), seen.height()};
}

void Canvas::set(const Line& line, Point base, Color color) {
    move(base);
    painter_.fillPath(line.ink, qt(color, dark));
    for (const auto& [path, own] : line.emoji)
        painter_.fillPath(path, own);
    move(base * -1);
}

void Canvas::picture(const Picture& picture, Point at) {
    // A picture that is only moved isn't smoothed; that is for one that is scaled or turned.
    // Unlike in stretched, it mustn't be empty.
    const bool zoomed = painter_.worldTransform().type() > QTransform::TxTranslate;
    painter_.setRenderHint(QPainter::SmoothPixmapTransform, zoomed);
    painter_.drawImage(QPointF(at.x, at.y), *picture.pixels_);
}

void Canvas::stretched(const Picture& picture, Rect area, double opacity) {
    if (!picture.pixels_) return;
    painter_.save();
    painter_.setOpacity(opacity);
    painter_.setRenderHint(QPainter::SmoothPixmapTransform);
    painter_.drawImage(qt(area), *picture.pixels_);
    painter_.restore();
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

void Canvas::zoom(Rect area, double across, double down) {
    const Point center = area.center();
    move(center);
    painter_.scale(across, down);
    move(center * -1);
}

void Canvas::clip(Rect area) {
    // A clip only narrows the one before; restore brings that back.
    painter_.setClipRect(qt(area), Qt::IntersectClip);
}

void Canvas::clip(const Path& path) {
    painter_.setClipPath(path.outline(), Qt::IntersectClip);
}

void Canvas::filtered(Rect area, const Filter& filter, const std::function<void(Canvas&)>& draw) {
    // The picture has the pixels of what it is painted on, so that nothing in it gets blurred.
    const QTransform to_pixels = painter_.deviceTransform();
    QRectF seen = qt(area);
    if (painter_.hasClipping()) seen &= painter_.clipBoundingRect().adjusted(-1, -1, 1, 1);
    const QRect pixels = to_pixels.mapRect(seen).toAlignedRect();
    if (pixels.isEmpty()) return;
    QImage image(pixels.size(), QImage::Format_ARGB32_Premultiplied);
    image.fill(0);
    {
        // Has to end before the image is softened, as no painter may be at work on it then.
        QPainter painter(&image);
        painter.setRenderHint(QPainter::Antialiasing);
        // The drawing uses the same places as outside, shifted so that the first pixel of the area
        // is the first of the image.
        painter.setTransform(to_pixels * QTransform::fromTranslate(-pixels.x(), -pixels.y()));
        Canvas canvas(painter, scale, damage);
        canvas.dark = dark;
        canvas.outer_ = this;
        // Offsets add up from one canvas to the next, so that a place in the innermost image can
        // be found in the window.
        canvas.offset_ = offset_ + Point{double(pixels.x()), double(pixels.y())};
        draw(canvas);
        painter.resetTransform();
        // White goes only where something is painted, and the transparency stays.
        painter.setCompositionMode(QPainter::CompositionMode_SourceAtop);
        painter.fillRect(image.rect(), QColor::fromRgbF(1, 1, 1, float(filter.white)));
    }
    soften(image, filter.blur * scale);
    save();
    painter_.setTransform(to_pixels.inverted(), true);  // back to whole pixels
    painter_.setOpacity(filter.opacity);
    painter_.drawImage(pixels.topLeft(), image);
    restore();
}

Rect Canvas::in_window(Rect area) const {
    // At a scale of 2, 40 in an image that begins at 100 is pixel 140 of the window, which is 70.
    const QRectF on_screen = painter_.deviceTransform().mapRect(qt(area));
    return {(on_screen.x() + offset_.x) / scale, (on_screen.y() + offset_.y) / scale,
            on_screen.width() / scale, on_screen.height() / scale};
}

Picture Canvas::behind(Rect part, double detail, double blur) const {
    const QRect pixels =
        QRectF(part.x * scale, part.y * scale, part.width * scale, part.height * scale)
            .toAlignedRect();
    QImage all(pixels.size(), QImage::Format_ARGB32_Premultiplied);
    all.fill(0);
    QPainter painter(&all);
    const auto draw = [&](this auto& self, const Canvas& canvas) -> void {
        // The outermost is painted first, then each one that lies on it, still without its filter,
        // which comes after its drawing.
        if (canvas.outer_) self(*canvas.outer_);
        // A window's painter names the window, and only its engine the pixels.
        const auto* image =
            dynamic_cast<const QImage*>(canvas.painter_.paintEngine()->paintDevice());
        if (!image) return;
        const QPoint at(int(canvas.offset_.x), int(canvas.offset_.y));
        // With the part at 150 and an image at 100, the image's pixels from 50 on are taken and go
        // to 0.
        const QRect there = pixels.translated(-at).intersected(QRect({}, image->size()));
        QImage part = image->copy(there);
        // The copy has the scale of its image and would otherwise be painted smaller.
        part.setDevicePixelRatio(1);
        painter.drawImage(there.topLeft() + at - pixels.topLeft(), part);
    };
    draw(*this);
    painter.end();
    const QSize size(std::max(int(std::lround(part.width * detail)), 1),
                     std::max(int(std::lround(part.height * detail)), 1));
    if (size != all.size()) all = all.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation);
    // What is at the edge goes on outwards, so that the border doesn't fade.
    if (blur * detail >= 0.1) torvale::blur(all, blur * detail, Beyond::edge);
    Picture picture;
    picture.pixels_ = std::make_shared<QImage>(std::move(all));
    return picture;
}

Rect Canvas::on_pixels(Rect area) const {
    const QTransform to_pixels = painter_.deviceTransform();
    const QRectF on_screen = to_pixels.mapRect(qt(area));
    // Edges are rounded, not sizes, so that areas that share an edge still do. At a scale of 1.5,
    // 1 to 3 is 1.5 to 4.5 on the screen and becomes 2 to 5; a neighbour from 3 on begins at 5 as
    // well.
    const QPointF from(std::round(on_screen.left()), std::round(on_screen.top()));
    const QPointF to(std::round(on_screen.right()), std::round(on_screen.bottom()));
    const QRectF whole = to_pixels.inverted().mapRect(QRectF(from, to));
    return {whole.x(), whole.y(), whole.width(), whole.height()};
}

}  // namespace torvale
