// Logs, spans and metrics for an OpenTelemetry collector. Loaded only when the environment names one.

import { Layer } from "effect"
import { FetchHttpClient } from "effect/http"
import { Otlp } from "effect/observability"
import { version } from "#server/runtime/version.ts"

/** The headers are "name=value" pairs with commas between them, and percent-encoded values. */
export const telemetry = (endpoint: string, headers = "") =>
  Otlp.layerJson({
    baseUrl: endpoint,
    headers: Object.fromEntries(
      [...headers.matchAll(/([^=,\s]+)\s*=([^,]*)/g)].map(([, name, value]) => [
        name,
        decodeURIComponent(value!.trim())
      ])
    ),
    resource: { serviceName: "kestrune", serviceVersion: version },
    loggerMergeWithExisting: true,
    shutdownTimeout: "500 millis"
  }).pipe(Layer.provide(FetchHttpClient.layer))
