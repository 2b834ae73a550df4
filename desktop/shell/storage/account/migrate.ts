// Moves the data of a user without an account to the first account that signs in.

import { existsSync, mkdirSync, readdirSync } from "node:fs"
import { join } from "node:path"
import { moveSync } from "#common/node/file-in-use.ts"
import { isPageStoreName, storeName } from "#common/page-store/store-name.ts"
import { type AccountStorage, DRAFTS_FILE, scopedWindowId } from "#desktop/shell/storage/account/layout.ts"
import { closeStores } from "#desktop/shell/storage/store/store.ts"

/**
 * Moves stores and drafts from the user data folder, where earlier versions kept them, into the signed-out folder. An
 * interrupted move continues at the next start.
 */
export function migrateUnscopedStorage(userDataPath: string, signedOut: AccountStorage, windowIds: readonly string[]) {
  closeStores(userDataPath, isPageStoreName)
  mkdirSync(signedOut.preferences, { recursive: true, mode: 0o700 })
  for (const name of readdirSync(userDataPath).filter(isPageStoreName))
    move(join(userDataPath, name), join(signedOut.preferences, name))
  renameWindowStores(signedOut.preferences, windowIds, undefined, signedOut.name)
  if (existsSync(join(signedOut.root, DRAFTS_FILE))) return
  // After a crash, the write-ahead log contains changes that are missing in the main file.
  for (const name of [`${DRAFTS_FILE}-wal`, DRAFTS_FILE]) move(join(userDataPath, name), join(signedOut.root, name))
}

/**
 * Moves an account's folder. It is a single rename, so a crash can't separate conversations from their drafts. The
 * server and the drafts must be closed.
 */
export function moveAccountFolder(from: AccountStorage, to: AccountStorage, windowIds: readonly string[]) {
  closeStores(from.preferences)
  moveSync(from.root, to.root)
  renameWindowStores(to.preferences, windowIds, from.name, to.name)
}

/** Renames the stores of windows. They contain the tabs, and an unsent draft can be reached only through its tab. */
function renameWindowStores(folder: string, windowIds: readonly string[], from: string | undefined, to: string) {
  const windowStorePath = (id: string, account: string | undefined) =>
    join(folder, storeName("window", scopedWindowId(id, account)))
  for (const id of windowIds) move(windowStorePath(id, from), windowStorePath(id, to))
}

function move(from: string, to: string) {
  if (existsSync(from) && !existsSync(to)) moveSync(from, to)
}
