// Shares one window between all tests of a file, because starting a window takes longer than most tests.

import { readdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { afterAll, onTestFailed } from "vitest"
import { type Desk, type DeskOptions, type Files, openDesk, writeFiles } from "#test/desk.ts"

/** Opens the thing for the first test that asks. Later tests get the same one, after `renew` has reset it. */
export function share<Thing extends AsyncDisposable>(
  open: () => Promise<Thing>,
  renew: (thing: Thing) => Promise<void> = async () => {}
) {
  let thing: Thing | undefined
  async function close() {
    const closing = thing
    thing = undefined
    await closing?.[Symbol.asyncDispose]()
  }
  afterAll(close)

  return async () => {
    // A failed test closes the window, so that its state can't affect the next test or its own retry.
    onTestFailed(close)
    if (thing) await renew(thing)
    return (thing ??= await open())
  }
}

/**
 * Each test gets a new draft in a folder with only its own files. Panels and settings stay as the previous test has
 * left them, so tests that change the project or account must come last.
 */
export function shareDesk({ switches = [], ...options }: Omit<DeskOptions, "files"> = {}) {
  // Drawing animations without a graphics card takes a seventh of the tests' time. The tests in test/app/day run with
  // animations.
  const calm = [...switches, "--force-prefers-reduced-motion"]
  const shared = share(() => openDesk({ ...options, switches: calm }), clear)
  return async (files: Files = {}) => {
    const desk = await shared()
    writeFiles(desk.project, files)
    return desk
  }
}

async function clear({ app, page, client, model, project }: Desk) {
  await page.unrouteAll()
  const { origin } = new URL(page.url())
  for (const other of app.context.pages())
    if (other !== page && other.url().startsWith(`${origin}/`))
      await Promise.all([
        other.waitForEvent("close"),
        other.evaluate(`void setTimeout(api.runDesktopMenuAction, 0, "window.close")`)
      ])

  const tabs = page.locator('[data-slot="titlebar-tab-slot"]')
  const earlier = await tabs.evaluateAll((all) => all.map((tab) => tab.getAttribute("data-key")))
  for (const key of earlier) {
    const tab = page.locator(`[data-slot="titlebar-tab-slot"][data-key="${key}"]`)
    await tab.click({ button: "middle" })
    await tab.waitFor({ state: "detached" })
  }
  // Closing the last tab has opened a new draft.
  await tabs.waitFor()
  for (const { id: sessionID } of (await client.session.list()).data) await client.session.delete({ sessionID })
  for (const name of readdirSync(project)) rmSync(join(project, name), { recursive: true })

  model.forget()
  for (const list of [app.requests, app.errors, app.complaints]) list.length = 0
}
