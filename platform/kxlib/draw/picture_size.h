#pragma once

struct PICTURESIZE {  // inches
    double width = 0, height = 0;
};

// The size that is asked for. A side of 0 follows the other one in proportion.
inline PICTURESIZE resized(PICTURESIZE own, PICTURESIZE wanted)
{
    if (!(wanted.width > 0) && !(wanted.height > 0)) return own;
    return {wanted.width > 0 ? wanted.width : own.width * wanted.height / own.height,
            wanted.height > 0 ? wanted.height : own.height * wanted.width / own.width};
}
