import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, readdirSync, rmSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { VantResolver } from '@vant/auto-import-resolver'
import vue from '@vitejs/plugin-vue'
import Components from 'unplugin-vue-components/vite'
import { normalizePath, type Plugin } from 'vite'
import { VitePWA } from 'vite-plugin-pwa'
import { defineConfig } from 'vitest/config'
import { createChunkGroups } from './tools/chunks.ts'
import { createIconSubsetPlugin } from './tools/icons.ts'

/** Returns the path with slashes, also on Windows: the bundler names its modules like this. */
const fromRoot = (path: string) => normalizePath(fileURLToPath(new URL(path, import.meta.url)))
const outDir = process.env.QELVORA_DIST ?? 'dist'
const { version } = JSON.parse(readFileSync(fromRoot('package.json'), 'utf8')) as { version: string }

// The local web pages, which the app opens in a frame: each hybrid/html/views/NAME/page.html, and downloadMap.html.
const views = fromRoot('hybrid/html/views')
const frames = Object.fromEntries(
  (existsSync(views) ? readdirSync(views) : [])
    .map((name): [string, string] => [`frame-${name}`, `${views}/${name}/page.html`])
    .filter(([, page]) => existsSync(page)),
)
frames['frame-downloadMap'] = fromRoot('hybrid/html/downloadMap.html')

// Pages that only the browser tests open.
const harness = fromRoot('tests/harness')
const harnessPages =
  process.env.QELVORA_HARNESS && existsSync(harness)
    ? Object.fromEntries(
        readdirSync(harness)
          .filter((name) => name.endsWith('.html'))
          .map((name) => [`harness-${name.slice(0, -5)}`, `${harness}/${name}`]),
      )
    : {}

const PHONE_DATABASE = 'static/res/uni_name.db'
let phoneDatabase: Buffer | undefined
/**
 * Makes the initial phone database, which is not in the repository. Each build makes its own: with the data of the
 * stand-in for the demo and the tests, otherwise with the data of the deployment.
 */
const shippedDatabase: Plugin = {
  name: 'shipped-database',
  apply: () => !process.env.VITEST,
  // Make the database before the build starts: after a failure in a later hook, Vite would still write `sw.js`.
  configResolved({ command, build }) {
    // A build that leaves out the files of `public/` needs no database, either.
    if (!build.copyPublicDir) return
    const isDemo = process.env.QELVORA_DEMO || command === 'serve'
    // If this build fails, the earlier build must not be taken for this one.
    if (!isDemo) rmSync(fromRoot(`${outDir}/index.html`), { force: true })
    // Say this at the end: above the list of all files, nobody would see it.
    if (!isDemo && !existsSync(fromRoot('deploy/data')))
      process.once('exit', () =>
        console.warn(
          '\nThere is no folder deploy/data: the app gets the code lists of the demo, and no hazard points.',
        ),
      )
    const { status, stdout } = spawnSync(
      process.execPath,
      ['--import', 'tsx', 'tools/shippedDatabase.ts', ...(isDemo ? [] : ['deploy/data'])],
      { cwd: fromRoot('.'), stdio: ['ignore', 'pipe', 'inherit'], maxBuffer: Infinity },
    )
    if (status !== 0) throw new Error('The initial phone database could not be made; see above.')
    phoneDatabase = stdout
  },
  configureServer(server) {
    server.middlewares.use(`/${PHONE_DATABASE}`, (_, response) => response.end(phoneDatabase))
  },
  generateBundle() {
    if (phoneDatabase) this.emitFile({ type: 'asset', fileName: PHONE_DATABASE, source: phoneDatabase })
  },
}

/**
 * Inserts the app icon into index.html as a data URL. Browsers would request a linked icon again whenever the app opens
 * a page.
 */
const inlineIcon: Plugin = {
  name: 'own-picture',
  transformIndexHtml: {
    order: 'pre',
    handler: (page) =>
      page.replaceAll('/static/img/app.svg', () => {
        const picture = readFileSync(fromRoot('public/static/img/app.svg'), 'utf8')
        return `data:image/svg+xml,${encodeURIComponent(picture)}`
      }),
  },
}

/**
 * Adds a comment to the scripts for the start and the maps. Browsers that know the comment compile all functions while
 * the script loads, instead of each function at its first call.
 */
const compileAhead: Plugin = {
  name: 'compiled-ahead',
  enforce: 'post',
  generateBundle: {
    order: 'post',
    handler(_, files) {
      for (const file of Object.values(files))
        // The comment works only in the first line of a file.
        if (file.type === 'chunk' && /^(frame|(maps?|base|start|main)$)/.test(file.name))
          file.code = `//# allFunctionsCalledOnLoad\n${file.code}`
    },
  },
}

/**
 * Adds the licences that Vite doesn't collect: for the service worker, the pictures, the database, and packages without
 * a licence text.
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
      const all = `${String(found.source)}\n${readFileSync(fromRoot(`tools/${LICENCES}`), 'utf8')}`
      // Find packages without a licence text: their title, such as "## jsts - 2.12.1 (EDL-1.0)", has no text below.
      for (const [, name] of all.matchAll(/^## (\S+) - .+\n+(?=## )/gm))
        if (!all.includes(`\n## ${name} (`)) this.error(`tools/${LICENCES} lacks the licence of ${name}.`)
      found.source = all
    },
  },
}

export default defineConfig({
  base: './',
  // No component uses the Options API, so Vue leaves out the code for it.
  define: { __VERSION__: JSON.stringify(version), __VUE_OPTIONS_API__: false },
  resolve: { alias: { '@': fromRoot('src') } },
  // SQLite loads its .wasm file from its own folder.
  optimizeDeps: { exclude: ['@sqlite.org/sqlite-wasm'] },
  // A build for tests must not reload the page that `npm run dev` serves.
  server: { watch: { ignored: ['**/dist-*/**'] } },
  plugins: [
    shippedDatabase,
    inlineIcon,
    compileAhead,
    moreLicences,
    createIconSubsetPlugin([fromRoot('src'), fromRoot('node_modules/vant/es')]),
    vue(),
    Components({ dirs: [], dts: false, resolvers: [VantResolver()] }),
    VitePWA({
      strategies: 'injectManifest',
      srcDir: 'src',
      filename: 'sw.ts',
      injectRegister: false,
      injectManifest: {
        globPatterns: ['**/*.{js,css,html,wasm,json,png,svg,webp,ico}'],
        // The service worker doesn't cache the database, because the phone downloads it only once and keeps its own
        // file.
        globIgnores: ['tests/**', 'sw.js'],
        maximumFileSizeToCacheInBytes: 20_000_000,
        // Files with a hash in their name have no revision. Give them a checksum, so that the browser rejects a file
        // with wrong content.
        manifestTransforms: [
          (files) => ({
            manifest: files.map((file) => {
              if (file.revision) return file
              const sum = createHash('sha256').update(readFileSync(fromRoot(`${outDir}/${file.url}`)))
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
    // Old iPhones don't know `modulepreload`. Vite then uses `preload`, which needs less code than imitating the former.
    modulePreload: { polyfill: false },
    license: { fileName: LICENCES },
    rolldownOptions: {
      preserveEntrySignatures: false,
      input: { main: fromRoot('index.html'), ...frames, ...harnessPages },
      output: {
        codeSplitting: { groups: createChunkGroups(fromRoot, Object.values(frames)) },
        // The start files list the names of all others, and hashes can't be compressed. So use short ones.
        chunkFileNames: 'assets/[name]-[hash:7].js',
        assetFileNames: 'assets/[name]-[hash:4][extname]',
      },
    },
  },
  test: {
    include: ['{src,backend,tools}/**/*.test.ts'],
    environment: 'node',
    // Process Vant with Vite, because its modules import style sheets, which Node can't load.
    server: { deps: { inline: ['vant'] } },
    // Loading the modules of the stand-in back-end takes a while on slow machines.
    hookTimeout: 60_000,
    testTimeout: 20_000,
  },
})
