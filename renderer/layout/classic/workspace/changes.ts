// Creates, resets and deletes workspaces. Each takes several requests, which continue while the user is elsewhere: they
// use the server that they started with, and navigate only if the window still shows that server.

import { batch, onCleanup } from "solid-js"
import { pathKey, samePath } from "#renderer/kit/path-key.ts"
import type { State } from "#renderer/kit/state.ts"
import { dismissToast, showToast } from "#renderer/kit/toast/toast.ts"
import type { ClassicRoute } from "#renderer/layout/classic/navigation/classic-route.ts"
import { useConversationNavigation } from "#renderer/layout/classic/navigation/conversation-navigation.ts"
import type { ClassicRecord } from "#renderer/layout/classic/record.ts"
import type { WorkspaceList } from "#renderer/layout/classic/workspace/workspace-list.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import { listAllSessions } from "#renderer/sync/read/session-lists.ts"
import type { LocalProject, ServerBundle } from "#renderer/sync/server/bundle.ts"
import { formatServerError } from "#renderer/sync/server/error.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"
import { clearWorkspaceTerminals } from "#renderer/terminal/list/record.ts"

/**
 * Must be called while a component is set up, since it uses context hooks and `onCleanup`. The
 * functions that it returns may outlive that component: `isMounted` then stops them from
 * navigating, but not from finishing their requests and updating the record.
 */
export function createWorkspaceChanges(
  [record, update]: State<ClassicRecord>,
  route: ClassicRoute,
  list: WorkspaceList
) {
  const currentBundle = useServerBundle({})
  const platform = usePlatform()
  const conversations = useConversationNavigation()
  const { t } = useLanguage()
  let [isMounted, isCreating] = [true, false]
  onCleanup(() => (isMounted = false))

  // Compares bundles by identity, so it is false as soon as the window has turned to another
  // server.
  const isShown = (bundle: ServerBundle) => isMounted && currentBundle() === bundle
  const isOpen = (directory: string) => samePath(route.directory() ?? "", directory)

  function showFailure(key: "create" | "delete" | "reset", error: unknown) {
    console.warn(`Could not ${key} a workspace`, error)
    const description = formatServerError(error, t, t("common.requestFailed"))
    showToast({ variant: "error", title: t(`workspace.${key}.failed.title`), description })
  }

  async function createWorkspace(project: LocalProject) {
    // Taken before the first `await`, because `currentBundle()` may give another server later.
    const bundle = currentBundle()
    const { worktrees, client } = bundle.sdk
    const root = project.worktree
    // A second call while the first request is running does nothing, so a double click creates one
    // workspace.
    if (isCreating) return
    isCreating = true
    try {
      const request = async () => (await client.worktree.create({ directory: root })).data
      // The lock is released as soon as the creation request settles, whether or not it succeeded.
      // The wait for the outcome below is not covered, so another workspace can be created during
      // it.
      const { directory } = await worktrees.create(root, request).finally(() => (isCreating = false))
      // Batched so that the new workspace appears expanded and in its place in one update.
      batch(() => {
        list.setExpanded(directory, true)
        update((draft) => {
          // The new directory goes first and the root is left out: with root `/p`, an order of
          // `/p`, `/p/a` and a new `/p/b` becomes `/p/b`, `/p/a`.
          const others = withoutPaths(record.workspaceOrder[root] ?? [], [root, directory])
          draft.workspaceOrder[root] = [directory, ...others]
        })
      })
      if (isShown(bundle)) conversations.openNew(directory)
      // The directory is known before the workspace's final outcome. A failure reported later is
      // thrown, so that it reaches the same message as a failed request.
      const outcome = await worktrees.outcome(directory)
      if (outcome?.status === "failed") throw new Error(outcome.message)
    } catch (error) {
      showFailure("create", error)
    }
  }

  async function deleteWorkspace(root: string, directory: string) {
    // The root is the project itself and is never deleted as a workspace.
    if (samePath(root, directory)) return
    const bundle = currentBundle()
    const { sdk, sync } = bundle
    // Its page must not go on reading a folder that is being deleted.
    if (isOpen(directory)) conversations.openNew(root)
    // The request is addressed to the root, as the workspace's own directory is what gets removed.
    const request = () => sdk.client.worktree.remove({ directory: root, worktreeRemoveInput: { directory } })
    try {
      // A failure returns from the `catch`, so the local traces below are erased only once the
      // server has removed the directory.
      await sdk.worktrees.change(directory, () => sync.project.changeWorktree(directory, "remove", request))
    } catch (error) {
      return showFailure("delete", error)
    }
    sdk.worktrees.forget(directory)
    clearWorkspaceTerminals(directory, [], platform, sdk.scope)
    // One batch, so that nothing is drawn with the workspace gone from the project but still in
    // the record. The changes go to the captured bundle, even if another server is shown by now.
    batch(() => {
      sync.update((draft) => {
        draft.project = draft.project.map((project) => ({
          ...project,
          sandboxes: withoutPaths(project.sandboxes, [directory])
        }))
      })
      forgetWorkspace(root, directory)
      bundle.projects.remove(directory)
      bundle.projects.open(root)
    })
    // Checked again, since the user may have gone back to the workspace while it was being
    // deleted.
    if (isShown(bundle) && isOpen(directory)) conversations.openNew(root)
  }

  // Removes what the record holds about a workspace. The last session and the order are stored
  // under the root, while name and expansion are stored under the directory's `pathKey`. The last
  // session is dropped only if it was in this directory, so one in a sibling workspace is kept.
  function forgetWorkspace(root: string, directory: string) {
    update((draft) => {
      const last = draft.lastProjectSession[root]
      if (last && samePath(last.directory, directory)) delete draft.lastProjectSession[root]
      if (draft.workspaceOrder[root]) draft.workspaceOrder[root] = withoutPaths(draft.workspaceOrder[root], [directory])
      delete draft.workspaceName[pathKey(directory)]
      delete draft.workspaceExpanded[pathKey(directory)]
    })
  }

  async function resetWorkspace(root: string, directory: string) {
    if (samePath(root, directory)) return
    const bundle = currentBundle()
    const { worktrees } = bundle.sdk
    // Stays until the `finally` below dismisses it, which happens after success and failure alike.
    const progress = showToast({
      subjectID: directory,
      persistent: true,
      title: t("workspace.resetting.title"),
      description: t("workspace.resetting.description")
    })
    try {
      await worktrees.change(directory, () => reset(bundle, root, directory))
    } catch (error) {
      return showFailure("reset", error)
    } finally {
      dismissToast(progress)
    }
    // Evaluated on the click, not when the message appears, so it does nothing if the server has
    // changed in between.
    const start = () => isShown(bundle) && conversations.openNew(directory)
    showToast({
      subjectID: directory,
      variant: "success",
      title: t("workspace.reset.success.title"),
      description: t("workspace.reset.success.description"),
      actions: [
        { label: t("command.session.new"), onClick: start },
        { label: t("common.dismiss"), onClick: "dismiss" }
      ]
    })
  }

  // The sessions are listed first, because their ids are needed to clear the terminals. Listing,
  // ending the instance and archiving only log their failures; a failure of the reset request
  // itself is passed on to `resetWorkspace`, which reports it.
  async function reset({ sdk, sync }: ServerBundle, root: string, directory: string) {
    const warn = (what: string) => logFailure(`${what} of ${directory}`)
    const sessions = await listAllSessions(sdk.api.session, { directory, order: "desc" }).catch(
      warn("list the sessions")
    )
    // If the listing failed, the terminals are cleared without session ids and nothing is
    // archived, but the reset goes on.
    const ids = sessions?.map(({ id }) => id) ?? []
    clearWorkspaceTerminals(directory, ids, platform, sdk.scope)
    await sdk.client.instance.dispose({ directory }).catch(warn("end the instance"))

    const request = () => sdk.client.worktree.reset({ directory: root, worktreeResetInput: { directory } })
    await sync.project.changeWorktree(directory, "reset", request)
    // Only with protocol "v1" are the sessions archived from here.
    if ((await sdk.protocol) !== "v1") return
    const time = { archived: Date.now() }
    // Sessions already archived are skipped, so they keep their earlier time.
    const openSessions = sessions?.filter((session) => !isArchived(session)) ?? []
    // Each update catches its own error, so one that fails neither rejects the whole nor hinders
    // the others.
    await Promise.all(
      openSessions.map(({ id }) =>
        sdk.client.session.update({ sessionID: id, directory, time }).catch(warn(`archive the session ${id}`))
      )
    )
  }

  return { createWorkspace, deleteWorkspace, resetWorkspace }
}

/**
 * Compares with `samePath` instead of `===`, so that different spellings of a path count as one.
 * Returns a new array in the same order.
 */
const withoutPaths = (paths: readonly string[], removed: readonly string[]) =>
  paths.filter((path) => !removed.some((other) => samePath(path, other)))
