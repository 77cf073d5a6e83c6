import { named, plain, slot, type ViewTable } from '@/record/view/table'
import type { SpotKind } from './spots'

const clear = [
  { key: '1', value: '清' },
  { key: '0', value: '浊' },
]
/** View of one reading at a monitoring spot. Its rows depend on what is measured there. */
export const createReadingView = (kind: SpotKind | undefined): ViewTable => ({
  sections: [
    {
      title: '基本信息',
      rows: kind
        ? [
            plain(kind.label, kind.field),
            ...(kind.clarity ? [named(kind.clarity.label, kind.clarity.field, clear)] : []),
            plain('上报人', 'UPLOADNAME'),
            plain('上报时间', 'MONITORTIME'),
          ]
        : [],
    },
    { title: '媒体信息', rows: [slot('files')] },
  ],
})
