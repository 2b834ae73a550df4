// An empty page that can import the modules of the pages, for benchmarks without the rest of the application.

import { join } from "node:path"
import { Effect } from "effect"
import { chromium } from "playwright-core"
import { createServer } from "vite"
import { findBrowser, noBrowserMessage } from "#desktop/host/machine.ts"

const root = join(import.meta.dirname, "../..")

/**
 * The server and the browser belong to the scope of the caller. When it closes, they are closed in
 * reverse order, the browser first.
 */
export const emptyPage = Effect.gen(function* () {
  const executablePath = findBrowser() ?? (yield* Effect.die(noBrowserMessage))
  const pages = yield* acquireClosable(() =>
    createServer({ configFile: join(root, "vite.config.ts"), logLevel: "error" })
  )
  const browser = yield* acquireClosable(() => chromium.launch({ executablePath }))
  return yield* Effect.promise(async () => {
    // The address is known only once the server listens, because the port is settled then.
    const address = `${(await pages.listen()).resolvedUrls?.local[0]}empty`
    const page = await browser.newPage()
    // The route supplies an empty document under the server's own origin, so a script in the page
    // can import modules by paths such as "/test/streamed-answer.tsx".
    await page.route(address, (route) => route.fulfill({ contentType: "text/html", body: "<!doctype html>" }))
    await page.goto(address)
    return page
  })
})

const acquireClosable = <Resource extends { close(): Promise<void> }>(open: () => Promise<Resource>) =>
  Effect.acquireRelease(Effect.promise(open), (resource) => Effect.promise(() => resource.close()))
