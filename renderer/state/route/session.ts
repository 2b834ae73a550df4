import { useParams } from "@solidjs/router"
import { createMemo } from "solid-js"
import { base64Encode } from "#renderer/platform/base64.ts"
import { type ServerScope, SessionRouteKey, SessionStateKey } from "#renderer/platform/scope.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useSDK } from "#renderer/sync/sdk.ts"

/** The keys under which the layout of the open session and of its directory is stored. */
export function useSessionKey() {
  const params = useParams<{ dir?: string; id?: string; serverKey?: string }>()
  const sdk = useSDK()
  // Doesn't use `params.dir`, which is missing in addresses that contain a server.
  const workspaceKey = createMemo(() => sessionStateKey(sdk().scope, sdk().directory))
  const sessionKey = createMemo(() => sessionStateKey(sdk().scope, sdk().directory, params.id))
  return { params, sessionKey, workspaceKey }
}

export function useSessionLayout() {
  const keys = useSessionKey()
  const layout = useLayout()
  const tabs = layout.tabs(keys.sessionKey)
  const view = layout.view(keys.sessionKey)
  return { ...keys, tabs: () => tabs, view: () => view }
}

export const sessionStateKey = (scope: ServerScope, directory: string, sessionID?: string) =>
  SessionStateKey.from(scope, SessionRouteKey.fromRoute(base64Encode(directory), sessionID))
