// A share service on loopback that stores the conversations that it receives.

import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { json } from "node:stream/consumers"
import { Effect } from "effect"
import type { ShareItem } from "#server/session/share/item.ts"

export const startShareService = Effect.gen(function* () {
  /** The latest records of each conversation, by its identifier. */
  const copies = new Map<string, Map<string, ShareItem>>()
  const requests: { readonly method: string; readonly keys: readonly string[] }[] = []
  // Shared with the test: while `isBroken` is true, requests are still recorded but get a 503.
  const state = { isBroken: false }
  let count = 0

  const server = createServer(async (request, response) => {
    const { method = "", url = "", headers } = request
    // A body is parsed only for POST, PUT and PATCH with a content type, because `json` fails on
    // an empty one. It is read before any refusal, so `requests` also has the keys of refused
    // calls.
    const { items = [] } = method.startsWith("P") && headers["content-type"] ? ((await json(request)) as Sent) : {}
    requests.push({ method, keys: items.map(keyOf) })
    const answer = (status: number, body = {}) => response.writeHead(status).end(JSON.stringify(body))
    if (state.isBroken) return answer(503)
    if (method === "POST" && url === "/team/share") {
      const id = `s${++count}`
      copies.set(id, new Map())
      return answer(200, { id, secret: `secret-${id}`, url: `https://share.test/${id}` })
    }
    // `/team/share/s1` gives `s1`, whose secret is `secret-s1`. An unknown or deleted conversation
    // gets 404 before its secret is looked at.
    const id = url.slice("/team/share/".length)
    const copy = copies.get(id)
    if (copy === undefined) return answer(404)
    if (headers.authorization !== `Bearer secret-${id}`) return answer(401)
    if (method === "DELETE") copies.delete(id)
    // PUT replaces the whole copy. Without this step, as for POST, records are merged by key and a
    // newer one takes the place of the older.
    if (method === "PUT") copy.clear()
    for (const item of items) copy.set(keyOf(item), item)
    return answer(200)
  })
  yield* Effect.acquireRelease(
    Effect.promise(() => once(server.listen(0, "127.0.0.1"), "listening")),
    () => Effect.sync(() => server.close().closeAllConnections())
  )
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/team/`
  return { url, copies, requests, state }
})

interface Sent {
  readonly items?: readonly ShareItem[]
}

/**
 * Messages and parts are kept one per identifier. Of another type a conversation has a single
 * record, the latest.
 */
const keyOf = ({ type, data }: ShareItem) => (type === "message" || type === "part" ? data.id : type)
