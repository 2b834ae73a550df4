import { type Accessor, createMemo, mergeProps } from "solid-js"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { DirectorySync } from "#renderer/sync/directory/directory-sync.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"

/** Returns the data of the current directory. Conversations can't be shared from the desktop application. */
export function useSync(): Accessor<DirectorySync> {
  const server = useServerSync()
  const sdk = useSDK()
  const { managedSettings } = usePlatform()
  const sync = createMemo(() => {
    const view = server().ensureDirSyncContext(sdk().directory)
    return managedSettings ? withoutSharing(view) : view
  })
  return sync
}

function withoutSharing(view: DirectorySync): DirectorySync {
  const config = mergeProps(() => view.data.config, { share: "disabled" as const })
  return overlay(view, "data", overlay(view.data, "config", config))
}

/** Replaces a single member. All others are read from `base`, so they stay reactive. */
const overlay = <Base extends object, Name extends keyof Base>(base: Base, name: Name, value: Base[Name]) =>
  new Proxy(base, { get: (_, property) => (property === name ? value : Reflect.get(base, property)) })
