// Asks for confirmation before a workspace is deleted or reset, and tells what would be lost.

import { createResource, type JSX, Match, onCleanup, Show, Switch } from "solid-js"
import { Dynamic } from "solid-js/web"
import { ConfirmationDialog } from "#renderer/kit/dialog/controlled.tsx"
import { useClassicLayout, type WorkspaceQuestion } from "#renderer/layout/classic/classic-layout-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { isArchived } from "#renderer/sync/directory/trim.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { listAllSessions } from "#renderer/sync/read/session-lists.ts"
import type { ServerSDK } from "#renderer/sync/server/sdk.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * Shows the dialog for the question held by the layout controller. `keyed` builds a new dialog for
 * each question, so the check for changes starts afresh and never carries over from another
 * workspace.
 */
export function WorkspaceDialogs() {
  const sync = useServerSync()
  const { projects } = useLayout()
  const { question, closeQuestion, changes, workspaces } = useClassicLayout()

  /** The name that the user knows, which may differ from the folder's. */
  function nameOf({ root, directory }: WorkspaceQuestion) {
    // Only the branch is wanted here, so the directory is not loaded for it.
    const [{ vcs }] = sync().child(directory, { bootstrap: false })
    const project = projects.list().find(({ worktree }) => worktree === root)
    return workspaces.workspaceLabel(directory, vcs.branch, project?.id)
  }

  // Closing the question removes the dialog, but the question is passed in as an argument and the
  // change runs in the controller, so both survive. Nothing waits for the result, as the change
  // shows its own messages.
  function confirm({ change, root, directory }: WorkspaceQuestion) {
    closeQuestion()
    void (change === "delete" ? changes.deleteWorkspace : changes.resetWorkspace)(root, directory)
  }

  return (
    <Show when={question()} keyed>
      {(question) => (
        <Dynamic
          component={question.change === "delete" ? DialogDeleteWorkspace : DialogResetWorkspace}
          directory={question.directory}
          name={nameOf(question)}
          onConfirm={() => confirm(question)}
          onCancel={closeQuestion}
        />
      )}
    </Show>
  )
}

interface WorkspaceDialogProps {
  directory: string
  name: string
  onConfirm: () => void
  onCancel: () => void
}

function DialogDeleteWorkspace(props: WorkspaceDialogProps) {
  const { t } = useLanguage()
  const changes = createChangeCheck(() => props.directory)
  return (
    <ConfirmationDialog
      open
      title={t("workspace.delete.title")}
      description={
        <>
          {t("workspace.delete.confirm", { name: props.name })}
          <Status changes={changes} />
        </>
      }
      error={changes.warning()}
      confirmDisabled={changes.loading()}
      confirmLabel={t("workspace.delete.button")}
      cancelLabel={t("common.cancel")}
      onConfirm={() => void changes.confirm(props.onConfirm)}
      onCancel={() => props.onCancel()}
    />
  )
}

function DialogResetWorkspace(props: WorkspaceDialogProps) {
  const sdk = useServerSDK()
  const { t, plural } = useLanguage()
  const changes = createChangeCheck(() => props.directory)
  // A false source keeps the resource from fetching, so the sessions are counted only after the
  // check for changes has ended, even if it ended with an error.
  const [sessions] = createResource(
    () => !changes.loading() && props.directory,
    (directory) => countOpenSessions(sdk(), directory)
  )
  // Empty until the count is known, so that "none" is not claimed too early; 0 has a text of its
  // own, and other counts use the plural forms.
  const archived = () => {
    const count = sessions()
    if (count === undefined) return ""
    return count === 0 ? t("workspace.reset.archived.none") : plural("workspace.reset.archived", count)
  }
  return (
    <ConfirmationDialog
      open
      title={t("workspace.reset.title")}
      description={
        <>
          {t("workspace.reset.confirm", { name: props.name })}
          <Status changes={changes}>
            <p>{archived()}</p>
            <p>{t("workspace.reset.note")}</p>
          </Status>
        </>
      }
      error={changes.warning()}
      confirmDisabled={changes.loading()}
      confirmLabel={t("workspace.reset.button")}
      cancelLabel={t("common.cancel")}
      onConfirm={() => void changes.confirm(props.onConfirm)}
      onCancel={() => props.onCancel()}
    />
  )
}

type ChangeCheck = ReturnType<typeof createChangeCheck>

/**
 * Tells that the check is running or that it found nothing. The loading case must come first,
 * because `warning()` is also undefined then and the second case would match. If there is a
 * warning neither text appears, as the dialog shows it as its error; the children are shown in
 * every case.
 */
function Status(props: { changes: ChangeCheck; children?: JSX.Element }) {
  const { t } = useLanguage()
  return (
    <>
      <Switch>
        <Match when={props.changes.loading()}>
          <p role="status">{t("workspace.status.checking")}</p>
        </Match>
        <Match when={!props.changes.warning()}>
          <p role="status">{t("workspace.status.clean")}</p>
        </Match>
      </Switch>
      {props.children}
    </>
  )
}

/**
 * Holds the check that both dialogs share. It starts when the dialog is created, and its `loading`
 * disables the confirm button until there is a result.
 */
function createChangeCheck(directory: () => string) {
  const sdk = useServerSDK()
  const { t } = useLanguage()
  const [dirty, { refetch }] = createResource(directory, (path) => isDirty(sdk(), path))
  let isOpen = true
  // Lets `confirm` notice that the dialog was closed during its second check, so that a cancelled
  // change is not carried out.
  onCleanup(() => (isOpen = false))

  // The error is tested before `dirty()` is read, because reading a failed resource throws.
  function warning() {
    if (dirty.loading) return undefined
    if (dirty.error) return t("workspace.status.error")
    return dirty() ? t("workspace.status.dirty") : undefined
  }

  /** Checks again first, as the agent may have changed files since the dialog was opened. */
  async function confirm(proceed: () => void) {
    // Proceeds only if the second check gives the warning that the user already saw. If none was
    // shown and files have changed since, the warning appears and nothing happens; pressing again,
    // with the warning unchanged, proceeds. The same holds for a failed check, so its error
    // doesn't block the change for good.
    const shownWarning = warning()
    await refetch()
    if (isOpen && warning() === shownWarning) proceed()
  }

  return { loading: () => dirty.loading, warning, confirm }
}

/** Also true for commits that exist only on the workspace's branch, as they would be lost too. */
async function isDirty({ api, client }: ServerSDK, directory: string) {
  const location = { directory }
  const [uncommitted, committed, { data: vcs }] = await Promise.all([
    api.vcs.status({ location }),
    api.vcs.diff({ location, mode: "branch", context: 0 }),
    client.vcs.get({ directory })
  ])
  // Either kind of change is enough, and this comes before the test of branches, so uncommitted
  // files are reported even where commits can't be compared.
  if (uncommitted.data.length > 0 || committed.data.length > 0) return true
  // On the default branch itself, or if none is known, an empty diff proves nothing about commits.
  // Throwing makes the dialog say that the check failed instead of that there is nothing to lose.
  const isCompared = vcs.default_branch && vcs.branch !== vcs.default_branch
  if (!isCompared) throw new Error(`There is no other branch to compare the commits of ${directory} with`)
  return false
}

/**
 * Leaves out archived sessions, as a reset archives only the open ones: of 5 sessions with 2
 * archived, the dialog speaks of 3.
 */
async function countOpenSessions({ api }: ServerSDK, directory: string) {
  const sessions = await listAllSessions(api.session, { directory, order: "desc" }).catch((error: unknown) => {
    console.warn(`Could not list the sessions of ${directory}`, error)
    return []
  })
  return sessions.filter((session) => !isArchived(session)).length
}
