// Starting the window, and leaving it open without doing anything, beside an empty one.

import { mkdtempSync, readFileSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { gzipSync } from "node:zlib"
import { Effect } from "effect"
import type { Side } from "#bench/side.ts"
import { processesIn } from "#test/processes.ts"
import { signIn } from "#test/sign-in.ts"
import { type AppWindow, openWindow } from "#test/window.ts"

const root = join(import.meta.dirname, "../..")
export const emptyApp = join(root, "bench/window/empty")

/** Measures one start. The home folder is kept from run to run, and the user is signed in. */
const measureStart = (app: string, measure: (window: AppWindow, begun: number) => Promise<number>): Side =>
  Effect.acquireRelease(
    Effect.sync(() => mkdtempSync(join(tmpdir(), "quorvel-bench-"))),
    (home) => Effect.sync(() => rmSync(home, { recursive: true, force: true, maxRetries: 10 }))
  ).pipe(
    Effect.tap((home) => (app === root ? Effect.promise(() => signInOnce(home)) : Effect.void)),
    Effect.map((home) =>
      Effect.promise(async () => {
        const begun = performance.now()
        await using window = await openWindow({ app, home })
        await window.waitFor(app === root ? '[role="textbox"]:focus' : ":is(input, textarea)")
        const figure = await measure(window, begun)
        // Wait until the page's data is written to the disk.
        await sleep(500)
        return figure
      })
    )
  )

async function signInOnce(home: string) {
  await using window = await openWindow({ home })
  await signIn(window)
  await window.waitFor('[role="textbox"]:focus')
}

/** At least two: one start of the server, and one load of the page. */
export const serversAndPageLoads = measureStart(root, async ({ page, output }) => {
  const loads: string = await page.evaluate(`performance.getEntriesByType("navigation")[0].type`)
  return (output().match(/spawning sidecar/g)?.length ?? 0) + (loads === "reload" ? 2 : 1)
})

export const startUntilKeys = (app = root) => measureStart(app, async (_, begun) => performance.now() - begun)

/**
 * The compressed size in kB of all scripts that are requested before the message box is ready, without those that are
 * preloaded afterwards.
 */
export const firstScripts = (app = root) =>
  measureStart(app, async ({ page }) => {
    const names: string[] = await page.evaluate(`performance
      .getEntriesByType("resource")
      .filter(({ startTime }) => startTime < (performance.getEntriesByName("preload")[0]?.startTime ?? Infinity))
      .map(({ name }) => name)`)
    const scripts = names.map((name) => new URL(name).pathname).filter((path) => path.endsWith(".js"))
    return (
      scripts.reduce((sum, path) => sum + gzipSync(readFileSync(join(root, "dist/renderer", path))).length, 0) / 1000
    )
  })

/** The processor time of all processes together, in percent of one core. */
export const cpuAtRest = (seconds: number, app = root) =>
  measureStart(app, async ({ home }) => {
    await sleep(10_000)
    const before = cpuTimeIn(home)
    await sleep(seconds * 1000)
    return (cpuTimeIn(home) - before) / seconds
  })

/** The processor time so far, in hundredths of a second. */
const cpuTimeIn = (home: string) =>
  processesIn(home).reduce((sum, { fields }) => sum + Number(fields[11]) + Number(fields[12]), 0)
