// Signs a running app in, by the call that its start button makes.

import { ask } from "./app/shell/bridge.ts"
import type { Cloud } from "./cloud/cloud.ts"
import type { AppWindow } from "./window.ts"

/** With a cloud, it fills in the hosted form. Settles when the page has been loaded again for the account. */
export async function signIn(app: AppWindow, cloud?: Cloud, userID = "user-1") {
  await app.page.waitForFunction(() => "api" in globalThis)
  await untilReloaded(app, async () => {
    const [answer] = await Promise.all([ask(app.page, "quorvel.login"), cloud && fillIn(app, cloud, userID)])
    if (!answer.ok) throw new Error(`The sign-in has failed with "${answer.code}":\n${app.output().slice(-2000)}`)
  })
}

/** For whatever changes the account. */
export async function untilReloaded({ page }: AppWindow, change: () => Promise<unknown>) {
  await page.evaluate("globalThis.isStale = true")
  await change().catch((error: unknown) => {
    // A page that writes to its stores during the switch loads itself again, before it has got its answer.
    if (!String(error).includes("context was destroyed")) throw error
  })
  await page.waitForFunction(() => "api" in globalThis && !("isStale" in globalThis), undefined, { timeout: 60_000 })
}

async function fillIn(app: AppWindow, cloud: Cloud, userID: string) {
  const form = await app.pageAt(new RegExp(`^${cloud.url}/$`))
  await form.getByLabel("账号").fill(userID)
  await form.getByRole("button", { name: "登录" }).click()
}
