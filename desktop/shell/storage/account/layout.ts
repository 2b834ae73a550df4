// The folders of an account. Everything is in one folder, so a change of the account replaces it all at once.

import { createHash } from "node:crypto"
import { existsSync, readdirSync } from "node:fs"
import { join } from "node:path"

/** Null if nobody is signed in. */
export type Account = { backend: string; userID: string } | null
export type AccountStorage = ReturnType<typeof accountStorage>

export const ACCOUNTS_FOLDER = "agent-accounts"
export const AUTH_FOLDER = "auth"
/** Contains a folder for each conversation without a project. */
export const WORKSPACES_FOLDER = "workspaces"
export const SIGNED_OUT = "signed-out"
export const DRAFTS_FILE = "drafts.sqlite"

export const accountStorage = (userDataPath: string, account: Account) =>
  storageOfFolder(userDataPath, folderName(account))

/** Returns the storage of every account that has been used on this computer. */
export function accountStorages(userDataPath: string) {
  const folder = join(userDataPath, ACCOUNTS_FOLDER)
  const names = existsSync(folder) ? readdirSync(folder) : []
  return names
    .filter((name) => name === SIGNED_OUT || /^[\da-f]{64}$/.test(name))
    .map((name) => storageOfFolder(userDataPath, name))
}

/**
 * Returns the id that pages use for their window's store. It contains the account, so that each account has its own
 * tabs.
 */
export const scopedWindowId = (id: string, accountFolder: string | undefined) =>
  accountFolder === undefined ? id : `${id}:${accountFolder}`

function folderName(account: Account) {
  if (!account) return SIGNED_OUT
  if (!account.userID.trim() || !account.backend.trim()) throw new Error("Account identity is incomplete")
  const backend = new URL(account.backend).href.replace(/\/$/, "")
  return createHash("sha256")
    .update(JSON.stringify([backend, account.userID]))
    .digest("hex")
}

function storageOfFolder(userDataPath: string, name: string) {
  const root = join(userDataPath, ACCOUNTS_FOLDER, name)
  return {
    name,
    root,
    preferences: join(root, "preferences"),
    serverLogs: join(root, "data", "kestrune", "log"),
    environment: {
      KESTRUNE_DB: join(root, "data", "kestrune", "kestrune.db"),
      // The user opens this folder, and an account's own has a long name that says nothing.
      KESTRUNE_UNDONE: join(userDataPath, "undone"),
      KESTRUNE_SESSION_FOLDERS: join(root, WORKSPACES_FOLDER),
      XDG_DATA_HOME: join(root, "data"),
      XDG_CACHE_HOME: join(root, "cache"),
      XDG_STATE_HOME: join(root, "state")
    }
  }
}
