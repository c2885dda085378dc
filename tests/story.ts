/*
 * Writes one log in order of time that sets the terminal's operation log beside the order statuses
 * reported to the cloud, so that a test's run reads as one sequence.
 */
import fs from 'node:fs'
import type { Cloud } from '../sim/cloud'
import type { ShopPc } from '../sim/pc'
import { FOLDER } from './pictures'
import { operationLog } from './state'

/** Leaves beside the pictures what happened since a time: the operation log, and what the cloud was told. */
export function story(name: string, pc: ShopPc, cloud: Cloud, since: string) {
  const noted = operationLog(pc).map(({ ts, action, scene, printer, status, source, message }) => {
    const words = [scene ?? action, printer, status, source, message]
    return `${ts} ${words.filter(Boolean).join(', ')}`
  })
  const told = cloud.requests
    .filter(({ path }) => path === '/order/order-item/update-status')
    .map(({ at, body, status }) => {
      const answer = status === 200 ? '' : ` (answer ${status})`
      return `${at} the cloud hears${answer}: order ${body.order_id} ${body.status}`
    })
  // Each line begins with its time, so comparing plain text both drops what is older and
  // interleaves the two lists. `since` and both kinds of time must share one format.
  const lines = [...noted, ...told].filter((line) => line >= since).sort()
  fs.mkdirSync(FOLDER, { recursive: true })
  fs.writeFileSync(`${FOLDER}/${name}.log`, `${lines.join('\n')}\n`)
}
