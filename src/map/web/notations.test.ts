import { describe, expect, it } from 'vitest'
import { validReg, zbTransform, type Notation } from './notations'

describe('zbTransform', () => {
  it.each<[unknown, Notation, unknown]>([
    [12.5, 'DMS.S', '123000.00'],
    [12.5, 'D°M′S.S″', '12°30′0.00″'],
    [114.50145833, 'DMS.S', '1143005.25'],
    ['1143045.25', 'D.DD', '114.51256944'],
    ['1143045.27', 'D°M′S.S″', '114°30′45.27″'],
    ['114°30′45.25″', 'D.DD', '114.51256944'],
    ['114度', 'D.DD', 'NaN'],
    ['114°30′45.25″', 'DMS.S', '114°30′45.25″'],
    ['114°30′45.25', 'DMS.S', '1143045.25'],
    [1234, 'D.DD', undefined],
    ['', 'D.DD', ''],
    [30.5, 'D.DD', 30.5],
  ])('the angle "%s" converted to the notation %s is %s', (value, target, wanted) =>
    expect(zbTransform(value, target)).toBe(wanted),
  )
})

describe('validReg', () => {
  it.each<[keyof typeof validReg, unknown[], unknown[]]>([
    ['intNumber', ['0', '12'], ['012', '-1', '']],
    ['number', ['-1.5', '', '+'], ['1e3', 'a']],
    ['email', ['ab1@x.com'], ['a.b@x.com', 'a@x.cn']],
    ['tel', ['13812345678'], ['12812345678', '1381234567']],
    ['allPhone', ['027-87654321', '87654321-123', '+86-027-87654321', '14712345678'], ['027', '8765']],
    ['jd', ['114.3', '1143045.25', '114°30′45.25″', -200, ''], [181.5, '181°00′00″', 1234, 'abc']],
    ['wd', ['30.5', '303045', '30°30′45″'], [90.5, '1003045', '100', '100°30′45″']],
  ])('the validation rule %s accepts all valid examples and rejects all invalid examples', (rule, good, bad) => {
    expect(good.filter((value) => !validReg[rule].regFn(value))).toEqual([])
    expect(bad.filter((value) => validReg[rule].regFn(value))).toEqual([])
  })
})
