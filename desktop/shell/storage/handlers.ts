/*
 * Answers the pages' requests for stores, drafts and workspaces. Store calls pass on the caller's
 * folder, whereas drafts and workspaces are looked up anew at each call, because an account change
 * replaces them. Store changes and merged draft changes are pushed to the other windows once they
 * have been made. Saving a copy takes the same path for a workspace file and for one from a
 * server: the dialog comes first, the content is fetched after it, and the caller is checked
 * around each wait.
 */
import { openAsBlob } from "node:fs"
import { basename, extname } from "node:path"
import { type BrowserWindow, net, shell } from "electron"
import { fileTypeOf } from "#common/file-name/file-type.ts"
import { windowsName } from "#common/file-name/windows-name.ts"
import { isOpenElsewhere } from "#common/node/file-in-use.ts"
import { DRAFT_STORAGE } from "#common/page-store/store-name.ts"
import { saveResponse } from "#desktop/cloud/save-file.ts"
import { pushEvent } from "#desktop/shell/bridge/push-event.ts"
import type { Caller, Handlers } from "#desktop/shell/bridge/register.ts"
import type { FileDialogs } from "#desktop/shell/files/dialogs.ts"
import type { Storage } from "#desktop/shell/storage/storage.ts"

export function storageHandlers(storage: Storage, windows: () => BrowserWindow[], dialogs: FileDialogs) {
  const { stores, drafts, workspaces } = storage

  // The calling window is left out, since it made the change itself. A null value tells the others
  // that the key was deleted.
  function notifyOtherWindows(caller: Caller, store: string, key: string, value: string | null) {
    for (const window of windows())
      if (window !== caller.window) pushEvent(window, "onStoreChanged", { store, key, value })
  }

  /** Returns false if the user has chosen no place. */
  async function saveCopy({ window, folder: checkToken }: Caller, name: string, read: () => Promise<Response>) {
    checkToken()
    // Without a filter, no extension is added to a name that the user types, and no program would open the file.
    const extension = extname(name).slice(1)
    // The filter is named after the extension: `a.png` gives `PNG` with `png`, provided that
    // `fileTypeOf` knows the type. Without an extension there is no filter.
    const filters = fileTypeOf(name) && extension ? [{ name: extension.toUpperCase(), extensions: [extension] }] : []
    const { canceled, filePath } = await dialogs.showSaveDialog(window, { defaultPath: windowsName(name), filters })
    // Checked again, because the account may have changed while the dialog was open.
    checkToken()
    if (canceled) return false
    // A plain copy to a full disk would replace the user's file by an incomplete one.
    try {
      // `read` is called only now, so a canceled dialog causes no request and opens no file.
      await saveResponse(await read(), filePath, checkToken)
      return true
    } catch (error) {
      // Returned instead of thrown, so the page can tell three results apart: saved, canceled and
      // file in use.
      if (isOpenElsewhere(error)) return "file-in-use"
      throw error
    }
  }

  return {
    "bridge.storageContext": () => storage.waitForSwitch().then(storage.token),
    // The id contains the account's name, so during a switch it would still be the one of the
    // previous account.
    getWindowId: ({ id }) => storage.waitForSwitch().then(() => storage.windowId(id)),

    storeGet: ({ folder }, name, key) => stores.get(folder, name, key),
    storeKeys: ({ folder }, name) => stores.keys(folder, name),
    storeLength: async ({ folder }, name) => (await stores.keys(folder, name)).length,
    async storeSet(caller, name, key, value) {
      // The others are told only after this has succeeded. If it throws, they hear nothing.
      await stores.set(caller.folder, name, key, value)
      notifyOtherWindows(caller, name, key, value)
    },
    async storeChange(caller, name, key, change) {
      // The other windows get the resulting value, which can differ from the `next` that the
      // caller sent.
      const value = await stores.change(caller.folder, name, key, change)
      notifyOtherWindows(caller, name, key, value)
      return value
    },
    async storeDelete(caller, name, key) {
      await stores.delete(caller.folder, name, key)
      notifyOtherWindows(caller, name, key, null)
    },
    async storeClear(caller, name) {
      // `clear` resolves to the keys concerned, and each is reported as a deletion of its own.
      for (const key of await stores.clear(caller.folder, name)) notifyOtherWindows(caller, name, key, null)
    },

    draftGet: (_, key) => drafts().get(key),
    draftSet: (_, key, value) => drafts().set(requireText(key), requireText(value)),
    draftChange(caller, key, { base, next }) {
      // Both texts are checked before the draft store is touched.
      const value = drafts().change(requireText(key), { base: requireText(base), next: requireText(next) })
      notifyOtherWindows(caller, DRAFT_STORAGE, key, value)
      return value
    },
    // The other windows aren't notified, because one that shows the text should keep it.
    draftDelete: (_, key) => drafts().set(requireText(key), null),
    draftBlobPut: (_, bytes) => drafts().putBlob(new Uint8Array(bytes)),
    // The whole buffer can be sent, because `getBlob` returns a copy that has a buffer of its own.
    // An empty attachment gives an empty buffer, and only a missing one gives null.
    draftBlobGet: (_, id) => drafts().getBlob(id)?.buffer ?? null,

    "quorvel.managedWorkspace.ensure": (_, id) => workspaces().ensure(id),
    "quorvel.managedWorkspace.list": () => workspaces().list(),
    "quorvel.managedWorkspace.inspect": (_, directory) => workspaces().inspect(directory),
    "quorvel.managedWorkspace.files": (_, directory) => workspaces().files(directory),
    "quorvel.managedWorkspace.read": (_, directory, path) => workspaces().read(directory, path),
    async "quorvel.managedWorkspace.save"(caller, directory, path) {
      const file = await workspaces().resolveFile(directory, path)
      // The blob is backed by the file, so its content isn't loaded before the user has chosen a
      // place.
      return saveCopy(caller, basename(file), async () => new Response(await openAsBlob(file)))
    },
    "quorvel.managedWorkspace.saveFromServer": (caller, { name, address, headers }) =>
      saveCopy(caller, name, () => net.fetch(address, { headers, credentials: "omit" })),
    async "quorvel.managedWorkspace.reveal"({ folder: checkToken }, directory, path) {
      // Without a path, the workspace folder itself is shown.
      const target = await (path ? workspaces().resolveFile(directory, path) : workspaces().resolveFolder(directory))
      // Resolving the path takes time in which the account can change, and then nothing of the
      // previous one should appear.
      checkToken()
      shell.showItemInFolder(target)
      return true
    }
  } satisfies Partial<Handlers>
}

/**
 * Checks that a value is a string. Drafts are written in one transaction, so a value that SQLite rejects would block
 * all others.
 */
function requireText(value: unknown) {
  if (typeof value !== "string") throw new Error("Invalid draft")
  return value
}
