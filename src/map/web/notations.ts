/* Converts angles between three notations, and validates typed values. No page of this app uses this module. */
import type { Directive } from 'vue'

export type Notation = 'D.DD' | 'DMS.S' | 'D°M′S.S″'

const SYMBOLIC = /^[+-]?(\d{1,3})°(\d{2})′(\d+\.?\d*)″$/
const SYMBOLIC_OPEN = /^[+-]?(\d{1,3})°(\d{2})′(\d+\.?\d*)$/

const isNumber = (value: unknown) => !Number.isNaN(Number(value))
const wholeDigits = (value: unknown) => String(Math.trunc(Math.abs(Number(value)))).length

function notationOf(value: unknown): Notation | undefined {
  if (!isNumber(value)) return 'D°M′S.S″'
  const digits = wholeDigits(value)
  if (digits <= 3) return 'D.DD'
  return digits >= 5 && digits <= 7 ? 'DMS.S' : undefined
}

type Angle = [degrees: number, minutes: number, seconds: number]
function splitDecimal(value: unknown): Angle {
  const d = Math.floor(Number(value))
  const minutes = (Number(value) - d) * 60
  const m = Math.floor(minutes)
  return [d, m, (minutes - m) * 60]
}
/** Splits an angle such as 1143005.25 (DDDMMSS.SS). Ignores the sign. */
function splitPacked(value: unknown): Angle {
  const [whole = '', decimals = ''] = String(Math.abs(Number(value))).split('.')
  return [Number(whole.slice(0, -4)), Number(whole.slice(-4, -2)), Number(`${whole.slice(-2)}.${decimals}`)]
}
const toDecimal = ([d, m, s]: Angle) => String(Number((d + (m + s / 60) / 60).toFixed(8)))

function convertDecimal(value: unknown, target: Notation) {
  const [d, m, s] = splitDecimal(value)
  const seconds = s.toFixed(2)
  return target === 'DMS.S' ? `${d}${String(m).padStart(2, '0')}${seconds.padStart(5, '0')}` : `${d}°${m}′${seconds}″`
}
function convertPacked(value: unknown, target: Notation) {
  const [d, m, s] = splitPacked(value)
  return target === 'D.DD' ? toDecimal([d, m, s]) : `${d}°${m}′${s}″`
}
function convertSymbolic(value: unknown, target: Notation) {
  if (target === 'D.DD') {
    // For a text that is no angle, the result is 'NaN'.
    const [, d, m, s] = SYMBOLIC.exec(String(value)) ?? []
    return toDecimal([Number(d), Number(m), Number(s)])
  }
  // Converts only a text without the last sign. Any other text stays unchanged.
  return SYMBOLIC_OPEN.exec(String(value))?.slice(1).join('') ?? value
}

/**
 * Converts an angle to the notation `target`. A value that already has this notation stays unchanged. `undefined`: the
 * value is a number whose digits fit none of the notations.
 */
export function zbTransform(value: unknown, target?: Notation): unknown {
  if (!value) return ''
  if (!target) return value
  const notation = notationOf(value)
  if (notation === target) return value
  switch (notation) {
    case 'D.DD':
      return convertDecimal(value, target)
    case 'DMS.S':
      return convertPacked(value, target)
    case 'D°M′S.S″':
      return convertSymbolic(value, target)
    case undefined:
      return undefined
  }
}
/** Second name of `zbTransform`, for templates. */
export const transToSymCoord = zbTransform

/**
 * Returns a function that says whether a value is an angle of at most `limit` degrees, in any notation. `digits` is the
 * maximum number of digits for the degrees.
 */
function isAngleUpTo(limit: number, digits: number) {
  return (value: unknown) => {
    if (!isNumber(value)) {
      const [, d = ''] = SYMBOLIC.exec(String(value)) ?? []
      return d.length > 0 && d.length <= digits && Number(zbTransform(value, 'D.DD')) <= limit
    }
    const size = wholeDigits(value)
    if (size <= digits) return Number(value) <= limit
    return size >= 5 && size <= digits + 4 && Number(zbTransform(value, 'D.DD')) <= limit
  }
}

const matchesAny = (...patterns: RegExp[]) => {
  return (value: unknown) => patterns.some((pattern) => pattern.test(String(value)))
}

export interface Validator {
  regFn(value: unknown): boolean
  tip: string
}
const EMAIL = /^[A-Za-z0-9]*@[A-Za-z0-9]*\.com$/
const TEL = /^(1[3-8]\d)+\d{8}$/

/** Rules for the text of an input: each has a test and the message for an invalid text. */
export const validReg = {
  intNumber: { regFn: matchesAny(/^(0|[1-9]\d*)$/), tip: '请输入正整数' },
  number: { regFn: matchesAny(/^[+-]?\d*\.?\d*$/), tip: '请输入数字' },
  email: { regFn: matchesAny(EMAIL), tip: '请输入邮箱' },
  tel: { regFn: matchesAny(TEL), tip: '请输入手机号码' },
  allPhone: {
    regFn: matchesAny(/^(([0+]\d{2,3}-)?0\d{2,3}-)?\d{7,8}(-\d{3,})?$/, /^1([35]\d|47|8[0-36-9])\d{8}$/, TEL),
    tip: '请输入正确的号码:区号-电话号码/手机号',
  },
  jd: { regFn: isAngleUpTo(180, 3), tip: '请输入正确的经度坐标' },
  wd: { regFn: isAngleUpTo(90, 2), tip: '请输入正确的纬度坐标' },
} satisfies Record<string, Validator>

const FIELD_RULES: Record<string, Validator> = {
  number: { regFn: matchesAny(/^\d+$/), tip: '请输入数字' },
  email: validReg.email,
}

/**
 * Creates the directive `v-valid:number` or `v-valid:email` for an element that contains an input. If the text is
 * invalid when the input loses the focus, shows a message and focuses the input again.
 */
export const valid = (toast: (text: string) => void): Directive<HTMLElement> => ({
  mounted(element, { arg = '' }) {
    const rule = FIELD_RULES[arg]
    if (!rule) return
    element.addEventListener('focusout', (event) => {
      const input = event.target as HTMLInputElement
      if (!input.value || rule.regFn(input.value)) return
      toast(rule.tip)
      input.focus()
    })
  },
})
