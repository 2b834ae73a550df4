// One window for all tests of a file. Starting one takes more of the computer than most tests do.

import { readdirSync, rmSync } from "node:fs"
import { join } from "node:path"
import { afterAll, onTestFailed } from "vitest"
import { type Desk, type DeskOptions, type Files, openDesk, writeFiles } from "#test/desk.ts"

/** Opened for the first test that asks. Each later one gets the same, after `renew` has made it ready. */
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
    // What has gone wrong must not reach the next test, nor the next try of this one.
    onTestFailed(close)
    if (thing) await renew(thing)
    return (thing ??= await open())
  }
}

/**
 * Each test finds a new draft in a folder with its own files. Panels and settings are as the one before has left them, and
 * one that leaves for another project or account comes last.
 */
export function shareDesk({ switches = [], ...options }: Omit<DeskOptions, "files"> = {}) {
  // Drawing what turns and fades without a graphics card takes a seventh of all the time. The day's tests have it drawn.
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
  // The last one has left a new draft in its place.
  await tabs.waitFor()
  for (const { id: sessionID } of (await client.session.list()).data) await client.session.delete({ sessionID })
  for (const name of readdirSync(project)) rmSync(join(project, name), { recursive: true })

  model.forget()
  for (const list of [app.requests, app.errors, app.complaints]) list.length = 0
}
