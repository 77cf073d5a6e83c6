/*
 * The session of the signed-in user. `Session` in `common/types.ts` describes each function. They run in this order,
 * and change the following. An empty cell: no change.
 *
 * | function          | runs                                         | mode      | access token    | window    |
 * | ----------------- | -------------------------------------------- | --------- | --------------- | --------- |
 * | `finishSignOut`   | at each start; ends an interrupted `signOut` | 'out'     | deleted         |           |
 * | `onAppRestored`   | then, if the earlier pages are open again    | chosen*   |                 |           |
 * | `onFreshStart`    | then, if there are no earlier pages          |           |                 | unlocked* |
 * | `signInWithToken` | after `onFreshStart`, on the sign-in page    | chosen*   |                 | unlocked* |
 * | `signIn`          | when the user signs in online                | 'online'  | new             | unlocked  |
 * | `signInOffline`   | when the user signs in without a network     | 'offline' | kept or deleted | unlocked  |
 * | `switchTo`        | while pages are open                         | changed   |                 |           |
 * | `signOut`         | at the end; also `closeAfterPasswordChange`  | 'out'     | deleted         |           |
 *
 * "Chosen": see `chooseMode`. `onAppRestored` does this only on the home page.
 * *: only if the access token is still valid. Otherwise `onFreshStart` and `signInWithToken` lock the window.
 */
import { ref } from 'vue'
import type { Credentials, Session, UserInfo } from '@/common/types'
import { jwtDecode } from '@/core/jwt'
import { withTimeout } from '@/core/withTimeout'
import { bus } from '@/platform/bus'
import { messages } from '@/platform/messages'
import { pages } from '@/platform/pages'
import { secret } from '@/platform/secret'
import { storage } from '@/platform/storage'
import type { Page, Row } from '@/platform/types'
import { settingsReady, systemConfig } from '@/static/config/systemConfig'
import { hasDictionaries, loadShippedDictionaries } from './dictionary'
import { createHazardDataFetcher } from './hazardData'
import { clearUnfinishedInput } from './unfinishedInput'
import { recentSignIns } from './recentSignIns'
import { isPublicRoute } from './publicRoutes'
import { userLog } from './userLog'
import { userLogin } from './userLogin'

/** How long a sign-in waits for the hazard side. A later response is still used. */
const HAZARD_TIMEOUT_MS = 5000
/** How long the app waits for the server at its start before it works offline. */
const START_TIMEOUT_MS = 2500
/** How long a sign-out waits for the server. After that, the user is asked whether to sign out all the same. */
const SIGN_OUT_TIMEOUT_MS = 10_000
const HOME_ROUTE = 'pages/index'
const SIGN_IN_ROUTE = 'pages/login/login'

// ---- keys in `storage`, which all windows of the app share
/** The user and the time of the latest sign-in, in any window. */
const LATEST_SIGN_IN_KEY = 'signedIn'
/**
 * Marks a sign-out in progress. The mark is removed when the session is closed or the user decides to stay. If the app
 * closes before that, its next start finishes the sign-out.
 */
const SIGN_OUT_STARTED_KEY = 'leaving'
/**
 * The refresh token that some servers send. A sign-out deletes this token, because anyone could open a new session with
 * it.
 */
const REFRESH_TOKEN_KEY = 'refresh_token'
/** Pages keep the QR codes of the user's last payments under these keys. A sign-out deletes them. */
const PAYMENT_CODE_KEYS = ['EWIMG', 'EWIMGfee']
/** Keys that local web pages store in `localStorage`, without the prefix of `storage`. A sign-out deletes them. */
const WEB_PAGE_KEYS = ['MD5Token', 'userInfo', '隐患点cluster', '监测点cluster']

// ---- keys in `sessionStorage`, which belongs to this window
/** Locks this window until a user signs in. The session itself stays, since another window may be using it. */
const LOCKED_KEY = 'app:locked'
/**
 * The id of the user whose pages are open in this window; '' without a user. Like the pages, the value is restored
 * after the phone has closed the app.
 */
const PAGE_OWNER_KEY = 'app:person'

// ---- the mode, and who is signed in
/**
 * The token of the session. The hazard side has a second token, `session.user().token`: it is missing until the hazard
 * side has identified the user. `request.ts` deletes the access token when the server reports that it has expired.
 */
const accessToken = () => String(storage.get('access_token'))

function lock(): void {
  markPageOwner()
  sessionStorage.setItem(LOCKED_KEY, '1')
  modeSignal.value++
}

/** The mode as `storage` has it, under the key `isOnline`. '': 'out'. */
type StoredMode = 1 | 2 | ''
const MODES: Record<string, Session['mode']> = { '1': 'online', '2': 'offline' }
/** `session.mode` reads this number to be reactive. Each change of the mode, and each lock, increases it. */
const modeSignal = ref(0)
/**
 * Number of mode changes. `chooseMode` compares it, to see whether the mode was changed while it waited for the
 * settings.
 */
let modeChangeCount = 0
/**
 * Stores the mode. Only `switchTo` also sends the event `sessionMode`, for the forms that are open. After all other
 * changes of the mode, no form stays open.
 */
function setMode(mode: StoredMode): void {
  modeChangeCount++
  if (mode) sessionStorage.removeItem(LOCKED_KEY)
  storage.set('isOnline', mode)
  modeSignal.value++
}

const signedInUserId = () => (storage.get('isOnline') ? String(storage.get('user_id')) : '')
const markPageOwner = () => sessionStorage.setItem(PAGE_OWNER_KEY, signedInUserId())
function markSignIn(): void {
  markPageOwner()
  storage.set(LATEST_SIGN_IN_KEY, `${storage.get('user_id')}:${Date.now()}`)
  storage.remove(SIGN_OUT_STARTED_KEY)
}

function storeUser(user: UserInfo): void {
  storage.set('userInfo', user)
  void recentSignIns.addFields(user)
  if (session.mode === 'online') userLog.setUserInfo(user)
}

const hazardData = createHazardDataFetcher({ accessToken, user: () => session.user(), storeUser })

const isAccessTokenValid = (): boolean => {
  try {
    return Date.now() < jwtDecode(accessToken()).exp * 1000
  } catch {
    return false
  }
}

/**
 * Returns the hazard fields that this phone stored at an earlier sign-in of the user. They are used if the hazard side
 * is down.
 */
const readStoredHazardFields = (user_id: unknown) =>
  import('./localUser').then((localUser) => localUser.readStoredHazardFields(user_id))

/**
 * Chooses the online mode if the server sends the settings in time, otherwise the offline mode. In the offline mode,
 * hazard pages work with the data on the phone.
 */
async function chooseMode(): Promise<void> {
  const settings = settingsReady()
  const online = await withTimeout(START_TIMEOUT_MS, settings)
  setMode(online ? 1 : 2)
  if (online) return hazardData.fetchInBackground()
  if (!hasDictionaries()) void loadShippedDictionaries()
  const countAtDecision = modeChangeCount
  // If the settings are loaded later, go online, unless the mode was changed meanwhile.
  void settings.then((loaded) => {
    if (loaded && countAtDecision === modeChangeCount) void session.switchTo('online')
  })
}

/**
 * Whether the user signs in again although their session is still valid. They do so only to store their password for
 * offline work, so their open pages stay open.
 */
function isRenewal(reply: Row, page?: Page): boolean {
  const routeBelow = page?.pageBelow()?.route
  const isSameUser = ['user_id', 'role_name'].every((key) => storage.get(key) === reply[key])
  return !!routeBelow && !isPublicRoute(routeBelow) && session.mode === 'online' && session.isOpen() && isSameUser
}

/** Opens an online session with the server's reply to a sign-in. `byCode`: the user signed in with an SMS code. */
function storeReply(reply: Row, byCode: boolean): void {
  try {
    for (const [key, value] of Object.entries(reply)) storage.set(key, value)
    setMode(1)
    markSignIn()
    storage.set('byCode', byCode)
    storeUser({ ...reply })
  } catch (error) {
    // The phone's storage is full. Without the token, the next start does not continue this half-stored session.
    storage.remove('access_token')
    throw error
  }
}

export const session: Session = {
  get mode() {
    return (modeSignal.value, !sessionStorage.getItem(LOCKED_KEY) && MODES[String(storage.get('isOnline'))]) || 'out'
  },
  user: () => storage.get<UserInfo>('userInfo') || {},
  userId() {
    const { userID, userId } = session.user()
    return String(userID || userId || storage.get('user_id'))
  },
  trainingCredentials: () => ({
    // Read the token when the call is sent: a page may open before the settings are loaded.
    get token() {
      return systemConfig.gdToken
    },
    BladeAuth: `${storage.get('token_type')} ${storage.get('access_token')}`,
    tenantId: String(storage.get('tenant_id')),
  }),
  hazardCredentials: (): Credentials => ({ token: session.user().token ?? '' }),

  createLatestSignInCheck() {
    const signInBefore = storage.get(LATEST_SIGN_IN_KEY)
    return () => storage.get(LATEST_SIGN_IN_KEY) === signInBefore
  },

  async signIn(reply, { page, passwordHash, typedAccount = reply.account } = {}) {
    // Look at the earlier session first, because `storeReply` overwrites it.
    const hadEarlierUser = Boolean(storage.get('user_id'))
    const keepsPages = isRenewal(reply, page)
    storeReply(reply, !passwordHash)

    // From here on the user is signed in, and the steps below only add data to the session. Start all requests before
    // the first wait. Pages that need the same data meanwhile share these requests.
    const isLatestSignIn = session.createLatestSignInCheck()
    const savingPassword = passwordHash?.then(async (hash) => {
      if (hash) await recentSignIns.save({ ...reply, ...(isLatestSignIn() && session.user()) }, hash, typedAccount)
    })
    const waitingForPassword = savingPassword && withTimeout(HAZARD_TIMEOUT_MS, savingPassword)
    const fetchingHazardUser = hazardData.fetchUser(reply.account)
    const storingHazardData = hazardData.fetchAll(fetchingHazardUser)
    // Copy the sign-in to the local table of users when its password and its hazard data are stored.
    if (savingPassword)
      void Promise.all([savingPassword, storingHazardData])
        .then(async () => (await import('./localUser')).copyRecentSignInsToTable())
        .catch(() => undefined) // the next start tries again
    // Don't read the local table of users on a new phone: the phone database is still downloading, and contains no user
    // yet.
    const readingStoredFields = hadEarlierUser ? readStoredHazardFields(reply.user_id) : Promise.resolve(undefined)

    // Wait for the hazard side and the password. If the hazard side is down, use the fields from an earlier sign-in.
    const hazardUser = await withTimeout(HAZARD_TIMEOUT_MS, fetchingHazardUser)
    const storedFields = !hazardUser && (await withTimeout(HAZARD_TIMEOUT_MS, readingStoredFields))
    await waitingForPassword
    // Stop if the user did not want to wait, and has signed in offline meanwhile.
    if (!isLatestSignIn()) return
    if (storedFields && !session.user().token) storeUser({ ...reply, ...storedFields })

    // The user may have opened another page meanwhile, such as the registration. `page.relaunch` waits until the user
    // has left that page.
    if (keepsPages) page?.back()
    else (page?.ref.alive ? page : pages).relaunch(HOME_ROUTE)
    setTimeout(() => bus.emit('onlineSessionStarted'), 500)
  },

  finishSignOut() {
    if (storage.get(SIGN_OUT_STARTED_KEY)) closeSession()
  },

  pagesBelongToOther(routes) {
    const owner = sessionStorage.getItem(PAGE_OWNER_KEY) ?? ''
    // Pages of a user who has signed out in another window must close. A window that shows only the sign-in page must
    // reload when a user has signed in in another window.
    return owner !== signedInUserId() && (owner ? !routes.every(isPublicRoute) : routes.join() === SIGN_IN_ROUTE)
  },

  onFreshStart() {
    markPageOwner()
    if (isAccessTokenValid()) sessionStorage.removeItem(LOCKED_KEY)
    else lock()
  },

  async signInWithToken() {
    if (!isAccessTokenValid()) {
      // Lock the app if only the sign-in page is open. If there are pages below it, the user is only renewing their
      // session.
      if (pages.stack.length === 1) lock()
      return false
    }
    await chooseMode()
    pages.relaunch(HOME_ROUTE)
    return true
  },

  async onAppRestored() {
    markPageOwner()
    if (!isAccessTokenValid()) return
    // Check the network again only on the home page. An open form stays in the mode in which it was opened.
    if (pages.stack.length === 1 && pages.stack[0]!.route === HOME_ROUTE) await chooseMode()
    else if (session.mode === 'online') hazardData.fetchInBackground()
  },

  isOpen: () => session.mode === 'offline' || (session.mode === 'online' && !!accessToken()),

  canGoOnline: isAccessTokenValid,

  async switchTo(mode) {
    if (session.mode === mode || session.mode === 'out') return
    setMode(mode === 'online' ? 1 : 2)
    if (mode === 'online') {
      hazardData.fetchInBackground()
      bus.emit('onlineSessionStarted')
    } else {
      bus.emit('onlineSessionEnded')
      if (!hasDictionaries()) await loadShippedDictionaries()
    }
    bus.emit('sessionMode', mode)
  },

  async signInOffline(account, password) {
    const { findLocalUser } = await import('./localUser')
    const isLatestSignIn = session.createLatestSignInCheck()
    const user = await findLocalUser(account, password)
    if (!user || !isLatestSignIn()) return false
    // Delete the previous user's token, which would sign that user in at the next start.
    if (String(storage.get('user_id')) !== String(user.user_id)) {
      storage.set('access_token', '')
      storage.remove(REFRESH_TOKEN_KEY)
    }
    // Pages read the signed-in user from these keys, too.
    for (const key of ['user_id', 'role_name', 'account', 'user_name']) storage.set(key, user[key])
    setMode(2)
    markSignIn()
    storeUser(user)
    if (!hasDictionaries()) await withTimeout(HAZARD_TIMEOUT_MS, loadShippedDictionaries())
    pages.relaunch(HOME_ROUTE)
    return true
  },

  async waitForHazardUser(timeout = HAZARD_TIMEOUT_MS) {
    if (session.mode !== 'online' || session.user().token) return
    void hazardData.fetchAll()
    await withTimeout(timeout, hazardData.waitForUser())
  },

  async ensureHazardData() {
    if (session.mode !== 'online') return hasDictionaries()
    if (session.user().token && hasDictionaries()) return true
    return (await withTimeout(HAZARD_TIMEOUT_MS, hazardData.fetchAll())) ?? false
  },

  async signOut(confirmLocalSignOut) {
    if (session.mode === 'online') {
      markSignOutStarted()
      const response = await withTimeout(SIGN_OUT_TIMEOUT_MS, userLogin.loginout(session.trainingCredentials()))
      // If the access token is missing, the server has already ended the session. Then it refuses the sign-out, but
      // this doesn't matter.
      if (!response?.success && accessToken()) {
        messages.toast(response?.message ?? '退出登录失败!', { at: 'bottom' })
        if (!(await confirmLocalSignOut?.())) return storage.remove(SIGN_OUT_STARTED_KEY)
      }
    }
    closeSession()
    pages.relaunch(SIGN_IN_ROUTE)
  },

  async closeAfterPasswordChange(account, newHash) {
    closeSession({ keepsInput: true })
    void import('./localUser').then(({ replacePassword }) => replacePassword(account, newHash)).catch(() => undefined)
    storage.remove('userflag')
    await secret.remove()
  },
}

function markSignOutStarted(): void {
  try {
    storage.set(SIGN_OUT_STARTED_KEY, 1)
  } catch {
    // Storage is full. The sign-out continues without this mark.
  }
}

/**
 * Closes the session and clears the data of the user, because another user may use the phone next. `keepsInput`: the
 * unfinished input stays for the next sign-in of this user, as after an expired session. Other users can't see it.
 */
function closeSession({ keepsInput = false } = {}): void {
  // Clear the unfinished input before the user id, which is part of its keys.
  void clearUnfinishedInput(keepsInput ? [] : [session.userId(), String(storage.get('user_id'))])
  // Clear these values before `setMode` stores the mode. If the phone's storage is full, this makes room for the mode.
  for (const key of ['userInfo', 'access_token']) storage.set(key, '')
  setMode('')
  markPageOwner()
  for (const key of [SIGN_OUT_STARTED_KEY, REFRESH_TOKEN_KEY, ...PAYMENT_CODE_KEYS]) storage.remove(key)
  for (const key of WEB_PAGE_KEYS) localStorage.removeItem(key)
  void import('./temporaryFiles').then(({ clearTemporaryFiles }) => clearTemporaryFiles())
  bus.emit('onlineSessionEnded')
}
