// Environment variables that plain code reads.

import { Config } from "effect"

const deferred = (name: string) => Config.withDefault(Config.Boolean(name), false)
const isOn = (name: string) => ["true", "1"].includes(process.env[name]?.toLowerCase() ?? "")

/** Values are read once when the server starts, unless stated otherwise below. */
export const Flag = {
  KESTRUNE_CONFIG: process.env["KESTRUNE_CONFIG"],
  KESTRUNE_CONFIG_CONTENT: process.env["KESTRUNE_CONFIG_CONTENT"],
  KESTRUNE_DB: process.env["KESTRUNE_DB"],
  KESTRUNE_DISABLE_CHANNEL_DB: isOn("KESTRUNE_DISABLE_CHANNEL_DB"),
  KESTRUNE_DISABLE_MODELS_FETCH: isOn("KESTRUNE_DISABLE_MODELS_FETCH"),
  KESTRUNE_DISABLE_AUTOCOMPACT: isOn("KESTRUNE_DISABLE_AUTOCOMPACT"),
  KESTRUNE_DISABLE_PRUNE: isOn("KESTRUNE_DISABLE_PRUNE"),
  KESTRUNE_FAKE_VCS: process.env["KESTRUNE_FAKE_VCS"],
  /** Authorization servers show it beside the name of this program. */
  KESTRUNE_HOMEPAGE_URL: process.env["KESTRUNE_HOMEPAGE_URL"],
  KESTRUNE_MODELS_PATH: process.env["KESTRUNE_MODELS_PATH"],
  KESTRUNE_MODELS_URL: process.env["KESTRUNE_MODELS_URL"],
  KESTRUNE_SERVER_PASSWORD: process.env["KESTRUNE_SERVER_PASSWORD"],
  KESTRUNE_SERVER_USERNAME: process.env["KESTRUNE_SERVER_USERNAME"],
  KESTRUNE_WORKSPACE_ID: process.env["KESTRUNE_WORKSPACE_ID"],
  OTEL_EXPORTER_OTLP_ENDPOINT: process.env["OTEL_EXPORTER_OTLP_ENDPOINT"],
  OTEL_EXPORTER_OTLP_HEADERS: process.env["OTEL_EXPORTER_OTLP_HEADERS"],

  // Effects that read the variable from the runtime's configuration when they run.
  KESTRUNE_EXPERIMENTAL_FILEWATCHER: deferred("KESTRUNE_EXPERIMENTAL_FILEWATCHER"),
  KESTRUNE_EXPERIMENTAL_DISABLE_FILEWATCHER: deferred("KESTRUNE_EXPERIMENTAL_DISABLE_FILEWATCHER"),

  // Read on every access.
  get KESTRUNE_CONFIG_DIR() {
    return process.env["KESTRUNE_CONFIG_DIR"]
  },
  get KESTRUNE_DISABLE_PROJECT_CONFIG() {
    return isOn("KESTRUNE_DISABLE_PROJECT_CONFIG") || process.env["KESTRUNE_PROJECT_TRUST"] === "off"
  },
  /** Whether code in project folders may run without the user's consent. */
  get KESTRUNE_PROJECT_TRUST() {
    return process.env["KESTRUNE_PROJECT_TRUST"] === "trust"
  },
  get KESTRUNE_PERMISSION() {
    return process.env["KESTRUNE_PERMISSION"]
  },
  get KESTRUNE_LSP_DOWNLOAD_MIRROR() {
    return process.env["KESTRUNE_LSP_DOWNLOAD_MIRROR"]
  },
  get KESTRUNE_CLIENT() {
    return process.env["KESTRUNE_CLIENT"] ?? "cli"
  }
}
