import { ref } from 'vue'
import type { Credentials, Session, UserInfo } from '@/common/types'
import { jwtDecode } from '@/core/jwt'
import { within } from '@/core/within'
import { bus } from '@/platform/bus'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'
import { secret } from '@/platform/secret'
import { isStoreFull, storage, STORE_FULL } from '@/platform/storage'
import type { Row } from '@/platform/types'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { hasDictionaries, hasServersDictionaries, keepDictionaries, localDictionaries } from './dictionary'
import { forgetHalfDone } from './halfDone'
import { newcomers } from './newcomers'
import { isOutside } from './outside'
import { userLog } from './userLog'
import { hazardUser, userLogin } from './userLogin'

/** The hazard side's share of a sign-in: a slow one never stops it. */
const PATIENCE = 5000
/** How long a start may look for the server before it works offline. */
const LOOK_FOR_SERVER = 2500
/** How long a sign-out waits for the server. */
const LET_GO = 10_000
const HOME = 'pages/index'
const SIGN_IN = 'pages/login/login'
/** Opens another session, where a server sends it. */
const REFRESH = 'refresh_token'
/** What pages keep of a person: the last payment code. */
const LEFT_BY_PAGES = ['EWIMG', 'EWIMGfee']
/** The same of the framed web pages, under plain keys. */
const LEFT_BY_FRAMES = ['MD5Token', 'userInfo', '隐患点cluster', '监测点cluster']

const accessToken = () => String(storage.get('access_token'))

/** This window waits until somebody has signed in. The session itself stays: in another window he may be at work. */
const LOCKED = 'app:locked'
function lock(): void {
  claim()
  sessionStorage.setItem(LOCKED, '1')
  changes.value++
}

const MODES: Record<string, Session['mode']> = { '1': 'online', '2': 'offline' }
/** Lets everybody who has read the mode read it again. */
const changes = ref(0)
/** Counts changes of the mode, so that a slower decision that began earlier is dropped. */
let decisions = 0
function setMode(mode: 1 | 2 | ''): void {
  decisions++
  if (mode) sessionStorage.removeItem(LOCKED)
  storage.set('isOnline', mode)
  changes.value++
}

const isSamePerson = (reply: Row) => ['user_id', 'role_name'].every((key) => storage.get(key) === reply[key])

/** Stands for the last sign-in, in whichever window it was. */
const SIGNED_IN = 'signedIn'
/** Whose pages lie in this window; empty: nobody's. Like them it outlives the app. */
const PERSON = 'app:person'
const whoIsIn = () => (storage.get('isOnline') ? String(storage.get('user_id')) : '')
const claim = () => sessionStorage.setItem(PERSON, whoIsIn())
function signedIn(): void {
  claim()
  storage.set(SIGNED_IN, `${storage.get('user_id')}:${Date.now()}`)
  storage.remove(LEAVING)
}

function keepUser(user: UserInfo): void {
  storage.set('userInfo', user)
  void newcomers.fillIn(user)
  if (session.mode === 'online') userLog.setUserInfo(user)
}

/** Proves to the hazard side who asks. Every other value than the access token can be made up. */
const hazardProof = () => accessToken()

async function hazardRecord(account: string): Promise<UserInfo | undefined> {
  const token = (await userLogin.getTokenMD5('', hazardProof()))?.data
  const given = token && (await userLogin.getinfo(token))?.data
  if (!given) return undefined
  return { ...hazardUser(given, account, token), wkt: given.wkt, areaExtend: given.areaExtend }
}

// ---- what a sign-in leaves to be done in the background
let completing: { token: string; known: Promise<unknown>; done: Promise<boolean> } | undefined

function notKept(error: unknown): false {
  if (!isStoreFull(error)) throw error
  messages.toast(STORE_FULL)
  return false
}

/** Adds hazard record, region name and dictionaries; true when all are there. One run for each access token at a time. */
function complete(asked?: Promise<UserInfo | undefined>): Promise<boolean> {
  const token = accessToken()
  if (!token) return Promise.resolve(false)
  if (completing?.token === token) return completing.done
  const same = () => accessToken() === token
  const recognise = async () => {
    const { token: had, account } = session.user()
    const found = had ? undefined : await (asked ?? hazardRecord(account))
    if (found && same()) keepUser({ ...session.user(), ...found })
  }
  const known = recognise().catch(notKept)
  const run = async () => {
    await known
    if (!same()) return false
    const { token: hazard, xzqhcode, xzqhname } = session.user()
    if (!hazard) return false
    const [areas, dictionaries] = await Promise.all([
      xzqhcode && !xzqhname ? userLogin.getXZQHName(xzqhcode, hazard) : undefined,
      userLogin.getDataItem(hazard),
    ])
    if (!same()) return false
    const name = areas?.data?.[0]?.F_AreaName
    if (name) keepUser({ ...session.user(), xzqhname: name })
    return keepDictionaries(dictionaries?.data)
  }
  const done = run()
    .catch(notKept)
    .finally(() => {
      if (completing?.done === done) completing = undefined
    })
  completing = { token, known, done }
  return done
}

/** At each start and return, for what a sign-in has left open. Nobody waits: lists of the shipped database serve meanwhile. */
function completeBeside(): void {
  if (!session.user().token || !hasServersDictionaries()) void complete()
}

const stillValid = (token: string): boolean => {
  try {
    return Date.now() < jwtDecode(token).exp * 1000
  } catch {
    return false
  }
}

/** The hazard side is down: division and area of a person are known from the last time. */
const knownBefore = (user_id: unknown) => import('./localUser').then((people) => people.knownOf(user_id))

/** Whether the server can be found decides where hazard pages read and write. */
async function chooseMode(): Promise<void> {
  const settings = settingsReady()
  const online = await within(LOOK_FOR_SERVER, settings)
  setMode(online ? 1 : 2)
  if (online) return completeBeside()
  if (!hasDictionaries()) void localDictionaries()
  const mine = decisions
  // A slow network is one all the same.
  void settings.then((found) => {
    if (found && mine === decisions) void session.switchTo('online')
  })
}

export const session: Session = {
  get mode() {
    return (changes.value, !sessionStorage.getItem(LOCKED) && MODES[String(storage.get('isOnline'))]) || 'out'
  },
  user: () => storage.get<UserInfo>('userInfo') || {},
  userId() {
    const { userID, userId } = session.user()
    return String(userID || userId || storage.get('user_id'))
  },
  training: () => ({
    // Read when the call goes out: a page may be there before the settings are.
    get token() {
      return systemConfig.gdToken
    },
    BladeAuth: `${storage.get('token_type')} ${storage.get('access_token')}`,
    tenantId: String(storage.get('tenant_id')),
  }),
  hazard: (): Credentials => ({ token: session.user().token ?? '' }),

  attempt() {
    const last = storage.get(SIGNED_IN)
    return () => storage.get(SIGNED_IN) === last
  },

  async start(reply, { by, hash, typed = reply.account } = {}) {
    const somebodyBefore = Boolean(storage.get('user_id'))
    // Over his own pages somebody only makes his password known to this phone.
    const beneath = by?.below()?.route
    const isAtWork =
      !!beneath && !isOutside(beneath) && session.mode === 'online' && session.isOpen() && isSamePerson(reply)
    try {
      for (const [key, value] of Object.entries(reply)) storage.set(key, value)
      // From here on the session is complete; what follows only adds to it.
      setMode(1)
      signedIn()
      storage.set('byCode', !hash)
      keepUser({ ...reply })
    } catch (error) {
      storage.remove('access_token')
      throw error
    }
    const isLast = session.attempt()
    const kept = hash?.then(async (hash) => {
      if (hash) await newcomers.keep({ ...reply, ...(isLast() && session.user()) }, hash, typed)
    })
    const stands = kept && within(PATIENCE, kept)
    const record = hazardRecord(reply.account)
    // Before anybody else asks for the same.
    const completed = complete(record)
    if (kept)
      void Promise.all([kept, completed])
        .then(() => import('./localUser'))
        .then((people) => people.settleNewcomers())
        .catch(() => undefined) // the next start does it
    // On a new phone the database is still being fetched, and holds no earlier user to wait for.
    const known = somebodyBefore ? knownBefore(reply.user_id) : undefined
    const before = (await within(PATIENCE, record)) ? undefined : known && (await within(PATIENCE, known))
    await stands
    // Who did not want to wait has signed in without a network.
    if (!isLast()) return
    if (before && !session.user().token) keepUser({ ...reply, ...before })
    // The person may have opened another page meanwhile, such as the registration: that one stays.
    const from = by?.ref.alive ? by : pages
    if (isAtWork) by?.back()
    else from.relaunch(HOME)
    setTimeout(() => bus.emit('sessionOpen'), 500)
  },

  takeUp() {
    if (storage.get(LEAVING)) close()
  },

  changedHands(routes) {
    const person = sessionStorage.getItem(PERSON) ?? ''
    // Who has signed out elsewhere leaves no pages here. A window that waits for somebody is his who signs in next.
    return person !== whoIsIn() && (person ? !routes.every(isOutside) : routes.join() === SIGN_IN)
  },

  begin() {
    claim()
    if (stillValid(accessToken())) sessionStorage.removeItem(LOCKED)
    else lock()
  },

  async resume() {
    if (!stillValid(accessToken())) {
      // At the start the app is locked until somebody signs in. With other pages beneath, the same person signs in again.
      if (pages.stack.length === 1) lock()
      return false
    }
    await chooseMode()
    pages.relaunch(HOME)
    return true
  },

  async comeBack() {
    claim()
    // Only the home page looks for the network anew: an open form stays in the mode in which it was begun.
    const atHome = pages.stack.length === 1 && pages.stack[0]!.route === HOME
    if (!stillValid(accessToken())) return
    if (atHome) await chooseMode()
    else if (session.mode === 'online') completeBeside()
  },

  isOpen: () => session.mode === 'offline' || (session.mode === 'online' && !!accessToken()),

  canGoOnline: () => stillValid(accessToken()),

  async switchTo(mode) {
    if (session.mode === mode || session.mode === 'out') return
    setMode(mode === 'online' ? 1 : 2)
    if (mode === 'online') {
      completeBeside()
      bus.emit('sessionOpen')
    } else {
      bus.emit('sessionClosed')
      if (!hasDictionaries()) await localDictionaries()
    }
    bus.emit('sessionMode', mode)
  },

  async startOffline(account, password) {
    const { findLocalUser } = await import('./localUser')
    const isLast = session.attempt()
    const user = await findLocalUser(account, password)
    if (!user || !isLast()) return false
    // The last person's token would sign that person in at the next start.
    if (String(storage.get('user_id')) !== String(user.user_id)) {
      storage.set('access_token', '')
      storage.remove(REFRESH)
    }
    // Pages read who is here from these as well.
    for (const key of ['user_id', 'role_name', 'account', 'user_name']) storage.set(key, user[key])
    setMode(2)
    signedIn()
    keepUser(user)
    if (!hasDictionaries()) await within(PATIENCE, localDictionaries())
    pages.relaunch(HOME)
    return true
  },

  async hazardKnown(patience = PATIENCE) {
    if (session.mode !== 'online' || session.user().token) return
    void complete()
    await within(patience, Promise.resolve(completing?.known))
  },

  async hazardReady() {
    if (session.mode !== 'online') return hasDictionaries()
    if (session.user().token && hasDictionaries()) return true
    return (await within(PATIENCE, complete())) ?? false
  },

  async end(anyway) {
    if (session.mode === 'online') {
      noteLeaving()
      const answer = await within(LET_GO, userLogin.loginout(session.training()))
      // Without a token the server has ended the session by itself.
      if (!answer?.success && accessToken()) {
        messages.toast(answer?.message ?? '退出登录失败!', { at: 'bottom' })
        if (!(await anyway?.())) return storage.remove(LEAVING)
      }
    }
    close()
    pages.relaunch(SIGN_IN)
  },

  async forget() {
    close()
    storage.remove('userflag')
    await secret.remove()
  },
}

/** A sign-out is under way. It stands until the phone is free or the person stays: the next start finishes it. */
const LEAVING = 'leaving'
function noteLeaving(): void {
  try {
    storage.set(LEAVING, 1)
  } catch {
    // A full phone is signed out as well.
  }
}

/** The phone may go to somebody else now. */
function close(): void {
  // Whose words these are is known only until then.
  void forgetHalfDone([session.userId(), String(storage.get('user_id'))])
  // These first: a full phone has room for the rest then.
  for (const key of ['userInfo', 'access_token']) storage.set(key, '')
  setMode('')
  claim()
  for (const key of [LEAVING, REFRESH, ...LEFT_BY_PAGES]) storage.remove(key)
  for (const key of LEFT_BY_FRAMES) localStorage.removeItem(key)
  void import('./papers').then(({ forgetPapers }) => forgetPapers())
  bus.emit('sessionClosed')
}
