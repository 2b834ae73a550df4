// What the user made before she had an account stays hers: it moves along to the first account that she signs in to.

import { existsSync, mkdirSync, readdirSync } from "node:fs"
import { join } from "node:path"
import { moveSync } from "#common/held.ts"
import { isPageStoreName, storeName } from "#common/store-name.ts"
import { type AccountStorage, DRAFTS_FILE, scopedWindowId } from "#desktop/shell/storage/account/layout.ts"
import { closeStores } from "#desktop/shell/storage/store/store.ts"

/** Without accounts, stores and drafts lie in the user data folder itself. An interrupted move goes on next time. */
export function takeOverPlainStorage(userDataPath: string, signedOut: AccountStorage, windowIds: readonly string[]) {
  closeStores(userDataPath, isPageStoreName)
  mkdirSync(signedOut.preferences, { recursive: true, mode: 0o700 })
  for (const name of readdirSync(userDataPath).filter(isPageStoreName))
    move(join(userDataPath, name), join(signedOut.preferences, name))
  renameWindowStores(signedOut.preferences, windowIds, undefined, signedOut.name)
  if (existsSync(join(signedOut.root, DRAFTS_FILE))) return
  // The write-ahead log holds what a crash has left uncommitted to the main file.
  for (const name of [`${DRAFTS_FILE}-wal`, DRAFTS_FILE]) move(join(userDataPath, name), join(signedOut.root, name))
}

/** One rename, so a crash can't split conversations from their drafts. The server and the drafts must be closed. */
export function moveAccountFolder(from: AccountStorage, to: AccountStorage, windowIds: readonly string[]) {
  closeStores(from.preferences)
  moveSync(from.root, to.root)
  renameWindowStores(to.preferences, windowIds, from.name, to.name)
}

/** A window's store holds its tabs, and only through them can an unsent draft be reached. */
function renameWindowStores(folder: string, windowIds: readonly string[], from: string | undefined, to: string) {
  const file = (id: string, account: string | undefined) =>
    join(folder, storeName("window", scopedWindowId(id, account)))
  for (const id of windowIds) move(file(id, from), file(id, to))
}

function move(from: string, to: string) {
  if (existsSync(from) && !existsSync(to)) moveSync(from, to)
}
