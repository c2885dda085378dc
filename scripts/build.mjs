// Builds what is stale: node scripts/build.mjs [target …] [--force]
import fs from 'node:fs'
import { builtinModules } from 'node:module'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import { completeArchiveRestore } from './archive-restore.mjs'
import { Licences } from './licences.mjs'

export const root = path.join(import.meta.dirname, '..')

/** Installed on 64-bit Windows only. */
export const NATIVE_LIBRARY = 'node_modules/@koromix/koffi-win32-x64/win32_x64/koffi.node'

const platform = ['electron', 'original-fs', /^node:/, ...builtinModules]

/** `packages` stay out of the bundle, and are found where they are installed. */
const scripts =
  (outDir, inputs, packages = []) =>
  async ({ plugin }) => {
    const { rolldown } = await import('rolldown')
    const external = [...platform, ...packages]
    const options = { platform: 'node', external, plugins: [plugin] }
    await Promise.all(
      Object.entries(inputs).map(async ([name, input]) => {
        const bundle = await rolldown({ input: path.join(root, input), ...options })
        await bundle.write({
          file: path.join(root, outDir, `${name}.cjs`),
          format: 'cjs',
          sourcemap: true,
        })
        await bundle.close()
      }),
    )
  }

const targets = {
  main: {
    sources: ['src'],
    build: scripts('out/main', {
      index: 'src/index.ts',
      'pdf-worker': 'src/modules/pdf-worker/child/index.ts',
    }),
  },
  native: {
    sources: ['src/native', 'src/modules/base', 'src/shared'],
    build: async (licences) => {
      await scripts('out/native', {
        'printer-jobs-win32-x64': 'src/native/printer-jobs.ts',
        'answering-process-win32-x64': 'src/native/answering-process.ts',
      })(licences)
      const library = path.join(root, NATIVE_LIBRARY)
      if (fs.existsSync(library)) fs.copyFileSync(library, path.join(root, 'out/native/koffi.node'))
    },
  },
  'archive-restore': {
    sources: ['src', 'package.json', 'scripts/archive-restore.mjs'],
    build: async (licences) => {
      await scripts('out/archive-restore', { index: 'src/archive-restore/index.ts' })(licences)
      completeArchiveRestore('out/archive-restore')
    },
  },
  preload: {
    sources: ['src/preload', 'src/shared'],
    build: scripts('out/preload', {
      main: 'src/preload/main.ts',
      manual: 'src/preload/manual.ts',
      'recovery-dialog': 'src/preload/recovery-dialog.ts',
    }),
  },
  ui: {
    sources: ['ui', 'src/shared', 'src/i18n', 'src/assets', 'src/preload', 'deployment.json'],
    build: async ({ plugin }) => {
      const { build } = await import('vite')
      // The page is built for production; what runs after it here is not in production.
      const { NODE_ENV } = process.env
      process.env.NODE_ENV = 'production'
      const configFile = path.join(root, 'ui/vite.config.ts')
      await build({ configFile, logLevel: 'warn', plugins: [plugin] })
      if (NODE_ENV === undefined) delete process.env.NODE_ENV
      else process.env.NODE_ENV = NODE_ENV
    },
  },
  screens: {
    sources: ['ui/test-tools', 'src/preload', 'src/shared'],
    build: async () => {
      const { rolldown } = await import('rolldown')
      const bundle = await rolldown({ input: path.join(root, 'ui/test-tools/in-page.ts') })
      await bundle.write({ file: path.join(root, 'out/screens/in-page.js'), format: 'iife' })
      await bundle.close()
    },
  },
  sim: {
    sources: ['sim'],
    // Each start of the program would read the large ones, and few need them.
    build: scripts(
      'out/sim',
      {
        electron: 'sim/desktop/index.ts',
        cloud: 'sim/cloud/main.ts',
        start: 'sim/start.ts',
      },
      ['playwright-core', '@cantoo/pdf-lib'],
    ),
  },
  bench: {
    sources: ['bench', 'sim', 'src'],
    build: scripts('out/bench', { index: 'bench/index.ts', inside: 'bench/inside.ts' }, [
      'playwright-core',
    ]),
  },
}

function newest(file) {
  const info = fs.statSync(file, { throwIfNoEntry: false })
  if (!info) return 0
  if (!info.isDirectory()) return info.mtimeMs
  const inside = fs.readdirSync(file).map((name) => newest(path.join(file, name)))
  return Math.max(info.mtimeMs, ...inside)
}

const common = ['package-lock.json', 'scripts/build.mjs']

/** The terminal and the world that it is tried in. */
const PROGRAM = ['main', 'native', 'archive-restore', 'preload', 'ui', 'sim']

/** What the tests need besides. */
export const FOR_TESTS = [...PROGRAM, 'screens']

/** Builds the named targets when a source is newer than the last build. */
export async function build(names = PROGRAM, { force = false } = {}) {
  const stale = names.filter((name) => {
    const built = newest(path.join(root, 'out', `${name}.built`))
    const sources = [...targets[name].sources, ...common].map((file) => path.join(root, file))
    return force || Math.max(...sources.map(newest)) > built
  })
  await Promise.all(
    stale.map(async (name) => {
      const started = new Date()
      const licences = new Licences()
      await targets[name].build(licences)
      licences.write(path.join(root, `out/licences/${name}.txt`))
      // Stamped with the start: a source saved during the build is built again.
      const stamp = path.join(root, 'out', `${name}.built`)
      fs.writeFileSync(stamp, '')
      fs.utimesSync(stamp, started, started)
    }),
  )
  return stale
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) {
  const words = process.argv.slice(2)
  const names = words.filter((word) => !word.startsWith('--'))
  const done = await build(names.length ? names : undefined, { force: words.includes('--force') })
  console.log(done.length ? `built ${done.join(', ')}` : 'everything is built')
}
