/* Work types in three levels: certificate objects, their categories, and the types in each category. */
import type { Rec } from '../store'

const tree: Record<string, Record<string, string[]>> = {
  特种作业人员: {
    电工作业: ['低压电工作业', '高压电工作业', '防爆电气作业', '电力电缆作业', '继电保护作业', '电气试验作业'],
    焊接与热切割作业: ['熔化焊接与热切割作业', '压力焊作业', '钎焊作业'],
    高处作业: ['登高架设作业', '高处安装、维护、拆除作业'],
    制冷与空调作业: ['制冷与空调设备运行操作作业', '制冷与空调设备安装修理作业'],
    煤矿安全作业: ['煤矿井下电气作业', '煤矿瓦斯检查作业', '煤矿安全检查作业'],
    金属非金属矿山安全作业: ['金属非金属矿井通风作业', '尾矿作业', '金属非金属矿山支柱作业'],
    危险化学品安全作业: ['光气及光气化工艺作业', '氯碱电解工艺作业', '化工自动化控制仪表作业'],
  },
  主要负责人: {
    危险化学品单位主要负责人: ['危险化学品生产单位', '危险化学品经营单位'],
    矿山单位主要负责人: ['金属非金属露天矿山', '金属非金属地下矿山'],
  },
  安全生产管理人员: {
    危险化学品单位管理人员: ['危险化学品生产单位', '危险化学品经营单位'],
    矿山单位管理人员: ['金属非金属露天矿山', '金属非金属地下矿山'],
  },
}

/**
 * Lists each parent before its children, because a child's id is built from its parent's. The
 * third type in the second category of the first object gets the id 'wt-1-2-3'.
 */
export function createWorktypes(): Rec[] {
  const rows: Rec[] = []
  const add = (name: string, category: number, parentId: string) => {
    // The number counts the siblings added so far, so a new entry in the middle of `tree` shifts
    // the ids of the siblings after it and of everything below them.
    const id = `${parentId || 'wt'}-${rows.filter((r) => r.parentId === parentId).length + 1}`
    rows.push({ id, name, category, parentId })
    return id
  }
  for (const [object, categories] of Object.entries(tree)) {
    const objectId = add(object, 1, '')
    for (const [category, types] of Object.entries(categories)) {
      const categoryId = add(category, 2, objectId)
      for (const type of types) add(type, 3, categoryId)
    }
  }
  return rows
}
