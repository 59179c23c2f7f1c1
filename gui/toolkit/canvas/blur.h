#pragma once

class QImage;

namespace torvale {

// Softens a picture or a mask, as a bell curve of this deviation does, in pixels. Beyond the edges
// there is nothing, or what is at the edge goes on.
enum class Beyond { nothing, edge };
void blur(QImage& image, double deviation, Beyond beyond = Beyond::nothing);

}  // namespace torvale
