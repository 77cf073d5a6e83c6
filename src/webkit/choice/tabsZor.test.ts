import { renderToString } from 'vue/server-renderer'
import { createSSRApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import TabsZor from './TabsZor.vue'

// RichText needs a document, which this test doesn't have.
vi.mock('@/components/RichText.vue', () => ({ default: { render: () => null } }))

test.each(['light', 'stable', 'positive', 'calm', 'balanced', 'energized', 'assertive', 'royal', 'dark'])(
  'the tab bar has a background for the colour name %s',
  async (bgColor) => {
    const html = await renderToString(createSSRApp(() => h(TabsZor, { bgColor, tabItems: ['一'], tabIndex: 0 })))
    expect(html).toMatch(/background:\s*var\(--/)
  },
)
