import {
  PDFArray,
  PDFContext,
  PDFDict,
  PDFName,
  PDFObjectStreamParser,
  PDFParser,
  PDFRawStream,
  PDFRef,
  PDFXRefStreamParser,
} from '@cantoo/pdf-lib'
import { TooLarge, Unpacking } from './unpacking'

// The library reads whatever a document says, however long that takes. Here it learns to give up.

interface Reading {
  unpacking: Unpacking
  /** the library takes an object that it could not read for a damaged one, and goes on */
  fault?: Error
}

const readings = new WeakMap<PDFContext, Reading>()

function readingOf(document: PDFContext): Reading {
  const reading = readings.get(document) ?? { unpacking: new Unpacking() }
  readings.set(document, reading)
  return reading
}

/** To be asked once a document is read. */
export function refuseTooLarge(document: PDFContext): void {
  const { fault } = readingOf(document)
  if (fault) throw fault
}

/** What the library's parsers keep to themselves. */
interface Parser {
  context: PDFContext
  bytes: { length: number; offset(): number; moveTo(offset: number): void }
}

/**
 * Where something is damaged the library goes back, and searches the rest of the file in another way, for each object or
 * even each byte. A few hundred bytes can keep it busy for ever.
 */
function limitReading({ context, bytes }: Parser, most: number) {
  const moveTo = bytes.moveTo.bind(bytes)
  let bytesLeft = most
  let start = 0
  bytes.moveTo = (offset) => {
    bytesLeft -= bytes.offset() - start
    start = offset
    if (bytesLeft < 0) {
      const fault = new Error('内容不完整')
      readingOf(context).fault = fault
      throw fault
    }
    moveTo(offset)
  }
}

const file = PDFParser.prototype
const readFile = file.parseDocument
file.parseDocument = function () {
  const parser = this as unknown as Parser
  // One whose streams do not tell their length is read six times, and what is damaged in it again and again.
  limitReading(parser, 300_000_000 + 10 * parser.bytes.length)
  return readFile.call(this)
}

/** A stream that the library need not unpack any more. */
function unpacked(packed: PDFRawStream, contents: Uint8Array) {
  const dict = packed.dict.clone()
  dict.delete(PDFName.of('Filter'))
  return PDFRawStream.of(dict, contents)
}

const readObjects = PDFObjectStreamParser.forStream
PDFObjectStreamParser.forStream = (packed, ...more) => {
  const reading = readingOf(packed.dict.context)
  try {
    const objects = readObjects(unpacked(packed, reading.unpacking.unpack(packed)), ...more)
    const parser = objects as unknown as Parser
    limitReading(parser, 10 * parser.bytes.length)
    return objects
  } catch (error) {
    if (error instanceof TooLarge) reading.fault = error
    throw error
  }
}

/** Where the objects lie is of no use: the library finds them by itself. */
const readPlaces = PDFXRefStreamParser.forStream
PDFXRefStreamParser.forStream = (packed) => {
  const places = unpacked(packed, new Uint8Array())
  places.dict.set(PDFName.of('Index'), PDFArray.withContext(packed.dict.context))
  return readPlaces(places)
}

/**
 * How a document reads aloud is most of what many an office document holds, and nothing of it comes on paper. Kept, a
 * long one would need more memory than a worker has.
 */
const keep = PDFContext.prototype.assign
PDFContext.prototype.assign = function (ref, object) {
  if (!isReadAloud(object)) keep.call(this, ref, object)
}

const TYPE = PDFName.of('Type')
const ELEMENT = PDFName.of('StructElem')
const KIND = PDFName.of('S')
const PARENT = PDFName.of('P')

const isReadAloud = (object: unknown) =>
  object instanceof PDFDict &&
  object.get(KIND) instanceof PDFName &&
  object.get(PARENT) instanceof PDFRef &&
  (object.get(TYPE) ?? ELEMENT) === ELEMENT
