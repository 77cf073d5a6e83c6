/*
 * Checks which URL `mediaFileUrl` builds from a backslash path, or from none.
 */
import { expect, test, vi } from 'vitest'
import { mediaFileUrl } from './fileUrls'

// Vitest hoists this above the imports, so the expected addresses don't depend on the real
// configuration.
vi.mock('@/static/config/systemConfig', () => ({ systemConfig: { mediaDown: 'https://files/' } }))

// The first path has six segments, so `D:` and `store` drop out.
test.each([
  ['D:\\store\\media\\2024\\05\\a.jpg', 'https://files/media/2024/05/a.jpg'],
  ['2024\\a.jpg', 'https://files/2024/a.jpg'],
  ['media\\2024\\05\\裂缝 #2.jpg', 'https://files/media/2024/05/%E8%A3%82%E7%BC%9D%20%232.jpg'],
  [null, ''],
])('the file "%s" is shown from the address "%s"', (path, address) => expect(mediaFileUrl(path)).toBe(address))
