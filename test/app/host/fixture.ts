import { once } from "node:events"
import { createServer, type RequestListener } from "node:http"
import { join } from "node:path"
import { openWindow, type WindowOptions } from "#test/window.ts"

export const fixtureFolder = join(import.meta.dirname, "fixture")

/** The arguments of a function that runs in the fixture's main process. */
export type Main = typeof Electron.CrossProcessExports & {
  window: Electron.BrowserWindow
  openWindow(): Promise<void>
  folder: string
  /** Collects events, which a later call can read. */
  heard: unknown[]
  /** The modules that refused to be used before the app was ready. */
  refused: string[]
}

export async function openFixture(options: WindowOptions = {}) {
  const app = await openWindow({ app: fixtureFolder, ...options })
  await app.page.waitForLoadState()
  /** Runs a function in the main process. It is sent as text, so it can use only its arguments. */
  const main = <Value, Argument = undefined>(work: (main: Main, argument: Argument) => Value, argument?: Argument) =>
    app.page.evaluate<Awaited<Value>>(
      `fixture.invoke("run", ${JSON.stringify(String(work))}, ${JSON.stringify(argument)})`
    )
  return { ...app, main, heard: () => main(({ heard }) => heard) }
}

export async function startSite(answer: RequestListener) {
  const server = createServer(answer).listen(0, "127.0.0.1")
  await once(server, "listening")
  const address = server.address()
  return {
    server,
    url: `http://127.0.0.1:${typeof address === "object" ? address?.port : ""}`,
    [Symbol.dispose]: () => server.close().closeAllConnections()
  }
}
