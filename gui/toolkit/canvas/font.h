#pragma once

#include <hb.h>

#include <QColor>
#include <QPainterPath>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace torvale {

// A font that comes with the program. Its outlines are given in units of its em, downwards, and are
// filled like any path: so text looks the same on every machine.
class Font {
  public:
    using Layers = std::vector<std::pair<QPainterPath, QColor>>;

    Font(const std::string& file, unsigned index);
    Font(const Font&) = delete;
    ~Font();

    // The fonts to look for a character in, the most fitting first.
    static const std::vector<Font*>& for_weight(int weight);
    static Font& emoji();

    bool has(char32_t character) const;
    const QPainterPath& outline(uint32_t glyph);
    const Layers& layers(uint32_t glyph);  // of a colour glyph, the lowest first

    hb_font_t* shaper() const { return font_; }
    double em() const { return em_; }
    double ascent() const { return ascent_; }
    double descent() const { return descent_; }

  private:
    hb_font_t* font_;
    double em_, ascent_, descent_;
    std::unordered_map<uint32_t, QPainterPath> outlines_;
    std::unordered_map<uint32_t, Layers> layers_;
};

}  // namespace torvale
