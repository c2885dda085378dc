import { PDFArray, type PDFContext, PDFDict, PDFName, type PDFObject } from '@cantoo/pdf-lib'

const list = (of: PDFDict | undefined, name: string): PDFObject[] =>
  of?.lookupMaybe(PDFName.of(name), PDFArray)?.asArray() ?? []

/** Which layers of the documents that went into a new one are hidden. Without it, all of them print. */
export class LayerList {
  private readonly all: PDFObject[] = []
  private readonly hidden: PDFObject[] = []
  /** layers that hide when they are printed, among others */
  private readonly usage: PDFObject[] = []

  add(properties: PDFObject | undefined): void {
    if (!(properties instanceof PDFDict)) return
    const layers = list(properties, 'OCGs')
    const settings = properties.lookupMaybe(PDFName.of('D'), PDFDict)
    const shown = new Set(list(settings, 'ON'))
    const isHidden = settings?.get(PDFName.of('BaseState')) === PDFName.of('OFF')
    this.all.push(...layers)
    this.hidden.push(...list(settings, 'OFF'))
    if (isHidden) this.hidden.push(...layers.filter((layer) => !shown.has(layer)))
    this.usage.push(...list(settings, 'AS'))
  }

  /** For the catalog of the new document. */
  toObject(context: PDFContext): PDFObject | undefined {
    const settings = { OFF: this.hidden, AS: this.usage }
    return this.all.length ? context.obj({ OCGs: this.all, D: settings }) : undefined
  }
}
