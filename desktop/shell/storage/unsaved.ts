// Saves text that a web page could not save before it was closed, in a plain file. The next start notifies the user.

import { randomBytes } from "node:crypto"
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { moveSync } from "#common/node/file-in-use.ts"
import { timeStamp, write } from "#desktop/shell/log/log.ts"
import { storageTrouble } from "#desktop/shell/storage/trouble.ts"

const FOLDER = "unsaved"
/** The extension of a file that hasn't been reported yet. */
const NEW_EXTENSION = ".new"

/** Stores the text. It is empty if the page could no longer be read. */
export function keepUnsavedText(root: string, title: string, text: string) {
  const folder = join(root, FOLDER)
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  const path = join(folder, `${timeStamp()}-${randomBytes(2).toString("hex")}.txt`)
  writeFileSync(path + NEW_EXTENSION, `${title}\n${text}`, { mode: 0o600 })
  write("storage", "a page closed before it had saved", { keptAt: path, length: text.length }, "warn")
}

/** Reports the kept texts. It never throws, so that a damaged folder can't keep the app from starting. */
export function reportUnsavedTexts(root: string) {
  try {
    const folder = join(root, FOLDER)
    const names = existsSync(folder) ? readdirSync(folder) : []
    for (const name of names.filter((name) => name.endsWith(NEW_EXTENSION)))
      reportUnsavedText(join(folder, name.slice(0, -NEW_EXTENSION.length)))
  } catch (error) {
    write("storage", "failed to look for unsaved texts", error, "error")
  }
}

function reportUnsavedText(path: string) {
  const [title = "", ...text] = readFileSync(path + NEW_EXTENSION, "utf8").split("\n")
  moveSync(path + NEW_EXTENSION, path)
  storageTrouble.emit("unsaved", title, text.join("").trim() ? path : undefined)
}
