// Small key-value stores. Each one is a JSON file.

import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { basename, dirname, join } from "node:path"
import { isRecord, parseJson } from "#common/json.ts"
import { moveSync, removeSync } from "#common/node/file-in-use.ts"
import { createSaver, renameDamagedFile } from "#desktop/shell/storage/trouble.ts"

export type Store = ReturnType<typeof openStore>

export const SETTINGS_STORE = "kestrune.settings"

const openStores = new Map<string, Store>()

/** Throws if the file exists but can't be read, because an empty store would overwrite it. */
export function getStore(name: string, folder: string) {
  const file = join(folder, name)
  const store = openStores.get(file) ?? openStore(file)
  openStores.set(file, store)
  return store
}

/** Saves changes that are still unsaved, and closes the stores in the folder, or all stores. */
export function closeStores(folder?: string, matches: (name: string) => boolean = () => true) {
  for (const [file, store] of openStores) {
    if ((folder !== undefined && dirname(file) !== folder) || !matches(basename(file))) continue
    store.close()
    openStores.delete(file)
  }
}

function openStore(file: string) {
  const values = new Map<string, unknown>()
  const saver = createSaver(file, () => save(file, values))

  const text = existsSync(file) ? readFileSync(file, "utf8").trim() : ""
  const parsed = parseJson(text || "{}")
  for (const [key, value] of Object.entries(isRecord(parsed) ? parsed : parseTruncated(text))) values.set(key, value)
  if (!isRecord(parsed)) {
    renameDamagedFile(file)
    saver.saveNow()
  }

  return {
    get: (key: string) => values.get(key),
    keys: () => [...values.keys()],
    set(key: string, value: unknown) {
      if (values.get(key) === value) return
      values.set(key, value)
      saver.saveNow()
    },
    delete(key: string) {
      if (values.delete(key)) saver.saveNow()
    },
    clear() {
      values.clear()
      saver.saveNow()
    },
    close: saver.close
  }
}

/** Replaces the file atomically, or deletes it if the store is empty. */
function save(file: string, values: Map<string, unknown>) {
  if (values.size === 0) return removeSync(file)
  const temporary = `${file}.tmp`
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  try {
    writeFileSync(temporary, JSON.stringify(Object.fromEntries(values), null, "\t"), { mode: 0o600, flush: true })
    moveSync(temporary, file)
  } finally {
    rmSync(temporary, { force: true })
  }
}

/** Returns the complete entries of a truncated file. `save` starts each entry on a new line with one tab. */
function parseTruncated(text: string) {
  const starts = [...text.matchAll(/,\n\t"/g)].map((match) => match.index)
  for (const end of [text.length, ...starts.toReversed()]) {
    const members = parseJson(`${text.slice(0, end).replace(/,$/, "")}}`)
    if (isRecord(members)) return members
  }
  return {}
}
