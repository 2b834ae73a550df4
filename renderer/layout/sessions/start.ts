// Starts a conversation from the sidebar: in a given folder, in the current one, or in one that the user picks.

import { useNavigate } from "@solidjs/router"
import { type Accessor, createComputed, on, onCleanup } from "solid-js"
import { useDirectoryPicker } from "#renderer/dialogs/directory/picker.tsx"
import { samePath } from "#renderer/kit/path-key.ts"
import { createState } from "#renderer/kit/state.ts"
import { NO_PROJECT } from "#renderer/layout/sessions/list/projects.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import {
  createSessionPreparation,
  type PreparationFailure,
  type PreparationPhase
} from "#renderer/session/draft/readiness/preparation.ts"
import { useManagedWorkspaces } from "#renderer/state/project/managed-workspaces.ts"
import { hasOwnFolder, isManagedFolder } from "#renderer/state/project/workspace.ts"
import type { ShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { DraftTab } from "#renderer/state/tabs/window-tab.ts"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"

export function createSessionStart(input: {
  sidebar: ShellSidebar
  scope: Accessor<string>
  bundle: Accessor<ServerBundle>
  /** The folder of the conversation on screen. */
  shownDirectory: Accessor<string | undefined>
  openDraft: (draft: DraftTab) => unknown
  onStarted: (directory: string) => void
}) {
  const { sidebar, scope, bundle } = input
  const tabs = useTabs()
  const navigate = useNavigate()
  const { t } = useLanguage()
  const workspaces = useManagedWorkspaces()
  const pickDirectory = useDirectoryPicker()
  const hasTabs = useSettings().general.newLayoutDesigns
  const [state, update] = createState<{ phase: PreparationPhase; error?: PreparationFailure | undefined }>({
    phase: "idle"
  })
  const managedWorkspaces = () => (ServerConnection.builtin(bundle().sdk.server) ? workspaces : undefined)

  // The connection isn't checked here: the draft's page does that while the user types.
  const preparation = createSessionPreparation({
    scope,
    async prepare(draftID, selected) {
      const directory = selected ?? (await managedWorkspaces()?.ensure(draftID))
      if (!directory) throw new Error("This server makes no folders for conversations")
      return directory
    },
    async commit(directory, draftID, signal) {
      if (!sidebar.authorized()) throw new Error("账号不可用")
      const server = ServerConnection.key(bundle().sdk.server)
      sidebar.showConversation({ draftID })
      await tabs.newDraft({ server, directory }, undefined, undefined, { draftID, signal })
      input.onStarted(directory)
      sidebar.reveal()
    },
    update: (phase, error) => update((draft) => Object.assign(draft, { phase, error }))
  })
  createComputed(on(scope, () => onCleanup(() => preparation.cancel(true))))

  async function start(directory: string) {
    const blankDraft = tabs.findBlankDraft((draft) => isInProject(directory, draft))
    if (!blankDraft) return preparation.run(directory === NO_PROJECT ? undefined : directory)
    await input.openDraft(blankDraft)
    input.onStarted(blankDraft.directory)
    // If the draft was open already, no page is created that would take the focus.
    focusEditor(activeEditor())
  }

  function isInProject(project: string, draft: DraftTab) {
    const isThere = project === NO_PROJECT ? hasOwnFolder(draft) : samePath(draft.directory, project)
    return isThere && draft.server === ServerConnection.key(bundle().sdk.server)
  }

  function startInCurrentFolder() {
    if (!sidebar.authorized()) return
    const { projects } = bundle()
    const service = managedWorkspaces()
    const directory = input.shownDirectory() ?? projects.last() ?? projects.list()[0]?.worktree
    if (!service) return directory ? start(directory) : showStartPage()
    return start(!directory || isManagedFolder(directory) ? NO_PROJECT : directory)
  }

  function showStartPage() {
    sidebar.showConversation()
    sidebar.reveal()
    navigate("/")
  }

  function selectFolder() {
    if (!sidebar.authorized()) return
    const scopeBefore = scope()
    void pickDirectory({
      server: bundle().sdk.server,
      title: t("command.project.open"),
      onSelect(picked) {
        const [directory] = [picked].flat()
        if (directory && scope() === scopeBefore) void start(directory)
      }
    })
  }

  // The classic design registers its own command.
  useCommand().register("project", () => [
    {
      id: "project.open",
      title: t("command.project.open"),
      category: t("command.category.project"),
      disabled: !hasTabs() || !sidebar.authorized(),
      onSelect: selectFolder
    }
  ])

  return {
    start,
    startInCurrentFolder,
    selectFolder,
    preparation,
    preparationError: () => state.error,
    preparing: () => state.phase !== "idle"
  }
}
