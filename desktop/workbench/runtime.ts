// What the product's operations work with: the cloud client, the products' partition and the sign-in.

import { app, type BrowserWindow, net, powerMonitor, session } from "electron"
import type { AccountScope, DesktopAccount } from "#common/bridge/account.ts"
import { type Environment, productSettings } from "#common/product.ts"
import { QuorvelClient } from "#desktop/cloud/client.ts"
import { withLocalServices } from "#desktop/cloud/local-name.ts"
import { settings } from "#desktop/cloud/settings.ts"
import { askBeforeDownloadsReplace } from "#desktop/shell/files/save.ts"
import { logFailure, write } from "#desktop/shell/log/log.ts"
import { within } from "#desktop/shell/within.ts"
import { registerDesktopActivity } from "#desktop/workbench/activity/foreground.ts"
import { createAccountPages } from "#desktop/workbench/pages.ts"
import { type AccountSwitch, createAccountAdoption } from "#desktop/workbench/sign-in/adoption.ts"
import { createSharedCookies, type SharedCookies } from "#desktop/workbench/sign-in/cookies.ts"
import { createSignInService } from "#desktop/workbench/sign-in/service.ts"
import type { SharedSession } from "#desktop/workbench/sign-in/session.ts"
import { createSignInSync } from "#desktop/workbench/sign-in/sync.ts"
import { watchSignIn } from "#desktop/workbench/sign-in/watch.ts"
import { createDesktopTransport } from "#desktop/workbench/transport.ts"

export type DesktopRuntime = ReturnType<typeof createDesktopRuntime>

interface RuntimeInput {
  accounts: AccountSwitch & { keepUnsaved(title: string, text: string): void }
  windows: () => BrowserWindow[]
  /** Absent with a cloud. */
  local: { signIn(): Promise<SharedSession> } | undefined
}

const COOKIE_NAMES = { production: "supabase.auth.token", test: "supabase.test_auth.token" }
const CLOSE_WAIT_MS = 3000

/** The app must be ready, and the environment complete. */
export function createDesktopRuntime({ accounts, windows, local }: RuntimeInput) {
  const environment: Environment = process.env["RZ_DESKTOP_ENV"] === "production" ? "production" : "test"
  if (environment === "production" && !process.env["RZ_BACKEND_URL"]) throw new Error("RZ_BACKEND_URL is required")
  const products = productSettings(process.env)
  const client = createClient()
  const service = createSignInService({ ...client.config, send: client.send })
  // A partition of their own keeps the local services' tokens from a cloud, and a cloud's from them.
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
  const prepared = local && restoreCookies(cookies, client).catch(logFailure("auth", "failed to restore the cookies"))
  const sync = createSignInSync({ cookies, adoption, refresh: service.refresh, prepared })
  const recordForeground = registerDesktopActivity({
    userID: () => adoption.current()?.userID,
    post: (path, payload, userID) => client.request("POST", path, { payload, userID }),
    isMainWindow: (window) => windows().includes(window)
  })

  const watch = watchSignIn({ sync, isBusy: () => isBusy })
  const onCookie = (_: unknown, { name }: Electron.Cookie) => cookies.holdsSession(name) && watch.cookiesChanged()
  // The local services have no pages that could change a cookie.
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
      // Also a switch that has failed early has started the server again.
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
    /** Whatever shows a page of the account adds the step that saves and closes it. One that fails stops the switch. */
    beforeSwitch,
    /** While the user signs in or out. */
    isBusy: () => isBusy,
    /** The window's page is another account's, and about to be loaded again. */
    isStale: pages.isStale,
    /** Nothing in the background looks at the sign-in meanwhile, and the page gets its answer before it is loaded again. */
    async whileBusy<Value>(work: () => Promise<Value>) {
      isBusy = true
      try {
        return await work()
      } finally {
        isBusy = false
        setImmediate(pages.reloadStale)
      }
    },
    /** A refresh that is under way has spent its token, so it is given time to store the new one. */
    close: () => within(CLOSE_WAIT_MS, sync.settled())
  }
}

function createClient() {
  const transport = createDesktopTransport({
    systemFetch: (input, init) => net.fetch(input instanceof URL ? input.href : input, init),
    log: (event) => write("network", "quorvel request", event, "debug")
  })
  return new QuorvelClient({ ...settings(), fetch: withLocalServices(transport) })
}

/** Locally no product can sign her out, so cookies that are missing were lost, as with a new browser profile. */
async function restoreCookies(cookies: SharedCookies, client: QuorvelClient) {
  const saved = await client.load().catch(() => undefined)
  if (saved && !(await cookies.read()))
    await cookies.write({ access_token: saved.access, refresh_token: saved.refresh })
}

function openPartition(name: string) {
  const partition = session.fromPartition(`persist:quorvel-products-${name}`)
  partition.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
  partition.setPermissionCheckHandler(() => false)
  askBeforeDownloadsReplace(partition)
  return partition
}
