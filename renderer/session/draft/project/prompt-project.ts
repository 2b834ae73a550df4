// The project in which a draft will start, and the choice of another one.

import { createMemo, createSignal, onCleanup } from "solid-js"
import { useDirectoryPicker } from "#renderer/dialogs/directory/picker.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useDraftID } from "#renderer/prompt/state/prompt.ts"
import { createWorkspacePlacements, useManagedWorkspaces } from "#renderer/state/project/managed-workspaces.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { ServerConnection, serverName } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Two steps, because the function returns an accessor and this is the type of the value it yields.
 */
export type PromptProjectControls = ReturnType<ReturnType<typeof createPromptProjectControls>>

/** `server` is set if several servers are listed. */
export type PromptProject = LocalProject & { server?: { key: string; name: string } }

/**
 * Must be called while a component is set up, because it reads contexts and registers a cleanup.
 * The accessor it returns yields a new object when the project list, the directory, the server or
 * the managed state changes, so read it again before each use.
 */
export function createPromptProjectControls() {
  const sdk = useSDK()
  const serverSDK = useServerSDK()
  const servers = useServer()
  const global = useGlobal()
  const tabs = useTabs()
  const draftID = useDraftID()
  const pickDirectory = useDirectoryPicker()
  const currentServer = () => serverSDK().server
  const hasSeveralServers = () => servers.list().length > 1
  // No key means the server of the current draft. A key that is no longer listed gives undefined,
  // and the callers then do nothing.
  const targetOf = (serverKey: string | undefined) => (serverKey ? servers.find(serverKey) : currentServer())

  const listedProjects = createMemo(() =>
    (hasSeveralServers() ? servers.list() : [currentServer()]).flatMap((connection) => {
      // False with a single server, and spreading false adds no property, so `server` stays unset
      // on those projects.
      const serverTag = hasSeveralServers() && {
        server: { key: ServerConnection.key(connection), name: serverName(connection) }
      }
      const isLocal = ServerConnection.builtin(connection)
      return global
        .ensureServerCtx(connection)
        .projects.list()
        .map((project) => ({ project: { ...project, ...serverTag }, isLocal }))
    })
  )
  // The current directory is added because it may not be a listed project, and the managed choice
  // asks about it below. Folders on other servers are left out.
  const placements = createWorkspacePlacements(() => [
    ...listedProjects().flatMap(({ project, isLocal }) => (isLocal ? [project.worktree] : [])),
    ...(ServerConnection.builtin(currentServer()) ? [sdk().directory] : [])
  ])
  const managedChoice = createManagedChoice(() => placements.isManaged(sdk().directory))

  function select(worktree: string, serverKey?: string) {
    const target = targetOf(serverKey)
    const draft = draftID()
    // While a managed folder is being prepared, another choice is refused. Otherwise the folder
    // would replace that choice as soon as it was ready.
    if (!target || !draft || managedChoice()?.pending) return
    const { projects } = global.ensureServerCtx(target)
    projects.open(worktree)
    projects.touch(worktree)
    // The old worktree belongs to the previous project, so it is cleared together with the move.
    tabs.updateDraft(draft, { server: ServerConnection.key(target), directory: worktree, worktree: undefined })
  }

  function add(title: string, serverKey?: string) {
    const server = targetOf(serverKey)
    if (!server) return
    void pickDirectory({
      server,
      title,
      onSelect(pickedPaths) {
        // Accepts one path, a list or nothing: "/a" and ["/a", "/b"] both give "/a", while null or
        // an empty list selects nothing.
        const [directory] = [pickedPaths].flat()
        if (directory) select(directory, serverKey)
      }
    })
  }

  // Projects on other servers are listed unchecked. Those on the built-in server must be user
  // folders, which keeps folders made by the app out of the list.
  const controls = createMemo(() => ({
    available: listedProjects().flatMap(({ project, isLocal }): PromptProject[] =>
      !isLocal || placements.isUserFolder(project.worktree) ? [project] : []
    ),
    directory: sdk().directory,
    server: hasSeveralServers() ? ServerConnection.key(currentServer()) : undefined,
    managed: managedChoice(),
    select,
    add
  }))
  return controls
}

/** A draft on the built-in server can use a folder that the app creates for it instead of a project. */
function createManagedChoice(isActive: () => boolean) {
  const workspaces = useManagedWorkspaces()
  const draftID = useDraftID()
  const sdk = useServerSDK()
  const tabs = useTabs()
  const { t } = useLanguage()
  const [pending, setPending] = createSignal(false)
  // Without a provider `workspaces` is undefined, and the choice isn't offered.
  const isOffered = () => Boolean(draftID() && workspaces?.authorized && ServerConnection.builtin(sdk().server))
  let isDisposed = false
  onCleanup(() => (isDisposed = true))

  async function select() {
    const draft = draftID()
    const identity = workspaces?.identity
    if (!draft || !workspaces || !isOffered() || isActive() || pending()) return
    // Checked again after the wait, because the user may have left the composer, switched drafts
    // or changed the account in the meantime. A folder made for the first account must not end up
    // in a draft of the second.
    const isValid = () => !isDisposed && isOffered() && draftID() === draft && workspaces.identity === identity
    setPending(true)
    try {
      const directory = await workspaces.ensure(draft)
      if (isValid())
        tabs.updateDraft(draft, { server: ServerConnection.key(sdk().server), directory, worktree: undefined })
    } catch (error) {
      console.warn("Could not prepare the draft's folder", error)
      if (isValid()) showToast({ variant: "error", description: t("quorvel.mode.failed") })
    } finally {
      // Also reset when the result was dropped, since `pending` blocks both this choice and the
      // selection of projects.
      setPending(false)
    }
  }

  return () => (isOffered() ? { active: isActive(), pending: pending(), select } : undefined)
}
