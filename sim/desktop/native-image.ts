import fs from 'node:fs'
import type * as Electron from 'electron'
import { loud, type Offers } from './stand-in'

const PNG = Buffer.from('\x89PNG', 'latin1')
const ICO = Buffer.from([0, 0, 1, 0])
const JPEG = Buffer.from([0xff, 0xd8])

/** A picture that is only passed on. Like the real one, it is empty when it cannot be read. */
export class NativeImage implements Offers<Electron.NativeImage> {
  constructor(
    private readonly bytes: Buffer,
    readonly file = '',
  ) {}

  isEmpty() {
    return ![PNG, ICO, JPEG].some((start) => this.bytes.subarray(0, start.length).equals(start))
  }
  resize() {
    return this as unknown as Electron.NativeImage
  }
}

const image = (bytes: Buffer, file?: string) =>
  loud('NativeImage', new NativeImage(bytes, file)) as unknown as Electron.NativeImage

export const nativeImage = loud('nativeImage', {
  createEmpty: () => image(Buffer.alloc(0)),
  createFromBuffer: (bytes: Buffer) => image(bytes),
  createFromPath: (file: string) =>
    image(fs.existsSync(file) ? fs.readFileSync(file) : Buffer.alloc(0), file),
})
