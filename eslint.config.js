import { dirname, relative, resolve } from 'node:path'
import vue from 'eslint-plugin-vue'
import ts from 'typescript-eslint'

const root = import.meta.dirname

/** Which rooms each room may look into, besides itself. */
const shared = ['src/record', 'src/components', 'src/common', 'src/core', 'src/platform', 'src/static']
const walls = {
  'src/platform': [],
  'src/core': ['src/platform'],
  'src/common': ['src/core', 'src/platform', 'src/static'],
  'src/static': ['src/platform'],
  'src/components': ['src/common', 'src/core', 'src/platform', 'src/static'],
  'src/record': shared.slice(1),
  // Its maps bring the engine to the pages.
  'src/hazard': [...shared, 'src/map'],
  'src/training': shared,
  // Puts a local web page together, as main.ts does the app.
  'src/map/frame.ts': ['src/webkit', 'src/map', 'src/core', 'src/platform'],
  'src/map': ['src/core', 'src/platform'],
  'src/webkit': ['src/map', 'src/components', 'src/common', 'src/core', 'src/platform', 'src/static'],
  'src/pages': ['src/hazard', 'src/training', ...shared],
  backend: [],
}
const rooms = Object.keys(walls)

const roomOf = (path) => rooms.find((room) => path === room || path.startsWith(`${room}/`))
/** Pages of one family may share; families never import each other. */
const familyOf = (path) => path.match(/^src\/pages\/(application\/[^/]+|[^/]+)/)?.[1]

const keepWalls = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const from = relative(root, context.filename)
    const room = roomOf(from)
    if (!room) return {}
    const check = (node) => {
      const source = node.source?.value
      if (typeof source !== 'string' || !/^(@\/|\.)/.test(source)) return
      if (room === 'backend' && node.importKind === 'type') return
      const to = relative(
        root,
        source.startsWith('@/') ? resolve(root, 'src', source.slice(2)) : resolve(dirname(context.filename), source),
      )
      const target = roomOf(to)
      // The stand-in's seeds say what the real server would.
      if (target === 'backend' && from.endsWith('.test.ts')) return
      if (!target && to.startsWith('src/')) {
        // main.ts, App.vue and the page table put the rooms together; only they may.
        if (room !== 'src/pages') context.report({ node, message: `${room} may not import ${to}` })
        return
      }
      if (target && target !== room && !walls[room].includes(target))
        context.report({ node, message: `${room} may not import from ${target}` })
      if (room === 'src/pages' && target === room && familyOf(from) !== familyOf(to))
        context.report({
          node,
          message: 'Pages never import pages of another family: move what they share down a floor',
        })
    }
    return {
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    }
  },
}

const ofThePage = 'What a page does belongs to it, also after waiting: take it from `const page = usePage()`'
/** Rooms whose code runs for a page. Only services act on whatever page is on top. */
const pageRooms = ['src/components', 'src/record', 'src/hazard', 'src/training', 'src/pages']

export default ts.config(
  { ignores: ['dist*/**', 'node_modules/**', 'public/**', 'test-results/**', 'playwright-report/**'] },
  ...ts.configs.recommended,
  ...vue.configs['flat/essential'],
  { files: ['**/*.vue'], languageOptions: { parserOptions: { parser: ts.parser } } },
  {
    plugins: { house: { rules: { walls: keepWalls } } },
    rules: {
      'house/walls': 'error',
      'vue/multi-word-component-names': 'off',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_' }],
    },
  },
  {
    files: pageRooms.map((room) => `${room}/**`),
    rules: {
      'no-restricted-imports': [
        'error',
        {
          paths: [
            { name: '@/platform/messages', message: `${ofThePage}, page.toast(...)` },
            { name: '@/platform/pages', importNames: ['pages'], message: `${ofThePage}, page.push(...)` },
          ],
        },
      ],
    },
  },
)
