import { expect, it, vi } from 'vitest'
import { kindOf } from '../kinds'
import { surveyWords } from './surveyWords'

vi.mock('@/common/script/dictionary', () => ({
  dictionary: { options: (list: string) => (list === 'DISASTERLEVEL' ? [{ key: 'B', value: '大型' }] : []) },
}))

const { name, show, ifNew } = await surveyWords(kindOf('滑坡')!)

it('calls and shows the fields of a record as its form does', () => {
  expect(['TEAM', 'DISASTERLEVEL', 'SURFACELENGTH2', 'SJLY'].map(name)).toEqual([
    '组',
    '灾情等级',
    '控滑结构面2 长度(m)',
    undefined,
  ])
  expect(show('DISASTERLEVEL', 'B')).toBe('大型')
  expect(show('DISASTERLEVEL', '没有这个')).toBe('没有这个')
  expect(show('GROUNDWATERTYPE', 'A,C')).toBe('孔隙水,岩溶水')
  expect(show('TEAM', null)).toBe('')
  expect(ifNew).toContainEqual(expect.arrayContaining(['SURFACETYPE2', 'SURFACELENGTH2']))
})
