import { type FileKind, makeFile, orderFiles } from '../order-files/kinds'
import { pickupCode } from '../order-files/pickup-code'
import { refused, reply } from '../replies'
import type { Addresses } from '.'

const types: Record<string, string> = {
  pdf: 'application/pdf',
  jpg: 'image/jpeg',
  png: 'image/png',
}

/**
 * The files that orders name: `/files/<order>/<its how manyth file>/<kind>.<ending>`. Each is made when
 * it is fetched, and can be broken by its own address.
 */
export const files: Addresses = {
  'GET /files/*': async ({ path, query }) => {
    const [order = '', file = '', name = ''] = path.split('/').slice(2).map(decodeURIComponent)
    const [kind = '', ending = ''] = name.split('.')
    if (kind === 'pickup-code')
      return reply(200, 'application/pdf', await pickupCode(order, query.code))
    if (!Object.hasOwn(orderFiles, kind)) return refused('文件不存在', { status: 404, code: 404 })
    const pages = query.pages === undefined ? undefined : Number(query.pages)
    const bytes = await makeFile(kind as FileKind, { order, file: Number(file), pages })
    return reply(200, types[ending] ?? 'application/octet-stream', bytes)
  },
}
