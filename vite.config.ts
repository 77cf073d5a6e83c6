import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, statSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { VantResolver } from '@vant/auto-import-resolver'
import vue from '@vitejs/plugin-vue'
import Components from 'unplugin-vue-components/vite'
import type { Plugin } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'
import { defineConfig } from 'vitest/config'
import { chunks } from './tools/chunks.ts'
import { iconsInUse } from './tools/icons.ts'

const at = (path: string) => fileURLToPath(new URL(path, import.meta.url))
const outDir = process.env.QELVORA_DIST ?? 'dist'
const { version } = JSON.parse(readFileSync(at('package.json'), 'utf8')) as { version: string }

// Every hybrid/html/views/<name>/page.html is a page of its own, opened in a frame; so is the one above them.
const views = at('hybrid/html/views')
const frames = Object.fromEntries(
  (existsSync(views) ? readdirSync(views) : [])
    .map((name): [string, string] => [`frame-${name}`, `${views}/${name}/page.html`])
    .filter(([, page]) => existsSync(page)),
)
frames['frame-downloadMap'] = at('hybrid/html/downloadMap.html')

// Pages that only the browser tests open.
const harness = at('tests/harness')
const harnessPages =
  process.env.QELVORA_HARNESS && existsSync(harness)
    ? Object.fromEntries(
        readdirSync(harness)
          .filter((name) => name.endsWith('.html'))
          .map((name) => [`harness-${name.slice(0, -5)}`, `${harness}/${name}`]),
      )
    : {}

// The database that the app ships is made here, not kept in the repository.
const shippedDatabase = {
  name: 'shipped-database',
  apply: () => !process.env.VITEST,
  buildStart() {
    const madeOf = [
      'tools/shippedDatabase.ts',
      'src/common/script/db/tableDefinitions.ts',
      'backend/seed/dictionaries.ts',
      'backend/seed/hazards.ts',
      'backend/seed/records.ts',
      'package-lock.json',
    ]
    const made = statSync(at('public/static/res/uni_name.db'), { throwIfNoEntry: false })?.mtimeMs ?? 0
    if (madeOf.every((source) => statSync(at(source)).mtimeMs < made)) return
    execFileSync(process.execPath, ['--import', 'tsx', 'tools/shippedDatabase.ts'], { cwd: at('.'), stdio: 'inherit' })
  },
}

/** The app's picture stands in the page: browsers ask for its icon anew at each step of the history. */
const ownPicture: Plugin = {
  name: 'own-picture',
  transformIndexHtml: {
    order: 'pre',
    handler: (page) =>
      page.replaceAll('/static/img/app.svg', () => {
        const picture = readFileSync(at('public/static/img/app.svg'), 'utf8')
        return `data:image/svg+xml,${encodeURIComponent(picture)}`
      }),
  },
}

/** The browser compiles the code of the start and of maps while it is fetched, not function by function as it first runs. */
const compiledAhead: Plugin = {
  name: 'compiled-ahead',
  enforce: 'post',
  generateBundle: {
    order: 'post',
    handler(_, files) {
      for (const file of Object.values(files))
        // Heeded in the first line only.
        if (file.type === 'chunk' && /^(frame|(maps?|base|start|main)$)/.test(file.name))
          file.code = `//# allFunctionsCalledOnLoad\n${file.code}`
    },
  },
}

/**
 * Vite writes down the licences of what it bundles. Here come those that it can't know: of the worker, the pictures and
 * the database, and of packages that bring no text.
 */
const LICENCES = 'licences.txt'
const moreLicences: Plugin = {
  name: 'more-licences',
  apply: 'build',
  enforce: 'post',
  generateBundle: {
    order: 'post',
    handler(_, files) {
      const found = files[LICENCES]
      if (found?.type !== 'asset') return this.error('Vite has written no licences.')
      const all = `${String(found.source)}\n${readFileSync(at(`tools/${LICENCES}`), 'utf8')}`
      // A title with nothing below it: "## jsts - 2.12.1 (EDL-1.0)".
      for (const [, name] of all.matchAll(/^## (\S+) - .+\n+(?=## )/gm))
        if (!all.includes(`\n## ${name} (`)) this.error(`tools/${LICENCES} lacks the licence of ${name}.`)
      found.source = all
    },
  },
}

export default defineConfig({
  base: './',
  // No component is written with options: the framework leaves out what they need.
  define: { __VERSION__: JSON.stringify(version), __VUE_OPTIONS_API__: false },
  resolve: { alias: { '@': at('src') } },
  // Finds its .wasm beside itself.
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  plugins: [
    shippedDatabase,
    ownPicture,
    compiledAhead,
    moreLicences,
    iconsInUse([at('src'), at('node_modules/vant/es')]),
    vue(),
    Components({ dirs: [], dts: false, resolvers: [VantResolver()] }),
    VitePWA({
      strategies: 'injectManifest',
      srcDir: 'src',
      filename: 'sw.ts',
      injectRegister: false,
      injectManifest: {
        globPatterns: ['**/*.{js,css,html,wasm,json,png,svg,webp,ico}'],
        // The database is fetched once and lives on in its own file.
        globIgnores: ['tests/**', 'sw.js'],
        maximumFileSizeToCacheInBytes: 20_000_000,
        // A name that stands for its content has no revision: the browser takes nothing else in place of such a file.
        manifestTransforms: [
          (files) => ({
            manifest: files.map((file) => {
              if (file.revision) return file
              const sum = createHash('sha256').update(readFileSync(at(`${outDir}/${file.url}`)))
              return { ...file, integrity: `sha256-${sum.digest('base64')}` }
            }),
          }),
        ],
      },
      manifest: {
        id: './',
        name: 'Qelvora',
        short_name: 'Qelvora',
        lang: 'zh-CN',
        start_url: './',
        scope: './',
        display: 'standalone',
        orientation: 'any',
        theme_color: '#0070f0',
        background_color: '#f3f5f9',
        icons: [
          { src: 'static/img/app-192.png', sizes: '192x192', type: 'image/png' },
          { src: 'static/img/app-512.png', sizes: '512x512', type: 'image/png' },
          { src: 'static/img/app-maskable.png', sizes: '512x512', type: 'image/png', purpose: 'maskable' },
        ],
      },
    }),
  ],
  build: {
    outDir,
    emptyOutDir: true,
    target: 'es2020',
    license: { fileName: LICENCES },
    rolldownOptions: {
      preserveEntrySignatures: false,
      input: { main: at('index.html'), ...frames, ...harnessPages },
      output: { codeSplitting: { groups: chunks(at, Object.values(frames)) } },
    },
  },
  test: {
    include: ['{src,backend,tools}/**/*.test.ts'],
    environment: 'node',
    // Its parts import their styles.
    server: { deps: { inline: ['vant'] } },
    // Slow machines load the stand-in's modules for a while.
    hookTimeout: 60_000,
    testTimeout: 20_000,
  },
})
