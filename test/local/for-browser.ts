// The local services for tests that run in the browser, with a relay in front of their WebSocket. Their client is
// renderer/test/latex/service.ts.

import { mkdtempSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { Effect } from "effect"
import { listen } from "#desktop/local/http/server.ts"
import { listenForEditors } from "#desktop/local/latex/shared-text/server.ts"
import { localRoutes } from "#desktop/local/routes.ts"
import { openServices } from "#desktop/local/services.ts"
import { startRelay } from "#test/stand-in/relay.ts"

/**
 * Starts the local services with an HTTP server and an editor server on a temporary directory, and
 * returns actions that control them. Requests go straight to the HTTP server, while the returned
 * `url` leads editors through the relay. Both servers check tokens with the same `authenticate`.
 * The scope owns all this and calls `stop` when it closes.
 */
export const latexBackend = Effect.fn("latexBackend")(function* () {
  let token = "first"
  // Reads the variable at each call, so a changed token counts from the next check without a
  // restart.
  const authenticate = (given: string) => (given === token ? "user-1" : undefined)
  const { directory, services, http, editors } = yield* Effect.acquireRelease(
    Effect.promise(() => start(authenticate)),
    ({ stop }) => Effect.promise(stop)
  )
  const relay = yield* startRelay(() => editors.url)

  async function request(method: string, path: string, payload?: { upload?: { path: string; text: string } }) {
    const form = new FormData()
    form.set("file", new File([payload?.upload?.text ?? ""], "any"))
    form.set("path", payload?.upload?.path ?? "")
    // An upload goes out as a form and another payload as JSON. Without a payload the body must be
    // null, since `fetch` rejects a GET request that has one.
    const body = payload?.upload ? form : payload ? JSON.stringify(payload) : null
    const answer = await fetch(http.url + encodeURI(path), {
      method,
      body,
      headers: { authorization: `Bearer ${token}` }
    })
    // Only status 507 is told apart; each other error status becomes "service".
    return answer.ok
      ? { ok: true, value: await answer.json() }
      : { ok: false, code: answer.status === 507 ? "disk-full" : "service" }
  }

  const actions = {
    request,
    token: () => token,
    // "first" becomes "first+", then "first++". The old value is refused from then on, and `token`
    // returns the new one.
    expireToken: () => (token += "+"),
    directURL: () => editors.url,
    openSockets: () => relay.requests.filter(({ isOpen }) => isOpen).length,
    cut: relay.cut,
    mend: relay.mend,
    // SQLite doesn't lower this limit below the present size of the database. A limit of 1 thus
    // keeps the existing pages but makes a write fail once it needs a new one.
    fillDisk: (isFull: boolean) => services.database.get(`PRAGMA max_page_count = ${isFull ? 1 : 1_000_000}`)
  }
  return { url: relay.url.replace("http", "ws"), directory, actions }
})

async function start(authenticate: (token: string) => string | undefined) {
  const directory = mkdtempSync(join(tmpdir(), "论文-"))
  const services = openServices(directory)
  const http = await listen({ port: 0, routes: localRoutes(services), authenticate })
  const editors = await listenForEditors({ port: 0, texts: services.latex.texts, authenticate })
  async function stop() {
    // The order matters: the servers use the services, and the services use the directory, so each
    // closes before what it depends on.
    await Promise.all([http.close(), editors.close()])
    await services.close()
    rmSync(directory, { recursive: true, force: true, maxRetries: 5 })
  }
  return { directory, services, http, editors, stop }
}
