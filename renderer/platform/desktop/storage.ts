// The main process's stores, as the page sees them.

import type { DesktopApi } from "#common/bridge.ts"
import { createDraftStore } from "../storage/draft-store.ts"
import type { NamedStore } from "../storage/store.ts"

export const createBridgeStore = (api: DesktopApi, name: string): NamedStore => ({
  getItem: (key) => api.storeGet(name, key),
  setItem: (key, text) => api.storeSet(name, key, text),
  changeItem: (key, change) => api.storeChange(name, key, change),
  removeItem: (key) => api.storeDelete(name, key),
  subscribe: (key, listener) =>
    api.onStoreChanged((change) => change.store === name && change.key === key && listener(change.value))
})

export const createBridgeDraftStore = (api: DesktopApi) =>
  createDraftStore({
    get: api.draftGet,
    set: api.draftSet,
    remove: api.draftDelete,
    putBlob: async (blob) => api.draftBlobPut(await blob.arrayBuffer()),
    getBlob: (id) => api.draftBlobGet(id).then((bytes) => bytes && new Blob([bytes]))
  })
