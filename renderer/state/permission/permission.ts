/*
 * Answers permission questions for whichever server is selected. A state is built from a server's
 * bundle, and the returned functions look up the selected state on every call and hand their
 * arguments on to it.
 */
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { createServerPermissionState, type ServerPermissionState } from "#renderer/state/permission/server.ts"
import { createServerStates } from "#renderer/state/route/servers.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"

export const { provider: PermissionProvider, use: usePermission } = createSimpleContext({
  name: "Permission",
  init: createPermission,
  gate: false
})

function createPermission() {
  const tabs = useTabs()
  // Passed as a function, so that projects and tabs are read when the state asks for them. A tab
  // of another server, or one without a directory, becomes an empty list and adds nothing.
  const { ensure, selected } = createServerStates("Permission", (bundle, key) =>
    createServerPermissionState(bundle, () => [
      ...bundle.projects.list().flatMap(({ worktree, sandboxes = [] }) => [worktree, ...sandboxes]),
      ...tabs.store.flatMap((tab) => (tab.server === key && tabs.placeOf(tab)?.directory) || [])
    ])
  )

  // `selected()` runs inside the returned function, so that a function kept by a caller still
  // follows a change of server.
  const forward =
    <Given extends unknown[], Result>(pick: (state: ServerPermissionState) => (...args: Given) => Result) =>
    (...args: Given) =>
      pick(selected())(...args)

  return {
    ensureServerState: ensure,
    ready: () => selected().ready(),
    reply: forward((state) => state.reply),
    autoResponds: forward((state) => state.autoResponds),
    isAutoAccepting: forward((state) => state.isAutoAccepting),
    isAutoAcceptingDirectory: forward((state) => state.isAutoAcceptingDirectory),
    enableAutoAccept: forward((state) => state.enableAutoAccept),
    disableAutoAccept: forward((state) => state.disableAutoAccept),
    toggleAutoAccept: forward((state) => state.toggleAutoAccept),
    toggleAutoAcceptDirectory: forward((state) => state.toggleAutoAcceptDirectory)
  }
}
