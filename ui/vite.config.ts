import fs from 'node:fs'
import path from 'node:path'
import vue from '@vitejs/plugin-vue'
import KitStyles from 'unplugin-element-plus/vite'
import { defineConfig, type Plugin } from 'vite'
import { contentSecurityPolicy } from '../src/shared/content-security-policy.ts'

const root = path.join(import.meta.dirname, '..')

/**
 * The installed page is loaded from a file, and no response header reaches such a page: the policy
 * travels inside it. The development server needs more than the policy grants.
 */
function policyInPage(): Plugin {
  const deployment = JSON.parse(fs.readFileSync(path.join(root, 'deployment.json'), 'utf8'))
  return {
    name: 'content-security-policy',
    apply: 'build',
    transformIndexHtml: () => [
      {
        tag: 'meta',
        attrs: {
          'http-equiv': 'Content-Security-Policy',
          content: contentSecurityPolicy(deployment),
        },
        injectTo: 'head-prepend',
      },
    ],
  }
}

export default defineConfig({
  root: import.meta.dirname,
  base: './',
  clearScreen: false,
  // Each part of the component kit brings its own styles, and only those in use.
  plugins: [vue(), KitStyles({}), policyInPage()],
  build: {
    outDir: path.join(root, 'out/ui'),
    emptyOutDir: true,
    target: 'chrome140',
    modulePreload: false,
  },
})
