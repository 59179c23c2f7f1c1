#pragma once

class QImage;

namespace torvale {

// Softens a picture, as a bell curve of this deviation does, in pixels.
void blur(QImage& image, double deviation);

}  // namespace torvale
