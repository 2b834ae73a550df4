// Where a state is stored.

import { GLOBAL_STORAGE, storeName } from "#common/page-store/store-name.ts"
import { pathKey } from "#renderer/kit/path-key.ts"
import { decode64 } from "#renderer/platform/base64.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import type { ServerScope } from "#renderer/platform/scope.ts"

export interface PersistTarget {
  key: string
  /** The name of the store. The default store if absent. */
  storage?: string
  /** Older keys in the default store, tried in order. */
  legacy?: readonly string[] | undefined
  /** Older stores that may hold the same key, tried in order. */
  legacyStorageNames?: readonly string[]
  /** Receives every stored value before it is merged with the defaults, so it must return a current one unchanged. */
  migrate?: (stored: unknown) => unknown
  /** Uses the draft store, which can hold images. */
  draft?: boolean
  /** The images of this draft aren't loaded. Code that shows one calls `openBlobs` of the draft store. */
  lazyBlobs?: boolean
  /** Changes by other windows are applied immediately. */
  shared?: boolean
  scope?: "window"
}

type Legacy = readonly string[]

/** Directories can be given as a path or as a slug. */
export const Persist = {
  global: (key: string, legacy?: Legacy): PersistTarget => ({ storage: GLOBAL_STORAGE, key, legacy }),
  window: (key: string, legacy?: Legacy): PersistTarget => ({ scope: "window", key, legacy }),
  serverGlobal: (scope: ServerScope, key: string, legacy?: Legacy): PersistTarget => ({
    storage: storeName("server", scope),
    key,
    legacy
  }),
  serverWorkspace: (scope: ServerScope, directory: string, key: string, legacy?: Legacy): PersistTarget => ({
    ...directoryStores(directory, (path) => storeName("workspace", scope, path)),
    key,
    legacy
  }),
  serverSession: (scope: ServerScope, directory: string, id: string, key: string, legacy?: Legacy): PersistTarget => ({
    ...directoryStores(directory, (path) => storeName("session", scope, path, id)),
    key,
    legacy
  }),
  serverScoped: (scope: ServerScope, directory: string, id: string | undefined, key: string, legacy?: Legacy) =>
    id
      ? Persist.serverSession(scope, directory, id, key, legacy)
      : Persist.serverWorkspace(scope, directory, key, legacy),
  prompt: (target: PersistTarget): PersistTarget => ({ ...target, draft: true }),
  shared: (target: PersistTarget): PersistTarget => ({ ...target, shared: true })
}

/** The unsent prompt of a draft tab. */
export const draftPromptTarget = (draftID: string) =>
  Persist.shared(Persist.prompt(Persist.global(`draft:${draftID}:prompt`)))

/** The unsent prompt of a session, or of its directory if no session is given. */
export const sessionPromptTarget = (scope: ServerScope, directory: string, id?: string, legacy?: Legacy) =>
  Persist.shared(Persist.prompt(Persist.serverScoped(scope, directory, id, "prompt", legacy)))

export function resolveTarget(target: PersistTarget | string, platform: Platform): PersistTarget {
  if (typeof target === "string") return { key: target }
  if (target.scope !== "window") return target
  const id = platform.platform === "desktop" ? platform.windowID : "browser"
  return { ...target, storage: id ? storeName("window", id) : GLOBAL_STORAGE }
}

/** The store of the normalised path, and the stores that other spellings of the path would have. */
function directoryStores(directory: string, name: (path: string) => string) {
  const decoded = /[/\\:]/.test(directory) ? directory : (decode64(directory) ?? directory)
  const path = pathKey(decoded)
  const spellings = new Set([decoded, /^.:\//.test(path) ? path.replaceAll("/", "\\") : path])
  spellings.delete(path)
  return { storage: name(path), legacyStorageNames: [...spellings].map(name) }
}
