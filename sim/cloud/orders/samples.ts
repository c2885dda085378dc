/*
 * Keeps a catalogue of ready-made orders and turns one of them, as it is or with changes, into the
 * details of an order. The catalogue's keys are the kinds a caller may ask for, and the same
 * entries feed the list of titles. Building an order makes new file entries and a new data object,
 * so the members of the catalogue are not overwritten.
 */
import type { OrderDetails } from './compose-order'
import type { PrintFile } from './print-file'

interface Sample extends OrderDetails {
  /** what it shows */
  title: string
  /** no customer's order looks so, but a terminal must live with it */
  isOdd?: true
}

/**
 * `satisfies` checks every entry but keeps the literal keys, from which `SampleKind` is derived.
 * The remark of the large order is 8 characters of 3 bytes, 50,000 times: 1,200,000 bytes against
 * the 1,048,576 of 1 MiB.
 */
const samples = {
  document: { title: 'A document', files: [{}] },
  photo: { title: 'A photo on 6-inch paper', files: [{ file: 'photo', photo: 6 }] },
  'id-card': {
    title: 'An ID-card copy: both sides on one sheet',
    files: [{ name: '身份证.pdf', perSheet: 2, line: { product_name: '身份证复印' } }],
  },
  settings: {
    title: 'Four files, each printed in its own way',
    files: [
      { name: '第一章.pdf', pages: 6, pageRange: '2,4-5', copies: 2 },
      { name: '第二章.pdf', pages: 5, bothSides: true },
      { name: '讲义.pdf', pages: 9, perSheet: 4 },
      { file: 'png', copies: 3 },
    ],
  },
  printers: {
    title: 'One order for three printers',
    files: [{ pages: 3 }, { file: 'png', colour: true }, { file: 'photo', photo: 6, copies: 2 }],
  },
  files: {
    title: 'Files without order lines',
    isOdd: true,
    form: 'files',
    files: [{}, { file: 'png' }],
  },
  lines: { title: 'Order lines without files', isOdd: true, form: 'lines', files: [{}, {}] },
  'order-items': {
    title: 'Order lines under their other name',
    isOdd: true,
    form: 'order_items',
    files: [{}, { file: 'png' }],
  },
  'one-file': {
    title: 'One file named by the order itself',
    isOdd: true,
    form: 'one file',
    files: [{}],
  },
  awkward: {
    title: 'Awkward ids and names',
    isOdd: true,
    id: '..\\{n}/重',
    sn: 'SN "{n}" %TEMP% $(calc)',
    files: [
      { name: '../../../逃跑.pdf', itemId: '../11' },
      { name: 'CON.pdf', itemId: 11 },
      { name: '报告 "终稿" <b>%PATH%</b> & $(calc) \'; --.pdf', itemId: '11' },
      { name: `${'很长的名字'.repeat(50)}.pdf` },
      { name: '同名.pdf', itemId: 12 },
      { name: '同名.PDF', itemId: 12 },
      { entry: { name: undefined, file_name: '只有另一个名字.pdf' } },
    ],
  },
  large: {
    title: 'An order whose frame is above 1 MiB',
    isOdd: true,
    files: [{}],
    data: { remark: '请用好一点的纸。'.repeat(50_000) },
  },
} satisfies Record<string, Sample>

export type SampleKind = keyof typeof samples

export const sampleList = Object.entries<Sample>(samples).map(
  ([kind, { title, isOdd = false }]) => ({
    kind,
    title,
    isOdd,
  }),
)

/** A sample as it is, or with something changed: members of `PrintFile` count for each of its files. */
export interface SampleOrder extends Partial<OrderDetails>, PrintFile {
  kind?: SampleKind
}

export function sampleOrder(order: SampleOrder = {}): OrderDetails {
  // What is left in `changes` goes over every file: `{ kind: 'settings', copies: 5 }` asks for
  // five copies of all four. A given `line` or `entry` replaces the sample's own as a whole.
  const { kind = 'document', files, form, id, sn, data, ...changes } = order
  // The kind may be any text at run time; `hasOwn` also turns down inherited names such as
  // `toString`.
  if (!Object.hasOwn(samples, kind)) {
    throw new Error(`no order of the kind "${kind}"; there are: ${Object.keys(samples).join(', ')}`)
  }
  const sample: OrderDetails = samples[kind]
  // Only a missing or null member falls back to the sample, so an empty `files` list stays empty.
  // `data` is merged, and the caller's members win.
  return {
    files: (files ?? sample.files).map((file) => ({ ...file, ...changes })),
    form: form ?? sample.form,
    id: id ?? sample.id,
    sn: sn ?? sample.sn,
    data: { ...sample.data, ...data },
  }
}
