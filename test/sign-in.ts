// Signs the app in: either a running one through its start button's request, or by preparing its folder before the
// first start.

import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { LOCAL_BACKEND } from "#common/product.ts"
import { QuorvelClient } from "#desktop/cloud/client.ts"
import { createTokens } from "#desktop/local/account.ts"
import { openKey } from "#desktop/local/storage/key.ts"
import { initializeOldLayoutEligibility } from "#desktop/shell/application/first-launch.ts"
import { accountStorage, AUTH_FOLDER } from "#desktop/shell/storage/account/layout.ts"
import { closeStores, getStore, SETTINGS_STORE } from "#desktop/shell/storage/store/store.ts"
import { ask } from "#test/app/shell/bridge.ts"
import type { Cloud } from "#test/cloud/cloud.ts"
import type { AppWindow } from "#test/window.ts"

/** With a cloud, it fills in the hosted form. Resolves when the page has been reloaded for the account. */
export async function signIn(app: AppWindow, cloud?: Cloud, userID = "user-1") {
  await app.page.waitForFunction(() => "api" in globalThis)
  await untilReloaded(app, async () => {
    const [answer] = await Promise.all([ask(app.page, "quorvel.login"), cloud && fillIn(app, cloud, userID)])
    if (!answer.ok) throw new Error(`The sign-in has failed with "${answer.code}":\n${app.output().slice(-2000)}`)
  })
}

/**
 * Stores the tokens of an earlier sign-in to the local services, which saves a server start and a page load. `upgraded`
 * makes the folder look like that of an earlier version.
 */
export async function signInBeforehand(userData: string, { upgraded = false } = {}) {
  mkdirSync(userData, { recursive: true })
  if (!upgraded) initializeOldLayoutEligibility(getStore(SETTINGS_STORE, userData), userData)
  closeStores(userData)
  const { user, access_token, refresh_token } = createTokens(openKey(join(userData, "local"))).issue()
  const client = new QuorvelClient({ backend: LOCAL_BACKEND, managed: true, directory: join(userData, AUTH_FOLDER) })
  await client.adopt({ account: user.id, userID: user.id, access: access_token, refresh: refresh_token })
  mkdirSync(accountStorage(userData, { backend: LOCAL_BACKEND, userID: user.id }).root, { recursive: true })
}

/** Runs a change of the account, and waits until the page has been reloaded for it. */
export async function untilReloaded({ page }: AppWindow, change: () => Promise<unknown>) {
  await page.evaluate("globalThis.isStale = true")
  await change().catch((error: unknown) => {
    // A page that writes to its stores during the change reloads itself before it gets the answer.
    if (!String(error).includes("context was destroyed")) throw error
  })
  await page.waitForFunction(() => "api" in globalThis && !("isStale" in globalThis), undefined, { timeout: 60_000 })
}

async function fillIn(app: AppWindow, cloud: Cloud, userID: string) {
  const form = await app.pageAt(new RegExp(`^${cloud.url}/$`))
  await form.getByLabel("账号").fill(userID)
  await form.getByRole("button", { name: "登录" }).click()
}
