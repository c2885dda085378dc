import fs from 'node:fs'
import path from 'node:path'
import { createServer } from 'vite'

const root = path.join(import.meta.dirname, '..')
const PREFIX = '/__api'

/** The development server of the page. It hands the page's calls on to the business API at `cloud`. */
export async function startPageServer(cloud) {
  const server = await createServer({
    configFile: path.join(root, 'ui/vite.config.ts'),
    server: {
      proxy: { [PREFIX]: { target: cloud, rewrite: (address) => address.slice(PREFIX.length) } },
    },
    optimizeDeps: { include: kitStyles() },
  })
  await server.listen()
  return { address: server.resolvedUrls.local[0], close: () => server.close() }
}

/** Their imports are added while the page is served: each one that is found only then would load it anew. */
function kitStyles() {
  const parts = 'element-plus/es/components'
  return fs
    .readdirSync(path.join(root, 'node_modules', parts))
    .map((part) => `${parts}/${part}/style/css`)
    .filter((style) => fs.existsSync(path.join(root, 'node_modules', `${style}.mjs`)))
}
