import { createSocket } from "node:dgram"
import { once } from "node:events"
import { assert, it } from "@effect/vitest"
import { Effect, Logger } from "effect"
import { setupMdns } from "#server/http/mdns.ts"

const loopbackSocket = Effect.promise(async () => {
  const socket = createSocket("udp4").bind(0, "127.0.0.1")
  await once(socket, "listening")
  return socket
})

it.live("publishes a reachable address, and withdraws it once", () =>
  Effect.gen(function* () {
    const neighbour = yield* Effect.acquireRelease(loopbackSocket, (socket) => Effect.sync(() => socket.close()))
    const { port } = neighbour.address()
    const network = { socket: yield* loopbackSocket, bind: false, multicast: false, ip: "127.0.0.1", port }
    const nextAnnouncement = async () => {
      while (true) {
        const [packet]: Buffer[] = await once(neighbour, "message")
        if (packet!.includes("heron")) return packet!
      }
    }
    // A PTR record: its type and class, and then its time to live in seconds.
    const secondsOf = (packet: Buffer) => packet.readUInt32BE(packet.indexOf(Buffer.from([0, 12, 0, 1])) + 4)

    const unpublish = yield* setupMdns({ hostname: "0.0.0.0", mdns: true, mdnsDomain: "heron.local" }, 4777, network)
    const published = yield* Effect.promise(nextAnnouncement)
    assert.isTrue(published.includes("kestrune-4777"))
    assert.isAbove(secondsOf(published), 0)

    const withdrawn = nextAnnouncement()
    yield* Effect.andThen(unpublish, unpublish)
    assert.strictEqual(secondsOf(yield* Effect.promise(() => withdrawn)), 0)
  })
)

it.live.each(["127.0.0.1", "localhost", "::1"])("publishes nothing for %s", (hostname) =>
  Effect.gen(function* () {
    const log: unknown[] = []
    const network = {
      get socket() {
        return assert.fail("a socket was asked for")
      }
    }
    const logger = Logger.layer([Logger.make(({ message }) => log.push(message))])
    yield* Effect.provide(setupMdns({ hostname, mdns: true }, 4777, network), logger)
    assert.deepStrictEqual(log, [["mDNS enabled but hostname is loopback; skipping mDNS publish"]])
  })
)
