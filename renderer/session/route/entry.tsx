// The start route: chooses a directory and opens a draft there.

import { useNavigate } from "@solidjs/router"
import { createEffect, createMemo, createResource, Match, Switch, untrack } from "solid-js"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { FailureLine } from "#renderer/session/page/failure.tsx"
import { SessionNotice, SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { useManagedWorkspaces } from "#renderer/state/project/managed-workspaces.ts"
import { draftHref } from "#renderer/state/route/address.ts"
import { useInterfaceSlots } from "#renderer/state/slots.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { WindowTab } from "#renderer/state/tabs/window-tab.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

/**
 * Renders only the status. The effect in `createEntry` does the opening and replaces this route,
 * so a start without delay or failure needs no content here.
 */
export function ConversationEntry() {
  const entry = createEntry()
  const { t } = useLanguage()
  const isSlow = createDelayedPending(entry.loading)
  return (
    <SessionPanelFrame>
      <SessionNotice>
        <Switch>
          <Match when={isSlow()}>
            <LoadingStatus>{t("quorvel.mode.preparing")}</LoadingStatus>
          </Match>
          <Match when={entry.hasFailed()}>
            <FailureLine onRetry={entry.retry}>{t("quorvel.mode.failed")}</FailureLine>
          </Match>
        </Switch>
      </SessionNotice>
    </SessionPanelFrame>
  )
}

/** The last used project, or the first one if the user has closed that. */
const conversationDirectory = (last: string | undefined, projects: readonly { worktree: string }[]) =>
  (projects.find(({ worktree }) => worktree === last) ?? projects[0])?.worktree

/**
 * First waits for readiness, then looks for a draft to show, then for a directory to open one in.
 * The default directory is loaded only if both a draft and a preferred directory are missing.
 */
function createEntry() {
  const server = useServer()
  const tabs = useTabs()
  const slots = useInterfaceSlots()
  const query = useQueryText()
  const bundle = useServerBundle({})
  const workspaces = useManagedWorkspaces()
  const navigate = useNavigate()
  const continuedID = untrack(() => query("draftId"))
  const newID = crypto.randomUUID()
  // Falls back to the new ID if the address names a draft that is no longer open. The folder is
  // prepared under this same ID, so folder and draft belong together.
  const draftID = () => (continuedDraft() && continuedID) ?? newID

  // The first launch creates a project and opens a draft in it, so this waits for it.
  const [startup] = createResource(() => Promise.allSettled([slots.startup]))
  const isReadyToOpen = () => Boolean(startup()) && server.ready() && tabs.ready() && (workspaces?.authorized ?? true)
  const managedWorkspaces = () => (ServerConnection.builtin(bundle().sdk.server) ? workspaces : undefined)
  // With managed workspaces there is no preferred project: each draft gets a folder for its own ID
  // through `loadDefaultDirectory`.
  const preferredDirectory = () =>
    managedWorkspaces() ? undefined : conversationDirectory(server.projects.last(), server.projects.list())

  // An empty `directory` from the server falls back to its home folder.
  async function loadDefaultDirectory() {
    const { queryClient, sync } = bundle()
    const managedDirectory = managedWorkspaces()?.ensure(draftID())
    if (managedDirectory) return managedDirectory
    const { directory, home } = await queryClient.fetchQuery(sync.queryOptions.path())
    return directory || home
  }

  /** The draft that the user was writing when its server went down. */
  const continuedDraft = () => tabs.findDraft(continuedID)
  const isOnServer = (tab: WindowTab) => tab.server === server.key()

  /** An existing draft that is opened as it is. One without text is reused instead of opening another tab. */
  const existingDraft = createMemo(() => {
    if (!isReadyToOpen()) return undefined
    const draft = continuedDraft()
    // A continued draft of another server yields undefined here, so that `openIn` moves it to the
    // selected server. A blank draft must not take its place.
    if (draft) return isOnServer(draft) ? draft : undefined
    // A prompt in the address needs a draft of its own, so no blank one is reused.
    return query("prompt") ? undefined : tabs.findBlankDraft(isOnServer)
  })
  // While this is false the resource below doesn't fetch. Its `catch` turns an error into an
  // undefined value, because reading a rejected resource would throw in the effect.
  const needsDefault = createMemo(() => isReadyToOpen() && !existingDraft() && !preferredDirectory())
  const [defaultDirectory, { refetch }] = createResource(needsDefault, () =>
    loadDefaultDirectory().catch((error: unknown) => void console.warn("Found no directory for a new draft", error))
  )

  // A continued draft that gets here belongs to another server, as one on the selected server
  // would have been shown as it is. It keeps its ID and changes server and directory, and its
  // worktree is cleared.
  function openIn(directory: string, chooseProject: boolean) {
    if (continuedDraft()) {
      tabs.updateDraft(draftID(), { server: server.key(), directory, worktree: undefined })
      return navigate(draftHref(draftID()), { replace: true })
    }
    // Passes the ID that `loadDefaultDirectory` has already used for the folder.
    const navigation = { draftID: newID, replace: true, chooseProject }
    void tabs.newDraft({ server: server.key(), directory }, query("prompt"), undefined, navigation)
  }

  // Opening a draft changes the tabs, which the effect depends on. Without this flag it could run
  // again and open a second one.
  let hasOpened = false
  createEffect(() => {
    const draft = existingDraft()
    const directory = isReadyToOpen() && (preferredDirectory() ?? defaultDirectory())
    if (!(draft || directory) || hasOpened) return
    hasOpened = true
    // Untracked, so that reading the address and the tabs while opening adds no dependencies to
    // the effect.
    untrack(() => {
      const chooseProject = query("choose-project") === "1"
      if (draft) tabs.showBlankDraft(draft, { chooseProject, replace: true })
      else if (directory) openIn(directory, chooseProject)
    })
  })

  return {
    loading: () => defaultDirectory.loading,
    // The resource has finished but holds no directory. During a retry its state is "refreshing",
    // so the failure line disappears until the new attempt ends.
    hasFailed: () => needsDefault() && defaultDirectory.state === "ready" && !defaultDirectory(),
    retry: () => void refetch()
  }
}
