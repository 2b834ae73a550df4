// Switches that plain code reads from the environment.

const isOn = (name: string) => ["true", "1"].includes(process.env[name]?.toLowerCase() ?? "")

/** Read once, when the server loads. */
export const Flag = {
  KESTRUNE_CONFIG: process.env["KESTRUNE_CONFIG"],
  KESTRUNE_CONFIG_CONTENT: process.env["KESTRUNE_CONFIG_CONTENT"],
  KESTRUNE_DB: process.env["KESTRUNE_DB"],
  KESTRUNE_DISABLE_CHANNEL_DB: isOn("KESTRUNE_DISABLE_CHANNEL_DB"),
  KESTRUNE_DISABLE_MODELS_FETCH: isOn("KESTRUNE_DISABLE_MODELS_FETCH"),
  KESTRUNE_MODELS_PATH: process.env["KESTRUNE_MODELS_PATH"],
  KESTRUNE_MODELS_URL: process.env["KESTRUNE_MODELS_URL"],
  KESTRUNE_SERVER_PASSWORD: process.env["KESTRUNE_SERVER_PASSWORD"],
  KESTRUNE_SERVER_USERNAME: process.env["KESTRUNE_SERVER_USERNAME"],
  KESTRUNE_WORKSPACE_ID: process.env["KESTRUNE_WORKSPACE_ID"],

  // The rest is read on every access.
  get KESTRUNE_CONFIG_DIR() {
    return process.env["KESTRUNE_CONFIG_DIR"]
  },
  get KESTRUNE_DISABLE_PROJECT_CONFIG() {
    return isOn("KESTRUNE_DISABLE_PROJECT_CONFIG")
  },
  get KESTRUNE_CLIENT() {
    return process.env["KESTRUNE_CLIENT"] ?? "cli"
  }
}
