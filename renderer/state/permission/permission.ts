import { useParams } from "@solidjs/router"
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createServerPermissionState, type ServerPermissionState } from "#renderer/state/permission/server.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { createServerStates } from "#renderer/state/route/servers.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"

export const { provider: PermissionProvider, use: usePermission } = createSimpleContext({
  name: "Permission",
  init: createPermission,
  gate: false
})

function createPermission() {
  const [tabs, params] = [useTabs(), useParams<{ dir?: string }>()]
  const { ensure, selected } = createServerStates("Permission", (bundle, key) =>
    createServerPermissionState(bundle, () => [
      ...bundle.projects.list().flatMap(({ worktree, sandboxes = [] }) => [worktree, ...sandboxes]),
      ...tabs.store.flatMap((tab) => (tab.server === key && tabs.placeOf(tab)?.directory) || [])
    ])
  )

  const forward =
    <Given extends unknown[], Result>(pick: (state: ServerPermissionState) => (...given: Given) => Result) =>
    (...given: Given) =>
      pick(selected())(...given)

  /** Whether the configuration of the open directory requires permissions. */
  function permissionsEnabled() {
    const tab = tabs.current()
    const directory = decodeSegment(params.dir) ?? (tab && tabs.placeOf(tab)?.directory)
    return directory !== undefined && selected().permissionsEnabled(directory)
  }

  return {
    ensureServerState: ensure,
    currentServerState: selected,
    ready: () => selected().ready(),
    respond: forward((state) => state.respond),
    autoResponds: forward((state) => state.autoResponds),
    isAutoAccepting: forward((state) => state.isAutoAccepting),
    isAutoAcceptingDirectory: forward((state) => state.isAutoAcceptingDirectory),
    enableAutoAccept: forward((state) => state.enableAutoAccept),
    disableAutoAccept: forward((state) => state.disableAutoAccept),
    toggleAutoAccept: forward((state) => state.toggleAutoAccept),
    toggleAutoAcceptDirectory: forward((state) => state.toggleAutoAcceptDirectory),
    isPermissionAllowAll: forward((state) => state.isPermissionAllowAll),
    permissionsEnabled
  }
}
