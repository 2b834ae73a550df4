// The stores and drafts of the current account. Pages access them with a token, which changes with the account.

import { randomUUID } from "node:crypto"
import { mkdirSync } from "node:fs"
import { join } from "node:path"
import { STORAGE_EXPIRED } from "#common/bridge/bridge.ts"
import { storeName } from "#common/page-store/store-name.ts"
import {
  type Account,
  type AccountStorage,
  accountStorage,
  accountStorages,
  DRAFTS_FILE,
  scopedWindowId,
  SIGNED_OUT
} from "#desktop/shell/storage/account/layout.ts"
import { migrateUnscopedStorage, moveAccountFolder } from "#desktop/shell/storage/account/migrate.ts"
import { createAccountTransition, type ServerControl } from "#desktop/shell/storage/account/transition.ts"
import { createDesktopDraftStore } from "#desktop/shell/storage/drafts.ts"
import { createPageStores } from "#desktop/shell/storage/store/page-stores.ts"
import type { KeyStore } from "#desktop/shell/storage/store/sealed.ts"
import { closeStores } from "#desktop/shell/storage/store/store.ts"
import { keepUnsavedText, reportUnsavedTexts } from "#desktop/shell/storage/unsaved.ts"
import { createManagedWorkspaces } from "#desktop/shell/storage/workspaces.ts"

export type Storage = ReturnType<typeof createStorage>

interface StorageInput {
  userDataPath: string
  keyStore: KeyStore
  windowIds: () => readonly string[]
  /** If set, each account has its own folder. Otherwise, everything is in the user data folder. */
  accounts?: ServerControl
  /** The account for which the first server is started. */
  firstAccount?: Account
}

export function createStorage({ userDataPath, keyStore, windowIds, accounts, firstAccount = null }: StorageInput) {
  const stores = createPageStores(keyStore)
  const transition = accounts && createAccountTransition(accounts, firstAccount)
  let account = accounts && accountStorage(userDataPath, firstAccount)
  let token = randomUUID()
  /** Opened at the first use, so that a damaged draft file can't keep the app from starting. */
  let drafts: ReturnType<typeof openDrafts> | undefined
  /** Set while an account change may be moving folders. */
  let runningSwitch: Promise<unknown> | undefined
  if (account) migrateUnscopedStorage(userDataPath, account, windowIds())

  const root = () => account?.root ?? userDataPath
  const directory = () => account?.preferences ?? userDataPath
  const windowId = (id: string) => scopedWindowId(id, account?.name)

  async function switchStorage(next: AccountStorage, apply: () => Promise<void>) {
    await stores.waitUntilIdle()
    token = randomUUID()
    closeDrafts()
    const signedOutStorage = isFirstSignIn(next) ? account : undefined
    if (signedOutStorage) moveAccountFolder(signedOutStorage, next, windowIds())
    try {
      drafts = openDrafts(next.root)
      await apply()
    } catch (error) {
      closeDrafts()
      if (signedOutStorage) moveAccountFolder(next, signedOutStorage, windowIds())
      throw error
    }
    account = next
    token = randomUUID()
    reportUnsavedTexts(next.root)
  }

  const isFirstSignIn = (next: AccountStorage) =>
    next.name !== SIGNED_OUT && accountStorages(userDataPath).every(({ name }) => name === SIGNED_OUT)

  function closeDrafts() {
    drafts?.close()
    drafts = undefined
  }

  reportUnsavedTexts(root())
  return {
    stores,
    directory,
    windowId,
    drafts: () => (drafts ??= openDrafts(root())),
    keepUnsaved: (title: string, text: string) => keepUnsavedText(root(), title, text),
    workspaces: () => createManagedWorkspaces(root()),
    /** Settles when no account change is moving folders. */
    waitForSwitch: async () => void (await runningSwitch),
    token: () => token,
    /** Returns the folder of the stores. Throws if the token is no longer valid. */
    requireContext(pageToken: unknown) {
      if (pageToken !== token) throw new Error(STORAGE_EXPIRED)
      return directory()
    },
    /** Returns whether both the storage and the agent server belong to this account. */
    isOpen: (identity: Account) =>
      transition?.hasServer() === true && account?.name === accountStorage(userDataPath, identity).name,
    /** Switches to another account. `apply` saves or deletes the cloud session. */
    async changeAccount(identity: Account, apply: () => Promise<void>) {
      if (!transition) throw new Error("Account switching is off")
      const next = accountStorage(userDataPath, identity)
      await transition.switchTo(identity, () => {
        const done = switchStorage(next, apply)
        runningSwitch = Promise.allSettled([done])
        return done
      })
    },
    /** Saves pending changes, synchronously. */
    flush: () => drafts?.flush(),
    forgetWindow: (id: string) => stores.clear(directory, storeName("window", windowId(id))),
    async close() {
      await transition?.close()
      await stores.waitUntilIdle()
      closeDrafts()
      closeStores()
    }
  }
}

function openDrafts(folder: string) {
  mkdirSync(folder, { recursive: true, mode: 0o700 })
  return createDesktopDraftStore(join(folder, DRAFTS_FILE))
}
