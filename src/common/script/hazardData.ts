/* Fetches what the hazard side knows about the signed-in user: their hazard record, the name of their region, and the
   dictionaries. `session.ts` starts this at a sign-in, and waits for it only for a short time. */
import type { UserInfo } from '@/common/types'
import { messages } from '@/platform/messages'
import { isStorageFull, STORAGE_FULL_MESSAGE } from '@/platform/storage'
import { hasServerDictionaries, storeDictionaries } from './dictionary'
import { toHazardUser, userLogin } from './userLogin'

/** The part of the session that the hazard data is read from and stored in. */
interface SessionData {
  accessToken(): string
  user(): UserInfo
  storeUser(user: UserInfo): void
}

function reportStorageFull(error: unknown): false {
  if (!isStorageFull(error)) throw error
  messages.toast(STORAGE_FULL_MESSAGE)
  return false
}

export function createHazardDataFetcher({ accessToken, user, storeUser }: SessionData) {
  /**
   * The run of `fetchAll` that is in progress. `storingUser` ends when the user's hazard record is stored, or did not
   * arrive. `storingAll` also includes the name of the region and the dictionaries.
   */
  let pendingFetch: { token: string; storingUser: Promise<unknown>; storingAll: Promise<boolean> } | undefined

  async function fetchUser(account: string): Promise<UserInfo | undefined> {
    // The access token proves the user's identity to the hazard side. Any other value could be forged.
    const token = (await userLogin.getTokenMD5('', accessToken()))?.data
    const userRecord = token && (await userLogin.getinfo(token))?.data
    if (!userRecord) return undefined
    return { ...toHazardUser(userRecord, account, token), wkt: userRecord.wkt, areaExtend: userRecord.areaExtend }
  }

  /**
   * Fetches the hazard data and stores it. Resolves with `false` if the hazard record or the dictionaries did not arrive
   * or could not be stored. Calls with the same access token share one run. `fetchingUser`: a running `fetchUser`.
   */
  function fetchAll(fetchingUser?: Promise<UserInfo | undefined>): Promise<boolean> {
    const accessTokenAtStart = accessToken()
    if (!accessTokenAtStart) return Promise.resolve(false)
    if (pendingFetch?.token === accessTokenAtStart) return pendingFetch.storingAll
    const isSameSession = () => accessToken() === accessTokenAtStart

    async function storeHazardRecord() {
      const { token, account } = user()
      const hazardUser = token ? undefined : await (fetchingUser ?? fetchUser(account))
      if (hazardUser && isSameSession()) storeUser({ ...user(), ...hazardUser })
    }
    const storingUser = storeHazardRecord().catch(reportStorageFull)

    async function storeRegionAndDictionaries() {
      await storingUser
      if (!isSameSession()) return false
      const { token, xzqhcode, xzqhname } = user()
      if (!token) return false
      const [region, dictionaries] = await Promise.all([
        xzqhcode && !xzqhname ? userLogin.getXZQHName(xzqhcode, token) : undefined,
        userLogin.getDataItem(token),
      ])
      if (!isSameSession()) return false
      const name = region?.data?.[0]?.F_AreaName
      if (name) storeUser({ ...user(), xzqhname: name })
      return storeDictionaries(dictionaries?.data)
    }
    const storingAll = storeRegionAndDictionaries()
      .catch(reportStorageFull)
      .finally(() => {
        if (pendingFetch?.storingAll === storingAll) pendingFetch = undefined
      })

    pendingFetch = { token: accessTokenAtStart, storingUser, storingAll }
    return storingAll
  }

  return {
    fetchUser,
    fetchAll,
    /**
     * Fetches the hazard data that is still missing after a sign-in. The app doesn't wait for it, and uses the
     * dictionaries of the shipped database meanwhile.
     */
    fetchInBackground() {
      if (!user().token || !hasServerDictionaries()) void fetchAll()
    },
    /** Resolves when the running `fetchAll` has stored the user's hazard record, or has failed to get it. */
    waitForUser: () => Promise.resolve(pendingFetch?.storingUser),
  }
}
