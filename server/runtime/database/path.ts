import { isAbsolute, join } from "node:path"

/**
 * Returns the path of the database. `chosen` is the user's setting, relative to the data folder. Without it, the
 * released channels share one file, and every other channel has its own.
 */
export function databasePath(dataFolder: string, channel: string, isShared: boolean, chosen?: string) {
  if (chosen) return chosen === ":memory:" || isAbsolute(chosen) ? chosen : join(dataFolder, chosen)
  if (isShared || ["latest", "beta", "prod"].includes(channel)) return join(dataFolder, "kestrune.db")
  return join(dataFolder, `kestrune-${channel.replace(/[^A-Za-z0-9._-]/g, "-")}.db`)
}
