/*
 * Lists the kinds of files that an order can contain and makes them on request. An entry joins a
 * title and a file name with a `make` function, mostly taken from the PDF and photo modules;
 * `makeFile` picks the entry, fills in what the caller left out and calls it. The names are part
 * of the test: several don't fit the content.
 */
import type { FileLabel } from './label'
import { A4 } from './pdf'
import { encryptedPdf, millimetres, pdfOf, scannedPdf } from './pdf-files'
import { bmpPicture, jpegPhoto, pngPicture } from './photo-files'

export interface OrderFile {
  /** what is special about it */
  title: string
  /** as a customer's phone or PC named it */
  name: string
  /** how many pages it has when nobody asks for a number; none when that is fixed */
  pages?: number
  /**
   * Gets a page count that is already settled; makers with fixed content ignore both arguments.
   */
  make(label: FileLabel, pages: number): Uint8Array | Promise<Uint8Array>
}

/**
 * Shared by several kinds, some of which alter its bytes afterwards.
 */
const plainPdf = pdfOf()

/** The files that a shop gets, good and bad. */
export const orderFiles = {
  document: { title: 'a plain document', name: '课程论文.pdf', pages: 2, make: plainPdf },
  photo: {
    title: 'a photo, JPEG',
    name: '毕业照.jpg',
    make: jpegPhoto(),
  },
  png: {
    title: 'a picture, PNG',
    name: '海报.png',
    make: pngPicture,
  },
  'line-break-first': {
    title: 'a line break before "%PDF-"',
    name: '发票.pdf',
    pages: 2,
    // The two bytes in front shift the whole document, so positions written inside it are 2 short
    // of the real ones.
    make: async (label, pages) =>
      Buffer.concat([Buffer.from('\r\n'), await plainPdf(label, pages)]),
  },
  long: { title: '2,000 pages', name: '全套教材.pdf', pages: 2000, make: plainPdf },
  locked: {
    title: 'locked by a password',
    name: '工资条.pdf',
    pages: 2,
    make: encryptedPdf('secret'),
  },
  encrypted: {
    title: 'encrypted, but readable without a password',
    name: '电子合同.pdf',
    pages: 2,
    make: encryptedPdf(''),
  },
  half: {
    title: 'cut in half',
    name: '下载未完成.pdf',
    pages: 10,
    make: async (label, pages) => {
      const whole = await plainPdf(label, pages)
      // An odd length gives a fraction, which `subarray` rounds down: 7 bytes leave 3. What goes
      // missing is the end, where a PDF says where its objects are.
      return whole.subarray(0, whole.length / 2)
    },
  },
  empty: { title: 'zero bytes', name: '空文件.pdf', make: () => new Uint8Array() },
  blank: {
    title: 'every second page without anything on it',
    name: '答题卡.pdf',
    pages: 4,
    make: pdfOf({}, { blank: true }),
  },
  rotated: {
    title: 'scans that lie on their side and are marked as turned',
    name: '扫描件.pdf',
    pages: 4,
    make: pdfOf({ turn: 90 }, { turn: 180 }, { turn: 270 }, {}),
  },
  'odd-sizes': {
    title: 'A3, A5 across, business card, till receipt, a corner of a larger page',
    name: '设计稿.pdf',
    pages: 5,
    make: pdfOf(
      { box: millimetres(297, 420) },
      { box: millimetres(210, 148) },
      { box: millimetres(90, 54) },
      { box: millimetres(80, 900) },
      { box: { ...A4, x: 300, y: -200 } },
    ),
  },
  'jpeg-named-png': {
    title: 'a JPEG named .PNG',
    name: 'IMG_2041.PNG',
    make: jpegPhoto(),
  },
  'bmp-named-jpg': {
    title: 'a BMP named .jpg, which only a browser reads',
    name: '网页图片.jpg',
    make: bmpPicture,
  },
  'webp-for-gigabytes': {
    title: 'a WebP of 38 bytes with 268 million pixels',
    name: '表情.jpg',
    // Fixed bytes, so this file carries no label and can't be traced back to its order by its
    // content.
    make: () => Buffer.from('UklGRh4AAABXRUJQVlA4TBEAAAAv/r//D4iICAAAAAAAAAAAAAA=', 'base64'),
  },
  'exif-turned': {
    title: 'a photo turned by its EXIF mark',
    name: 'IMG_20240601_180203.jpg',
    make: jpegPhoto({ exifTurned: true }),
  },
  cmyk: {
    title: 'a CMYK JPEG',
    name: '印刷稿.jpg',
    make: jpegPhoto({ cmyk: true }),
  },
  huge: {
    title: '100 MB of scans',
    name: '毕业设计图纸.pdf',
    pages: 10,
    make: scannedPdf,
  },
  'web-page': {
    title: 'a web page that says it is a PDF',
    name: '登录后下载.pdf',
    make: () => Buffer.from('<!doctype html><title>请先登录</title><p>登录后才能下载。'),
  },
} satisfies Record<string, OrderFile>

/**
 * `satisfies` checks the entries yet keeps their keys, so a new entry widens this type by itself.
 */
export type FileKind = keyof typeof orderFiles

/**
 * Returns the general type, because `pages` can't be read from a union in which some entries lack
 * it.
 */
export const fileOf = (kind: FileKind): OrderFile => orderFiles[kind]

/** Makes a file as the file host serves it; the same request gives the same pages. */
export async function makeFile(
  kind: FileKind,
  { order = '0', file = 1, pages }: Partial<FileLabel> & { pages?: number } = {},
): Promise<Uint8Array> {
  // A number from the caller wins, then the entry's own, then 1: without a number `half` is made
  // from 10 pages and `photo` gets 1. Only a missing number falls back; 0 is passed on as 0.
  const { make, pages: usual = 1 } = fileOf(kind)
  return make({ order, file }, pages ?? usual)
}
