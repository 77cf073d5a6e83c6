import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative, resolve } from 'node:path'
import vue from 'eslint-plugin-vue'
import ts from 'typescript-eslint'

const root = import.meta.dirname

const shared = ['src/record', 'src/components', 'src/common', 'src/core', 'src/platform', 'src/static']
/** For each folder the other folders from which it may import. */
const importRules = {
  'src/platform': [],
  'src/core': ['src/platform'],
  'src/common': ['src/core', 'src/platform', 'src/static'],
  'src/static': ['src/platform'],
  'src/components': ['src/common', 'src/core', 'src/platform', 'src/static'],
  'src/record': shared.slice(1),
  // The native map of the hazard side uses the map engine.
  'src/hazard': [...shared, 'src/map'],
  'src/training': shared,
  // `src/map/frame.ts` starts a local web page, as `src/main.ts` starts the app.
  'src/map/frame.ts': ['src/webkit', 'src/map', 'src/core', 'src/platform'],
  'src/map': ['src/core', 'src/platform'],
  'src/webkit': ['src/map', 'src/components', 'src/common', 'src/core', 'src/platform', 'src/static'],
  'src/pages': ['src/hazard', 'src/training', ...shared],
  backend: [],
}
const folders = Object.keys(importRules)

/** Returns the path within the project, with slashes, also on Windows. */
const pathInProject = (path) => relative(root, path).replaceAll('\\', '/')
const folderOf = (path) => folders.find((folder) => path === folder || path.startsWith(`${folder}/`))
/**
 * The family of a page, which is its folder. Pages may import modules of their own family, but not of other families.
 */
const familyOf = (path) => path.match(/^src\/pages\/(application\/[^/]+|[^/]+)/)?.[1]

const checkImports = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const from = pathInProject(context.filename)
    const folder = folderOf(from)
    if (!folder) return {}
    const check = (node) => {
      const source = node.source?.value
      if (typeof source !== 'string' || !/^(@\/|\.)/.test(source)) return
      if (folder === 'backend' && node.importKind === 'type') return
      const to = pathInProject(
        source.startsWith('@/') ? resolve(root, 'src', source.slice(2)) : resolve(dirname(context.filename), source),
      )
      const target = folderOf(to)
      // Unit tests may use the seed data of the stand-in back-end.
      if (target === 'backend' && from.endsWith('.test.ts')) return
      if (!target && to.startsWith('src/')) {
        // Only `main.ts`, `App.vue` and the page table may import from all folders.
        if (folder !== 'src/pages') context.report({ node, message: `${folder} may not import ${to}` })
        return
      }
      if (target && target !== folder && !importRules[folder].includes(target))
        context.report({ node, message: `${folder} may not import from ${target}` })
      if (folder === 'src/pages' && target === folder && familyOf(from) !== familyOf(to))
        context.report({
          node,
          message: 'Pages never import pages of another family: move shared code to a folder that both may import',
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

/** For each name in capitals the files in which it stands. The back-ends name the fields of records in this way. */
let filesByField
/** Names that stand in quotes somewhere. The table of a form defines its fields in this way. */
let quotedNames
function readFieldNames() {
  filesByField = new Map()
  quotedNames = new Set()
  for (const folder of ['src', 'backend', 'public/hybrid/html/assets'])
    for (const file of readdirSync(join(root, folder), { recursive: true }))
      if (/\.(ts|vue|json)$/.test(file) && !file.endsWith('.test.ts')) {
        const path = join(root, folder, file)
        const text = readFileSync(path, 'utf8')
        for (const [, name] of text.matchAll(/'([A-Z][A-Z\d_]+)'/g)) quotedNames.add(name)
        for (const name of text.match(/\b[A-Z][A-Z\d_]+\b/g) ?? [])
          filesByField.set(name, (filesByField.get(name) ?? new Set()).add(path))
      }
}

/** Reports a field of a record that no other file names: such a field is misspelt. */
const checkFieldNames = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    if (!filesByField) readFieldNames()
    const isKnown = (name) =>
      quotedNames.has(name) || [...(filesByField.get(name) ?? [])].some((file) => file !== context.filename)
    const check = (key) => {
      if (!/^[A-Z][A-Z\d_]+$/.test(key.name) || isKnown(key.name)) return
      // An editor keeps this process running, so the other file may have got the field since the last reading.
      readFieldNames()
      if (!isKnown(key.name))
        context.report({ node: key, message: `No other file names the field ${key.name}: is it misspelt?` })
    }
    const visitor = {
      // Leave out constants, such as `Number.MAX_VALUE`, `Node.TEXT_NODE` and `import.meta.env.PROD`.
      'MemberExpression[computed=false]:not([object.name=/^[A-Z]/], [object.property.name=env]) > Identifier.property':
        check,
      'ObjectPattern > Property[computed=false] > Identifier.key': check,
    }
    const { defineTemplateBodyVisitor } = context.sourceCode.parserServices
    return defineTemplateBodyVisitor ? defineTemplateBodyVisitor(visitor, visitor) : visitor
  },
}

const pageHint = 'Actions of a page wait while it is covered and end when it closes: use `const page = usePage()`'
/** Folders with the code of pages. This code must use `usePage()` instead of the global `pages` and `messages`. */
const pageFolders = ['src/components', 'src/record', 'src/hazard', 'src/training', 'src/pages']

export default ts.config(
  { ignores: ['dist*/**', 'node_modules/**', 'public/**', 'test-results/**', 'playwright-report/**'] },
  ...ts.configs.recommended,
  ...vue.configs['flat/essential'],
  { files: ['**/*.vue'], languageOptions: { parserOptions: { parser: ts.parser } } },
  {
    plugins: { house: { rules: { 'import-rules': checkImports, 'field-names': checkFieldNames } } },
    rules: {
      'house/import-rules': 'error',
      'vue/multi-word-component-names': 'off',
      '@typescript-eslint/no-unused-vars': ['error', { argsIgnorePattern: '^_' }],
    },
  },
  {
    files: ['src/**'],
    // The folder `platform` knows no records. Its names in capitals come from the browser and the database.
    ignores: ['src/platform/**', '**/*.test.ts'],
    rules: { 'house/field-names': 'error' },
  },
  {
    // A save with a forgotten `await` would report success too early.
    files: ['src/**/*.ts', 'src/**/*.vue', 'tests/**/*.ts'],
    ignores: ['**/*.test.ts'],
    languageOptions: {
      parserOptions: { projectService: true, tsconfigRootDir: root, extraFileExtensions: ['.vue'] },
    },
    rules: { '@typescript-eslint/no-floating-promises': 'error' },
  },
  {
    files: pageFolders.map((folder) => `${folder}/**`),
    rules: {
      'no-restricted-imports': [
        'error',
        {
          paths: [
            { name: '@/platform/messages', message: `${pageHint}, page.toast(...)` },
            { name: '@/platform/pages', importNames: ['pages'], message: `${pageHint}, page.push(...)` },
          ],
        },
      ],
    },
  },
)
