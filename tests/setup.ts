/* Builds the app once before the browser tests. */
import { execFileSync } from 'node:child_process'
import { join } from 'node:path'

const root = join(import.meta.dirname, '..')
export const testBuildFolder = join(root, 'dist-test')

export default function setup(): void {
  try {
    // A non-zero exit code makes this call throw. The build's own output goes straight to the
    // terminal, where the error below points.
    execFileSync(process.execPath, [join(root, 'tools/build.js'), 'test'], { stdio: ['ignore', 'inherit', 'inherit'] })
  } catch {
    throw new Error('The test build failed; see above.')
  }
}
