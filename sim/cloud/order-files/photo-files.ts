import { encodeBmp } from './bmp'
import { encodeJpeg } from './jpeg'
import { type FileLabel, labelText } from './label'
import { landscape, onItsSide } from './picture'
import { encodePng } from './png'

const labelOf = (label: FileLabel) => labelText({ ...label, page: 1, pages: 1 })

/** 1800 by 1200 pixels, what six inches need; one with an EXIF mark was taken with the camera upright. */
export const jpegPhoto =
  (options: { cmyk?: boolean; exifTurned?: boolean } = {}) =>
  (label: FileLabel) => {
    const picture = options.exifTurned
      ? onItsSide(landscape(label, 150, 225))
      : landscape(label, 225, 150)
    return encodeJpeg(picture, { label: labelOf(label), ...options })
  }

export const pngPicture = (label: FileLabel) =>
  encodePng(landscape(label, 225, 150), labelOf(label))

export const bmpPicture = (label: FileLabel) =>
  encodeBmp(landscape(label, 224, 150), labelOf(label))
