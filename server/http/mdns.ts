// Publishes the server's address in the local network through mDNS, if that is enabled.

import type { EventEmitter } from "node:events"
import { Effect } from "effect"
import { isLoopback } from "#common/network/loopback.ts"

export interface MdnsOptions {
  readonly hostname: string
  readonly mdns?: boolean
  readonly mdnsDomain?: string
}

/**
 * Publishes the address until the scope closes or the returned effect runs. Failures are only logged, since the server
 * works without it. `network` overrides the network settings in tests.
 */
export const setupMdns = Effect.fnUntraced(function* (options: MdnsOptions, port: number, network: object = {}) {
  if (options.mdns !== true || port === 0) return Effect.void
  if (isLoopback(options.hostname)) {
    yield* Effect.logWarning("mDNS enabled but hostname is loopback; skipping mDNS publish")
    return Effect.void
  }
  return yield* Effect.catchCause(publish(options, port, network), (cause) => Effect.as(logFailure(cause), Effect.void))
})

const logFailure = (reason: unknown) => Effect.logWarning("mDNS publish failed", reason)

const publish = Effect.fnUntraced(function* (options: MdnsOptions, port: number, network: object) {
  const run = Effect.runForkWith(yield* Effect.context())
  const warn = (error: unknown) => run(logFailure(error))
  const { default: Bonjour } = yield* Effect.promise(() => import("bonjour-service"))
  const bonjour = new Bonjour(network, warn)
  // The library doesn't handle errors of its socket, and an unhandled "error" event would end the process.
  const responder: EventEmitter = Reflect.get(bonjour, "server").mdns
  responder.on("error", warn)
  bonjour.publish({ name: `kestrune-${port}`, type: "http", host: options.mdnsDomain ?? "kestrune.local", port })

  const unpublish = yield* Effect.callback<void>((resume) => {
    bonjour.unpublishAll(() => resume(Effect.void))
  }).pipe(
    Effect.interruptible,
    Effect.timeoutOption("500 millis"),
    Effect.andThen(Effect.sync(() => bonjour.destroy())),
    Effect.ignoreCause({ log: "Warn" }),
    Effect.cached
  )
  yield* Effect.addFinalizer(() => unpublish)
  return unpublish
})
