/*
 * Provides the layout of one server to the components: sidebar, file tree, terminal, review,
 * projects and the state of each session. Reads go through accessors to one persisted record, and
 * setters change that record through `update`, so a change reaches whatever reads the value.
 * Projects are the exception, as they come from the server's bundle. The session state shares the
 * same storage and asks `hasTab` which sessions are still open.
 */
import { createSimpleContext } from "#renderer/kit/simple-context.tsx"
import { SessionStateKey } from "#renderer/platform/scope.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { createLayoutStorage, type LayoutRecord } from "#renderer/state/layout/record.ts"
import { createLayoutSessionState } from "#renderer/state/layout/session/session-layout-state.ts"
import { rootFor } from "#renderer/state/project/workspace.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServerBundle, useServerSDK } from "#renderer/sync/server/server-choice.ts"

/** Uses the server at the time when it is mounted, so it must be keyed by server. */
export const { provider: LayoutProvider, use: useLayout } = createSimpleContext({ name: "Layout", init: createLayout })

function createLayout() {
  const sdk = useServerSDK()
  const tabs = useTabs()
  const { general } = useSettings()
  // Scope and key are read once, so this storage stays with the first server even if the accessor
  // changes later.
  const storage = createLayoutStorage(sdk().scope, ServerConnection.key(sdk().server))
  const [layout, update, ready] = storage

  // Compares only the session ID, so a tab counts whatever directory the key names.
  function hasTab(key: string) {
    const { sessionID } = SessionStateKey.parse(key)
    return tabs.store.some((tab) => tab.type === "session" && tab.sessionId === sessionID)
  }

  // The functions look up the panel on each call and keep no copy, so `toggle` inverts the value
  // stored at that moment.
  function switchOf(name: "sidebar" | "fileTree" | "mobileSidebar") {
    const set = (opened: boolean) => update((draft) => (draft[name].opened = opened))
    const opened = () => layout[name].opened
    return { opened, open: () => set(true), close: () => set(false), toggle: () => set(!opened()) }
  }

  const widthOf = (name: "sidebar" | "fileTree" | "session") => ({
    width: () => layout[name].width,
    resize: (width: number) => update((draft) => (draft[name].width = width))
  })

  return {
    ready,
    projects: createLayoutProjects(),
    sidebar: {
      ...switchOf("sidebar"),
      ...widthOf("sidebar"),
      // Returns an accessor for one project. A stored `false` is kept, because `??` uses the
      // default only for a project without a choice of its own.
      workspaces: (worktree: string) => () => layout.sidebar.workspaces[worktree] ?? layout.sidebar.workspacesDefault,
      setWorkspaces: (worktree: string, shown: boolean) =>
        update((draft) => (draft.sidebar.workspaces[worktree] = shown))
    },
    fileTree: {
      ...switchOf("fileTree"),
      // Must come after the spread, whose `opened` it replaces. The setting can hide the tree
      // without changing the stored value, so the tree returns as it was when the setting is
      // turned on again.
      opened: () => general.showFileTree() && layout.fileTree.opened,
      ...widthOf("fileTree"),
      tab: () => layout.fileTree.tab,
      setTab: (tab: LayoutRecord["fileTree"]["tab"]) => update((draft) => (draft.fileTree.tab = tab))
    },
    mobileSidebar: { ...switchOf("mobileSidebar"), hide: switchOf("mobileSidebar").close },
    session: widthOf("session"),
    terminal: {
      height: () => layout.terminal.height,
      opened: () => layout.terminal.opened,
      resize: (height: number) => update((draft) => (draft.terminal.height = height))
    },
    review: {
      diffStyle: () => layout.review.diffStyle,
      setDiffStyle: (style: LayoutRecord["review"]["diffStyle"]) => update((draft) => (draft.review.diffStyle = style))
    },
    ...createLayoutSessionState(storage, hasTab)
  }
}

function createLayoutProjects() {
  const sdk = useServerSDK()
  const bundle = useServerBundle({ server: () => sdk().server })
  // Reads the project list on each call, so projects that arrive after mounting are taken into
  // account.
  const rootOf = (directory: string) => rootFor(directory, bundle().sync.data.project)
  return {
    list: () => bundle().projects.list(),
    /** Opens a project. For a sandbox, opens the project to which it belongs. */
    open: (directory: string) => bundle().projects.open(rootOf(directory)),
    close: (directory: string) => bundle().projects.close(directory),
    move: (directory: string, index: number) => bundle().projects.move(directory, index)
  }
}
