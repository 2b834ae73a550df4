// Reads and writes the session in the cookies, which the desktop shares with the web products.

import { randomInt } from "node:crypto"
import {
  type Cookie,
  decodeCookie,
  readSharedSession,
  sharedSessionCookies
} from "#desktop/workbench/sign-in/cookie-format.ts"
import type { SharedSession } from "#desktop/workbench/sign-in/session.ts"

/** The part of Electron's `Cookies` that is used here. */
export interface CookieStore {
  get(filter: { url: string }): Promise<Cookie[]>
  set(details: Electron.CookiesSetDetails): Promise<void>
  remove(url: string, name: string): Promise<void>
  flushStore(): Promise<void>
}

interface CookieSettings {
  cookieName: string
  cookieURL: string
  /**
   * If undefined, the cookies are set without a domain, and so belong only to the host of
   * `cookieURL`.
   */
  cookieDomain: string | undefined
}

export type SharedCookies = ReturnType<typeof createSharedCookies>

const LIFETIME_SECONDS = 365 * 86_400

export function createSharedCookies(store: CookieStore, settings: CookieSettings) {
  const { cookieName, cookieURL: url, cookieDomain: domain } = settings
  // Shares the prefix of the session's cookies, so `clear` removes the lease too. `holdsSession`
  // excludes it, so that writing a session keeps the lease, and a change of the lease doesn't
  // count as a change of the session.
  const leaseName = `${cookieName}.refresh-lock`
  // The dot keeps out other cookies whose names merely start alike: for N, it accepts N.meta but
  // not N2.
  const isShared = (name: string) => name === cookieName || name.startsWith(`${cookieName}.`)
  const holdsSession = (name: string) => isShared(name) && name !== leaseName

  const set = (cookie: Cookie, expirationDate: number) =>
    store.set({ ...cookie, url, ...(domain && { domain }), path: "/", secure: true, sameSite: "lax", expirationDate })

  async function removeAll(matches: (name: string) => boolean) {
    const names = (await store.get({ url })).map(({ name }) => name).filter(matches)
    await Promise.all(names.map((name) => store.remove(url, name)))
    await store.flushStore()
  }

  return {
    holdsSession,
    /** Returns undefined if the user is signed out. Rejects if the cookies can't be read. */
    read: async () => readSharedSession(await store.get({ url }), cookieName),

    async write(session: SharedSession) {
      const now = Date.now()
      // A new revision for each write gives the pieces new names, so they don't overwrite those
      // that the current meta cookie refers to.
      const cookies = sharedSessionCookies(session, cookieName, `${now.toString(36)}-desktop-${randomSuffix()}`, now)
      // One after another, in the given order: if writing stops before the meta cookie, the old
      // revision is still complete and readable.
      for (const cookie of cookies) await set(cookie, Math.floor(now / 1000) + LIFETIME_SECONDS)
      // Removes old revisions and leftover legacy names last. If a session grows from one piece to
      // two, the old NAME would otherwise hide the new NAME.0 and NAME.1 from readers of the
      // legacy copy.
      await removeAll((name) => holdsSession(name) && !cookies.some((cookie) => cookie.name === name))
    },

    clear: () => removeAll(isShared),
    /** Writes the cookies to disk. Otherwise, this happens only every 30 seconds. */
    flush: () => store.flushStore(),

    lease: {
      async read() {
        const cookie = (await store.get({ url })).find(({ name }) => name === leaseName)
        return cookie && decodeCookie(cookie.value)
      },
      // Takes milliseconds, but cookies expire in seconds: 5000 becomes 5. Unlike `write` for
      // sessions, it doesn't flush.
      write: (text: string, expiresAtMs: number) =>
        set({ name: leaseName, value: encodeURIComponent(text) }, expiresAtMs / 1000),
      remove: () => store.remove(url, leaseName)
    }
  }
}

/**
 * Six characters from 0-9 and a-z, which keep revisions apart that are written in the same
 * millisecond.
 */
export const randomSuffix = () => Array.from({ length: 6 }, () => randomInt(36).toString(36)).join("")
