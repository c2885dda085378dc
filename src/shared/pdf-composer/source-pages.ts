import {
  type PDFContext,
  type PDFDict,
  type PDFDocument,
  PDFName,
  type PDFObject,
  PDFObjectCopier,
  type PDFPage,
  type PDFRef,
} from '@cantoo/pdf-lib'
import { printedAnnotations } from './annotations'

/** What of a page counts on paper. The rest can tie it to half the document. */
const PAGE_ENTRIES = ['Contents', 'MediaBox', 'CropBox', 'Rotate', 'UserUnit', 'Group']

/** The pages of one document on their way into another, where what they share stays shared. */
export class SourcePages {
  private readonly pages: PDFPage[]
  private readonly copier: PDFObjectCopier
  private readonly resources = new Map<PDFDict, PDFRef>()

  constructor(
    source: PDFDocument,
    readonly target: PDFContext,
  ) {
    this.pages = source.getPages()
    this.copier = PDFObjectCopier.for(source.context, target)
  }

  get(index: number): PDFPage {
    const page = this.pages[index]
    if (!page) throw new RangeError(`There is no page ${index + 1}`)
    return page
  }

  /** The entries of a page that prints as it is. */
  copy(index: number): Record<string, PDFObject> {
    const page = this.get(index)
    const entries: Record<string, PDFObject> = { Resources: this.takeResources(page) }
    for (const name of PAGE_ENTRIES) {
      const value = page.node.getInheritableAttribute(PDFName.of(name))
      if (value) entries[name] = this.take(value)
    }
    const annotations = printedAnnotations(page).map((annotation) => this.take(annotation))
    if (annotations.length) entries.Annots = this.target.obj(annotations)
    return entries
  }

  /** Copies whatever belongs to a page, with all that it refers to. */
  take<T extends PDFObject>(object: T): T {
    return this.copier.copy(object)
  }

  /** Often all pages have the same; one for each would make a large document huge. */
  takeResources(page: PDFPage): PDFRef {
    const own = page.node.Resources() ?? this.target.obj({})
    const taken = this.resources.get(own) ?? this.target.register(this.take(own))
    this.resources.set(own, taken)
    return taken
  }
}
