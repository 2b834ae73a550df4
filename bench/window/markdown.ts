// What a delta costs the markdown view, alone in a page.

import { join } from "node:path"
import { Effect } from "effect"
import { chromium } from "playwright-core"
import { createServer } from "vite"
import { findBrowser, noBrowser } from "#desktop/host/machine.ts"
import type { Side } from "../side.ts"

const root = join(import.meta.dirname, "../..")

/** In milliseconds, after so many sections of 700 bytes with a formula each. */
export const deltaAfter = (sections: number): Side =>
  Effect.gen(function* () {
    const executablePath = findBrowser() ?? (yield* Effect.die(noBrowser))
    const pages = yield* closing(() => createServer({ configFile: join(root, "vite.config.ts"), logLevel: "error" }))
    const browser = yield* closing(() => chromium.launch({ executablePath }))
    const page = yield* Effect.promise(async () => {
      const address = `${(await pages.listen()).resolvedUrls?.local[0]}empty`
      const page = await browser.newPage()
      await page.route(address, (route) => route.fulfill({ contentType: "text/html", body: "<!doctype html>" }))
      await page.goto(address)
      return page
    })
    const measure = `import("/test/streamed-answer.tsx").then(({ measureDelta }) => measureDelta(${sections}))`
    return Effect.promise(() => page.evaluate<number>(measure))
  })

const closing = <Resource extends { close(): Promise<void> }>(open: () => Promise<Resource>) =>
  Effect.acquireRelease(Effect.promise(open), (resource) => Effect.promise(() => resource.close()))
