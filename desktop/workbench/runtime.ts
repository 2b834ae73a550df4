// Creates what the operations need: the cloud client, the session of the web products, and the sign-in.

import { app, type BrowserWindow, net, powerMonitor, session } from "electron"
import type { AccountScope, DesktopAccount } from "#common/bridge/account.ts"
import { type Environment, productSettings } from "#common/product.ts"
import { QuorvelClient } from "#desktop/cloud/client.ts"
import { withLocalServices } from "#desktop/cloud/local-name.ts"
import { settings } from "#desktop/cloud/settings.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import { confirmDownloadOverwrites } from "#desktop/shell/files/dialogs.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import { resolvesWithin } from "#desktop/shell/resolves-within.ts"
import { registerDesktopActivity } from "#desktop/workbench/activity/foreground.ts"
import { confirmAccount } from "#desktop/workbench/run-as-account.ts"
import { type AccountSwitch, createAccountAdoption } from "#desktop/workbench/sign-in/adoption.ts"
import { createSharedCookies, type SharedCookies } from "#desktop/workbench/sign-in/cookies.ts"
import { createSignInService } from "#desktop/workbench/sign-in/service.ts"
import type { SharedSession } from "#desktop/workbench/sign-in/session.ts"
import { createSignInSync, watchSignIn } from "#desktop/workbench/sign-in/sync.ts"
import { createDesktopTransport } from "#desktop/workbench/transport.ts"

export type DesktopRuntime = ReturnType<typeof createDesktopRuntime>

interface RuntimeInput {
  accounts: AccountSwitch & { keepUnsaved(title: string, text: string): void }
  windows: () => BrowserWindow[]
  /** Undefined if a cloud is used. */
  local: { signIn(): Promise<SharedSession> } | undefined
}

const COOKIE_NAMES = { production: "supabase.auth.token", test: "supabase.test_auth.token" }
const CLOSE_WAIT_MS = 3000

/** Must be called after the app is ready and all environment variables are set. */
export function createDesktopRuntime({ accounts, windows, local }: RuntimeInput) {
  const environment: Environment = process.env["RZ_DESKTOP_ENV"] === "production" ? "production" : "test"
  if (environment === "production" && !process.env["RZ_BACKEND_URL"]) throw new Error("RZ_BACKEND_URL is required")
  const products = productSettings(process.env)
  const client = createClient({
    renewRefusedToken: async (access) =>
      (await confirmAccount({ sync: { ensure: () => sync.renewRefused(access) } })) !== null
  })
  const service = createSignInService({ ...client.config, send: client.send })
  // The local services have their own partition, so that tokens are never sent to the wrong service.
  const partition = openPartition(local ? "local" : environment)
  const cookieName = process.env["RZ_AUTH_COOKIE_NAME"] || COOKIE_NAMES[environment]
  const cookies = createSharedCookies(partition.cookies, { ...products, cookieName })

  const pages = createAccountPages(windows)
  const beforeSwitch = new Set<() => Promise<void>>()
  let isBusy = false

  const adoption = createAccountAdoption({
    accounts: { isOpen: accounts.isOpen, changeAccount },
    client,
    profileName: service.profileName,
    broadcast
  })
  const cookiesRestored =
    local && restoreCookies(cookies, client).catch(logFailure("auth", "failed to restore the cookies"))
  const sync = createSignInSync({ cookies, adoption, refresh: service.refresh, cookiesRestored })
  const recordForeground = registerDesktopActivity({
    userID: () => adoption.current()?.userID,
    post: (path, payload, userID) => client.request("POST", path, { payload, userID }),
    isMainWindow: (window) => windows().includes(window)
  })

  const watch = watchSignIn({ sync, isBusy: () => isBusy })
  const onCookie = (_: unknown, { name }: Electron.Cookie) => cookies.holdsSession(name) && watch.cookiesChanged()
  // With the local services, there are no web pages that could change the cookies.
  if (!local) partition.cookies.on("changed", onCookie)
  powerMonitor.on("resume", watch.check)
  app.once("before-quit", () => {
    watch.stop()
    partition.cookies.off("changed", onCookie)
    powerMonitor.off("resume", watch.check)
  })
  watch.check()

  async function changeAccount(identity: AccountScope | null, apply: () => Promise<void>) {
    for (const step of beforeSwitch) await step()
    let hasExpired = false
    try {
      await accounts.changeAccount(identity, () => {
        hasExpired = true
        pages.expire()
        return apply()
      })
    } finally {
      // The server was restarted even if the switch failed early, so pages need its new password.
      if (!hasExpired) pages.expire()
      if (!isBusy) pages.reloadStale()
    }
  }

  function broadcast(account: DesktopAccount | null) {
    pages.broadcast(account)
    if (account) recordForeground()
  }

  return {
    environment,
    products,
    client,
    partition,
    local,
    accounts,
    cookies,
    adoption,
    sync,
    /** Steps that save and close web pages of the account before a switch. If one fails, the switch is cancelled. */
    beforeSwitch,
    /** Whether the user is signing in or out. */
    isBusy: () => isBusy,
    /** Whether the window's page belongs to another account and will be reloaded. */
    isStale: pages.isStale,
    /** Pauses background checks of the sign-in. Pages are reloaded afterwards, when the caller has got its response. */
    async whileBusy<Value>(work: () => Promise<Value>) {
      isBusy = true
      try {
        return await work()
      } finally {
        isBusy = false
        setImmediate(pages.reloadStale)
      }
    },
    /** Waits for a running refresh, which has to store its new token because the old one is no longer valid. */
    close: () => resolvesWithin(CLOSE_WAIT_MS, sync.waitForRun())
  }
}

function createClient(callbacks: Pick<QuorvelClient["config"], "renewRefusedToken">) {
  const transport = createDesktopTransport({
    systemFetch: (input, init) => net.fetch(input instanceof URL ? input.href : input, init),
    log: (event) => write("network", "quorvel request", event, "debug")
  })
  return new QuorvelClient({ ...settings(), ...callbacks, fetch: withLocalServices(transport) })
}

/**
 * With the local services, only the desktop can sign out. So missing cookies were lost, for example with a browser
 * profile.
 */
async function restoreCookies(cookies: SharedCookies, client: QuorvelClient) {
  const saved = await client.load().catch(() => undefined)
  if (saved && !(await cookies.read()))
    await cookies.write({ access_token: saved.access, refresh_token: saved.refresh })
}

function openPartition(name: string) {
  const partition = session.fromPartition(`persist:quorvel-products-${name}`)
  partition.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
  partition.setPermissionCheckHandler(() => false)
  confirmDownloadOverwrites(partition)
  return partition
}

/** Reloads the app's pages after an account switch, because they need the new storage token and server password. */
function createAccountPages(windows: () => BrowserWindow[]) {
  const stale = new Set<BrowserWindow>()

  return {
    /**
     * Marks all pages as outdated. A page that reloads by itself, because its token was refused, is not reloaded again.
     */
    expire() {
      for (const window of windows()) {
        if (stale.has(window)) continue
        stale.add(window)
        const onNavigation = ({ isMainFrame, isSameDocument }: { isMainFrame: boolean; isSameDocument: boolean }) => {
          if (!isMainFrame || isSameDocument) return
          stale.delete(window)
          window.webContents.off("did-start-navigation", onNavigation)
        }
        window.webContents.on("did-start-navigation", onNavigation)
      }
    },

    isStale: (window: BrowserWindow) => stale.has(window),

    reloadStale() {
      for (const window of stale) if (!window.isDestroyed()) window.webContents.reload()
      stale.clear()
    },

    /** Sends the account to all pages, except outdated ones, which still show the data of the last account. */
    broadcast(account: DesktopAccount | null) {
      for (const window of windows()) if (!stale.has(window)) pushEvent(window, "quorvel.subscribeAccount", account)
    }
  }
}
