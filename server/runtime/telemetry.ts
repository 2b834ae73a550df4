// Exports logs, spans and metrics to an OpenTelemetry collector. Imported only if one is configured.

import { Layer } from "effect"
import { FetchHttpClient } from "effect/http"
import { Otlp } from "effect/observability"
import { version } from "#server/runtime/version.ts"

/** `headers` are comma-separated "name=value" pairs with percent-encoded values. */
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
