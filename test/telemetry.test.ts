import { once } from "node:events"
import { createServer } from "node:http"
import type { AddressInfo } from "node:net"
import { text } from "node:stream/consumers"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { vi } from "vitest"
import { startServer } from "#test/server.ts"

it.live("logs and spans are sent to the collector that the environment names", () =>
  Effect.gen(function* () {
    const received: Record<string, string> = {}
    const collector = createServer(async (request, response) => {
      received[`${request.headers["x-team"]} ${request.url}`] += await text(request)
      response.end("{}")
    }).listen(0, "127.0.0.1")
    yield* Effect.addFinalizer(() => Effect.sync(() => collector.close()))
    yield* Effect.promise(() => once(collector, "listening"))
    const environment = {
      OTEL_EXPORTER_OTLP_ENDPOINT: `http://127.0.0.1:${(collector.address() as AddressInfo).port}`,
      OTEL_EXPORTER_OTLP_HEADERS: "x-team=a%20b"
    }
    const server = yield* startServer({ model: "http://127.0.0.1:1", environment })
    yield* Effect.promise(async () => {
      await server.session()
      await vi.waitFor(() => {
        assert.include(received["a b /v1/logs"], "bootstrapping")
        assert.include(received["a b /v1/traces"], "Session.create")
      }, 20_000)
    })
  })
)
