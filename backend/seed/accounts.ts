/* Demo users. The start message lists those that have a description in `about`, and shows the password that they share.
   The server stores only hashes of the passwords. */
import { digestOf, hashDigest } from '../passwords'
import type { Account } from '../types'

/**
 * Fallback for entries of `demoUsers` without a `password` of their own: `createSeedAccounts` uses
 * it as the default and hashes it.
 */
export const demoPassword = 'demo@2024'

/**
 * Leaves out the three account fields that `createSeedAccounts` fills in. `password` and `face`
 * come back below as optional fields with a different meaning.
 */
interface Person extends Omit<Account, 'tenantId' | 'face' | 'password'> {
  /** Description of the account in the start message. Accounts without a description are not listed there. */
  about?: string
  /**
   * Plain text here, whereas the `password` of the finished account is a hash.
   */
  password?: string
  /**
   * A text replaces the value `true` that an account gets when this field is missing.
   */
  face?: string
}

/** Rough outline of an area: a rectangle with its corners cut off. */
function area(code: string, west: number, south: number, east: number, north: number) {
  // A fifth of each side is cut off at both ends. From 103.42 to 103.79 the width is 0.37, so `x`
  // is 0.074 and the southern edge runs from 103.494 to 103.716.
  const x = (east - west) / 5
  const y = (north - south) / 5
  // Runs counter-clockwise from the southern edge. The last point repeats the first, because a WKT
  // polygon needs a closed ring.
  const outline = [
    [west + x, south],
    [east - x, south],
    [east, south + y],
    [east, north - y],
    [east - x, north],
    [west + x, north],
    [west, north - y],
    [west, south + y],
    [west + x, south],
  ]
  // `areaExtend` is the full rectangle in the order west, south, east, north, so it also covers
  // the corners that `wkt` leaves out.
  return {
    code,
    organizeId: `org-${code}`,
    wkt: `POLYGON((${outline.map(([a, b]) => `${a.toFixed(4)} ${b.toFixed(4)}`).join(',')}))`,
    areaExtend: [west, south, east, north].join(','),
  }
}

/**
 * The order matters: the seeds give their records to the first user with the role "xy" or "pky".
 * They also look up "xueyuan", "bupipei" and "diaocha" by account name and fail if one of them is
 * gone.
 */
export const demoUsers: Person[] = [
  {
    userId: '1200000000000000001',
    account: 'xueyuan',
    about: 'trainee',
    name: '李晓雨',
    phone: '13800000001',
    idCard: '510181199203154328',
    role: 'xy',
  },
  {
    userId: '1200000000000000002',
    account: 'kaoping',
    about: 'examiner; tick “考评员账户” when signing in',
    name: '王建国',
    phone: '13800000002',
    idCard: '510104197811023516',
    role: 'pky',
    hazard: area('510100', 102.99, 30.09, 104.9, 31.44),
  },
  {
    userId: '1200000000000000003',
    account: 'kaoping2',
    name: '赵敏',
    phone: '13800000003',
    idCard: '510105198506218429',
    role: '考评员',
    hazard: area('510100', 102.99, 30.09, 104.9, 31.44),
  },
  {
    userId: '1200000000000000004',
    account: 'diaocha',
    about: 'hazard surveyor of a county',
    name: '陈志强',
    phone: '13800000004',
    idCard: '510181198809174417',
    role: 'dzdc',
    hazard: area('510181', 103.42, 30.74, 103.79, 31.37),
  },
  {
    userId: '1200000000000000005',
    account: 'shiji',
    about: 'hazard staff of a city',
    name: '刘芳',
    phone: '13800000005',
    idCard: '510106198012126627',
    role: 'dzdc',
    hazard: area('510100', 102.99, 30.09, 104.9, 31.44),
  },
  {
    userId: '1200000000000000006',
    account: 'shengji',
    about: 'hazard staff of a province',
    name: '周伟',
    phone: '13800000006',
    idCard: '510107197505084416',
    role: 'dzdc',
    hazard: area('510000', 97.35, 26.05, 108.55, 34.32),
  },
  {
    userId: '1200000000000000007',
    account: 'guojia',
    about: 'hazard staff of the country',
    name: '孙丽',
    phone: '13800000007',
    idCard: '110101197203088826',
    role: 'dzdc',
    hazard: area('000000', 73.5, 18.1, 135.1, 53.6),
  },
  {
    userId: '1200000000000000008',
    account: 'ruomima',
    name: '吴刚',
    phone: '13800000008',
    idCard: '510108199001014419',
    role: 'xy',
    password: '123456',
  },
  {
    userId: '1200000000000000009',
    account: 'renlian',
    name: '郑洁',
    phone: '13800000009',
    idCard: '510112199512253325',
    role: 'xy',
    faceDemand: true,
  },
  {
    userId: '1200000000000000010',
    account: 'bupipei',
    name: '冯军',
    phone: '13800000010',
    idCard: '510113199304056611',
    role: 'xy',
    faceDemand: true,
    face: '人脸与身份信息不匹配',
  },
  {
    userId: '1200000000000000011',
    account: 'xianji',
    about: 'hazard staff of a county, approves what the surveyor declares',
    name: '唐敏',
    phone: '13800000011',
    idCard: '510181198306074420',
    role: 'dzdc',
    hazard: area('510181', 103.42, 30.74, 103.79, 31.37),
  },
]

/**
 * Hash of each plain password. Users with the same password share one hash, so the eleven demo
 * users need two computations.
 */
const hashes = new Map<string, string>()
const hashOf = (password: string) => {
  if (!hashes.has(password)) hashes.set(password, hashDigest(digestOf(password)))
  return hashes.get(password)!
}

/**
 * The clone keeps changes to an account, such as to its nested `hazard`, out of `demoUsers`, which
 * `seedHazards` reads too. `about` is taken out, so that it doesn't end up in the account.
 */
export const createSeedAccounts = (): Account[] =>
  demoUsers.map(({ about: _, password = demoPassword, face, ...person }) => ({
    ...structuredClone(person),
    password: hashOf(password),
    tenantId: '000000',
    face: face ?? true,
  }))
