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
  fault?: TooLarge
}

const readings = new WeakMap<PDFContext, Reading>()

/** To be asked once a document is read. */
export function refuseTooLarge(document: PDFContext): void {
  const fault = readings.get(document)?.fault
  if (fault) throw fault
}

/** A stream that the library need not unpack any more. */
function unpacked(packed: PDFRawStream, contents: Uint8Array) {
  const dict = packed.dict.clone()
  dict.delete(PDFName.of('Filter'))
  return PDFRawStream.of(dict, contents)
}

const readObjects = PDFObjectStreamParser.forStream
PDFObjectStreamParser.forStream = (packed, ...more) => {
  const { context } = packed.dict
  const reading = readings.get(context) ?? { unpacking: new Unpacking() }
  readings.set(context, reading)
  try {
    return readObjects(unpacked(packed, reading.unpacking.unpack(packed)), ...more)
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

/** For each of them the library searches the rest of the file. A document that was cut off has one. */
const MOST_WITHOUT_END = 20

/** What the library's parser keeps to itself. */
interface Parser {
  tryToParseInvalidIndirectObject(): unknown
}

const parser = PDFParser.prototype as unknown as Parser
const passOver = parser.tryToParseInvalidIndirectObject
const withoutEnd = new WeakMap<Parser, number>()
parser.tryToParseInvalidIndirectObject = function (this: Parser) {
  const found = passOver.call(this)
  const count = (withoutEnd.get(this) ?? 0) + (found ? 0 : 1)
  withoutEnd.set(this, count)
  if (count > MOST_WITHOUT_END) throw new Error('内容不完整')
  return found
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
