// A terminal in a shop of its own, without a test runner. A script imports `startShop`. From a shell each
// order is an expression with `terminal`, `cloud` and `pc`, one an argument or one a line of the input;
// the first that fails ends the shop:
//   node scripts/terminal.mjs "terminal.click('澜舟印坊', '关闭')" "terminal.clickTray('退出')"
import { createRequire } from 'node:module'
import { createInterface } from 'node:readline'
import { pathToFileURL } from 'node:url'
import { setUp } from './setup.mjs'

setUp()
const { build, root } = await import('./build.mjs')
process.chdir(root)
await build()
const { rolldown } = await import('rolldown')
const bundle = await rolldown({ input: './sim/shop.ts', platform: 'node', external: /^[^./]/ })
await bundle.write({ file: 'out/sim/shop.cjs', format: 'cjs' })

export const { startShop } = createRequire(import.meta.url)('../out/sim/shop.cjs')

async function obey(orders) {
  const { terminal, cloud, pc, stop } = await startShop()
  try {
    for await (const order of orders) {
      const run = new Function('terminal', 'cloud', 'pc', `return ${order}`)
      console.log(order, '→', JSON.stringify(await run(terminal, cloud, pc)))
    }
  } finally {
    await stop()
  }
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const orders = process.argv.slice(2)
  await obey(orders.length ? orders : createInterface({ input: process.stdin }))
}
