import { renderToString } from 'vue/server-renderer'
import { createSSRApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import TabsZor from './TabsZor.vue'

// Replace `RichText`, because it needs a browser document, which does not exist in this test.
vi.mock('@/components/RichText.vue', () => ({ default: { render: () => null } }))

test.each(['light', 'stable', 'positive', 'calm', 'balanced', 'energized', 'assertive', 'royal', 'dark'])(
  'the colour name %s gives the tab bar a background colour',
  async (bgColor) => {
    const html = await renderToString(createSSRApp(() => h(TabsZor, { bgColor, tabItems: ['一'], tabIndex: 0 })))
    expect(html).toMatch(/background:\s*var\(--/)
  },
)
