#pragma once

class QImage;

namespace torvale {

// Softens a mask, as a bell curve of this deviation does, in pixels.
void blur(QImage& mask, double deviation);

}  // namespace torvale
