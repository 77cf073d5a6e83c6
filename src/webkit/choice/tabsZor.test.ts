import { renderToString } from 'vue/server-renderer'
import { createSSRApp, h } from 'vue'
import { expect, test, vi } from 'vitest'
import TabsZor from './TabsZor.vue'

// It works on a document, which is not there.
vi.mock('@/components/RichText.vue', () => ({ default: { render: () => null } }))

test.each(['light', 'stable', 'positive', 'calm', 'balanced', 'energized', 'assertive', 'royal', 'dark'])(
  'the bar knows the colour %s',
  async (bgColor) => {
    const html = await renderToString(createSSRApp(() => h(TabsZor, { bgColor, tabItems: ['一'], tabIndex: 0 })))
    expect(html).toMatch(/background:\s*var\(--/)
  },
)
