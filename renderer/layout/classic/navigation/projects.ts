// Opens a project at its last session, renames and closes it.

import { useNavigate } from "@solidjs/router"
import { batch, createSignal } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { useDirectoryPicker } from "#renderer/dialogs/directory/picker.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { adjacentItem } from "#renderer/kit/list/adjacent.ts"
import { samePath } from "#renderer/kit/path-key.ts"
import { getFilename } from "#renderer/kit/path.ts"
import type { State } from "#renderer/kit/state.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import type { ClassicRoute } from "#renderer/layout/classic/navigation/classic-route.ts"
import { useConversationNavigation } from "#renderer/layout/classic/navigation/conversation-navigation.ts"
import type { ClassicRecord } from "#renderer/layout/classic/record.ts"
import type { WorkspaceList } from "#renderer/layout/classic/workspace/workspace-list.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { displayName } from "#renderer/state/project/avatar.ts"
import { updateProject } from "#renderer/state/project/update.ts"
import { effectiveWorkspaceOrder } from "#renderer/state/project/workspace.ts"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import type { LocalProject, ServerBundle } from "#renderer/sync/server/bundle.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

/**
 * Choosing, closing and stepping through projects all end in `navigateToProject`, which looks for
 * a session to open and falls back to a draft. The search is asynchronous, so `opening` names the
 * target until it ends.
 */
export function createProjectNavigation(
  [record, update]: State<ClassicRecord>,
  route: ClassicRoute,
  workspaces: WorkspaceList
) {
  const currentBundle = useServerBundle({})
  const { projects } = useLayout()
  const navigate = useNavigate()
  const { t } = useLanguage()
  const pickDirectory = useDirectoryPicker()
  const conversations = useConversationNavigation()
  const requests = createFreshness()
  /** The root of the project whose session is being searched. */
  const [opening, setOpening] = createSignal<string>()
  const findProject = (directory: string) => projects.list().find(({ worktree }) => samePath(worktree, directory))

  async function navigateToProject(directory: string | undefined) {
    if (!directory) return
    const bundle = currentBundle()
    const root = route.projectRoot(directory)
    const isWanted = requests.supersede()
    bundle.projects.touch(root)
    setOpening(root)
    const session = await findSession(bundle, root)
    // When another navigation has taken over during the search, this one must stop before
    // `setOpening()`, or it would clear the newer one's target and open the wrong session.
    if (!isWanted()) return
    setOpening()
    if (session) conversations.open(session)
    else await conversations.openDraft(root)
  }

  /** Returns the session that was open last, or else the one that changed last. */
  async function findSession(bundle: ServerBundle, root: string) {
    const last = record.lastProjectSession[root]
    // A project that isn't in the list has no known workspaces, so its root is the only directory
    // to search.
    const knownDirectories = findProject(root) ? workspaces.workspaceIds(findProject(root)) : [root]
    // The server is asked for the directories only if the last session lies outside the known
    // ones. Without a last session, the known ones are enough.
    const isKnown = !last || knownDirectories.some((directory) => samePath(directory, last.directory))
    const directories = isKnown ? knownDirectories : await listDirectories(bundle, root)
    if (last) {
      const session = await bundle.sync.session.resolve(last.id).catch(() => undefined)
      if (session && isOpenable(session) && directories.some((path) => samePath(path, session.directory)))
        return session
      // Reached if the last session couldn't be resolved, is archived, belongs to a sub-agent or
      // lies in none of the directories. Its entry is dropped, so the next search doesn't try it
      // again.
      update((draft) => delete draft.lastProjectSession[root])
    }
    // A function, because it runs twice: first on the sessions that are already in the store,
    // which saves a request, and again after loading if there were none.
    const latest = () =>
      latestRootSession(directories.flatMap((path) => bundle.sync.peek(path, withoutBootstrap)[0].session))
    const loaded = latest()
    if (loaded) return loaded
    await Promise.all(directories.map((path) => bundle.sync.project.loadSessions(path)))
    return latest()
  }

  async function listDirectories({ sdk }: ServerBundle, root: string) {
    try {
      const { project } = sdk.createApi(root)
      // The ID of a listed project is used as it is; otherwise the server is asked which project
      // the root belongs to.
      const projectID = findProject(root)?.id ?? (await project.current()).id
      const directories = (await project.directories({ projectID })).map(({ directory }) => directory)
      return effectiveWorkspaceOrder(root, directories, record.workspaceOrder[root])
    } catch (error) {
      console.warn(`Could not list the directories of ${root}`, error)
      // A failed request narrows the search to the root instead of keeping the project from
      // opening.
      return [root]
    }
  }

  function chooseProject() {
    const bundle = currentBundle()
    void pickDirectory({
      server: bundle.sdk.server,
      title: t("command.project.open"),
      multiple: true,
      onSelect(picked) {
        // Turns no choice, one path or several into a list: nothing gives [], "a" gives ["a"], and
        // ["a", "b"] stays as it is. For an empty list, `navigateToProject` gets undefined and
        // does nothing.
        const directories = [picked ?? []].flat()
        // The paths belong to the server for which the dialog was opened, so the choice is dropped
        // if the window has changed to another one meanwhile.
        if (currentBundle() !== bundle) return
        // The batch lets dependents update once for all the chosen projects, before the navigation
        // to the first of them begins.
        batch(() => directories.toReversed().forEach(projects.open))
        void navigateToProject(directories[0])
      }
    })
  }

  // An unchanged name sends no request. A failure is shown as a toast and not thrown, so callers
  // needn't catch it.
  async function renameProject(project: LocalProject, name: string) {
    if (name === displayName(project)) return
    try {
      await updateProject(currentBundle(), project, { name: name === getFilename(project.worktree) ? "" : name })
    } catch (error) {
      showToast({ variant: "error", title: t("common.requestFailed"), description: formatServerError(error, t) })
    }
  }

  function closeProject(directory: string) {
    const index = projects.list().findIndex(({ worktree }) => samePath(worktree, directory))
    const project = projects.list()[index]
    if (!project) return
    // The neighbor and `isActive` must be read before the project is closed, since both depend on
    // the list. Of A, B and C, closing B leads to C, and closing C leads to B. Closing a project
    // that isn't the current one doesn't navigate.
    const next = projects.list()[index + 1] ?? projects.list()[index - 1]
    const isActive = route.project() === project
    projects.close(project.worktree)
    if (isActive && next) void navigateToProject(next.worktree)
    else if (isActive) navigate("/")
  }

  function navigateProjectByOffset(offset: number) {
    // Counts from the project that is being opened, so quick steps add up: from A, two steps of 1
    // in the list A, B, C reach C even if B's session is still being searched.
    const index = projects.list().findIndex(({ worktree }) => worktree === (opening() ?? route.root()))
    void navigateToProject(adjacentItem(projects.list(), index, offset)?.worktree)
  }

  /** The current project, or the one that is being opened. */
  const current = () => (opening() ? findProject(opening()!) : route.project())

  return {
    current,
    /** The project of the panel. Without a current one, it is the last used one. */
    panelProject: () => current() ?? findProject(currentBundle().projects.last() ?? "") ?? projects.list()[0],
    navigateToProject,
    navigateProjectByOffset,
    chooseProject,
    renameProject,
    closeProject
  }
}

const withoutBootstrap = { bootstrap: false }

/** Excludes sub-agents' sessions, which take no prompts. */
const isOpenable = (session: Session) => !session.parentID && !isArchived(session)

/**
 * On a tie, the earlier entry stays: for update times 5, 9 and 9, the first 9 wins. Without an
 * openable session, the result is undefined.
 */
const latestRootSession = (sessions: readonly Session[]) =>
  sessions
    .filter(isOpenable)
    .reduce<Session | undefined>(
      (latest, session) => (latest && latest.time.updated >= session.time.updated ? latest : session),
      undefined
    )
