// The delay of events to all clients.

import { once } from "node:events"
import { connect, type Socket } from "node:net"
import { Effect } from "effect"
import type { Side } from "#bench/side.ts"
import { startServer, type TestServer } from "#test/server.ts"

/** The time from renaming a conversation until the last client has the event. */
export const eventToLast = (program: string, count: number): Side =>
  Effect.gen(function* () {
    // No prompt is sent in this benchmark, so the address of the model only fills the option.
    const server = yield* startServer({ program, model: "http://127.0.0.1:9" })
    // The clients connect once, before the first measurement, and serve all runs. They are closed
    // with the scope.
    const clients = yield* Effect.acquireRelease(
      Effect.promise(() => Promise.all(Array.from({ length: count }, () => listen(server)))),
      (clients) => Effect.sync(() => clients.forEach((client) => client.destroy()))
    )
    const session = yield* Effect.promise(() => server.session())
    let name = 0
    return Effect.promise(async () => {
      // The dot marks the end of the number. Without it, "title-1" would also be found in
      // "title-10".
      const title = `title-${name++}.`
      // The clients must listen before the request is sent, since the event can arrive before the
      // answer to it.
      const told = Promise.all(clients.map((client) => until(client, title)))
      const start = performance.now()
      await server.request("PATCH", `/session/${session.id}`, { title })
      await told
      return performance.now() - start
    })
  })

async function listen(server: TestServer) {
  const { hostname, port, pathname, search, host } = server.address("/event")
  const client = connect(Number(port), hostname)
  client.write(`GET ${pathname}${search} HTTP/1.1\r\nhost: ${host}\r\n\r\n`)
  // The first bytes show that the server has answered this client, so it doesn't count as
  // connected too early.
  await once(client, "data")
  return client
}

const until = (client: Socket, text: string) =>
  new Promise<void>((found) => {
    const look = (bytes: Buffer) => {
      if (!bytes.includes(text)) return
      // The sockets are used again in the next run, so a listener that stayed would search all
      // later data too.
      client.off("data", look)
      found()
    }
    client.on("data", look)
  })
