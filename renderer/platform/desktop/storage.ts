// The page's access to the stores of the main process.

import type { DesktopApi } from "#common/bridge.ts"
import { DRAFT_STORAGE } from "#common/store-name.ts"
import { createDraftStore } from "#renderer/platform/storage/draft-store.ts"
import type { NamedStore } from "#renderer/platform/storage/named-store.ts"

/**
 * Binds one store's name, so that callers pass only keys. Each call goes to the main process, and
 * nothing is cached here.
 */
export const createBridgeStore = (api: DesktopApi, name: string): NamedStore => ({
  getItem: (key) => api.storeGet(name, key),
  setItem: (key, text) => api.storeSet(name, key, text),
  changeItem: (key, change) => api.storeChange(name, key, change),
  removeItem: (key) => api.storeDelete(name, key),
  clear: () => api.storeClear(name),
  subscribe: subscribeTo(api, name)
})

/**
 * Drafts have calls of their own in the bridge, but their changes arrive with those of the other
 * stores, under the name `DRAFT_STORAGE`.
 */
export const createBridgeDraftStore = (api: DesktopApi) =>
  createDraftStore({
    get: api.draftGet,
    set: api.draftSet,
    change: api.draftChange,
    subscribe: subscribeTo(api, DRAFT_STORAGE),
    remove: api.draftDelete,
    putBlob: async (blob) => api.draftBlobPut(await blob.arrayBuffer()),
    // Rebuilds the blob from bytes alone, so it has no media type.
    getBlob: (id) => api.draftBlobGet(id).then((bytes) => bytes && new Blob([bytes]))
  })

/**
 * Without the comparison of both names, a listener would also get texts of other keys and stores.
 */
const subscribeTo = (api: DesktopApi, store: string) => (key: string, listener: (text: string | null) => void) =>
  api.onStoreChanged((change) => change.store === store && change.key === key && listener(change.value))
