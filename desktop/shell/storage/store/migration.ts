// Imports the settings of the earlier desktop shell once. Its files are not changed.

import { existsSync, readdirSync, readFileSync } from "node:fs"
import { homedir } from "node:os"
import { join } from "node:path"
import { isRecord } from "#common/json.ts"
import { write } from "#desktop/shell/log/log.ts"
import { getStore, SETTINGS_STORE } from "#desktop/shell/storage/store/store.ts"

const TAURI_MIGRATED_KEY = "tauriMigrated"
const IDENTIFIER = "ai.kestrune.desktop"

/**
 * Copies each `.dat` file of the earlier folder into the store of the same name, then marks the
 * import as done.
 */
export function migrateTauriSettings(userDataPath: string, dir = tauriDir(IDENTIFIER)) {
  const settings = getStore(SETTINGS_STORE, userDataPath)
  if (settings.get(TAURI_MIGRATED_KEY) === true) return log("already done, skipping")
  log("starting", { dir })
  try {
    // Undefined means that the folder doesn't exist. It differs from an empty list only in the
    // log, as both count as done.
    const names = existsSync(dir) ? readdirSync(dir).filter((name) => name.endsWith(".dat")) : undefined
    for (const name of names ?? []) migrateFile(join(dir, name), name, userDataPath)
    log(names ? "complete" : "no tauri data directory found, nothing to migrate")
    // Set last, so an error before it leads to another run, which skips the keys that were already
    // copied.
    settings.set(TAURI_MIGRATED_KEY, true)
  } catch (error) {
    write("main", "tauri migration: failed, will run again at the next start", { error }, "warn")
  }
}

function tauriDir(identifier: string) {
  if (process.platform === "darwin") return join(homedir(), "Library", "Application Support", identifier)
  if (process.platform === "win32")
    return join(process.env["APPDATA"] || join(homedir(), "AppData", "Roaming"), identifier)
  // With `||`, an empty variable also falls back to the default folder.
  return join(process.env["XDG_DATA_HOME"] || join(homedir(), ".local", "share"), identifier)
}

function migrateFile(path: string, name: string, userDataPath: string) {
  // The settings store has no extension here, while the other files keep their full name.
  const target = name === `${SETTINGS_STORE}.dat` ? SETTINGS_STORE : name
  const store = getStore(target, userDataPath)
  const migrated: string[] = []
  const skipped: string[] = []
  for (const [key, value] of Object.entries(readEarlierStore(path, name))) {
    // Only undefined counts as missing, so a stored null or false isn't replaced.
    if (store.get(key) !== undefined) {
      skipped.push(key)
      continue
    }
    store.set(key, value)
    migrated.push(key)
  }
  log(`migrated ${name} → ${target}`, { migrated, skipped })
}

function readEarlierStore(path: string, name: string) {
  try {
    const values: unknown = JSON.parse(readFileSync(path, "utf8"))
    return isRecord(values) ? values : {}
  } catch (error) {
    // An unreadable file counts as empty. It doesn't stop the import and isn't tried again.
    write("main", "tauri migration: failed to parse", { name, error }, "warn")
    return {}
  }
}

const log = (message: string, data?: object) => write("main", `tauri migration: ${message}`, data, "debug")
