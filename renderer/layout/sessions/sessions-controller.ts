// Connects the sidebar's list, marks and actions with the window's tabs and the workbench.

import { useNavigate } from "@solidjs/router"
import { batch, createEffect, createMemo, createSignal, on, startTransition, untrack } from "solid-js"
import type { Session } from "#common/records/session.ts"
import { useProjectDialog } from "#renderer/dialogs/project/open.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { createSidebarSessionActivity } from "#renderer/layout/sessions/activity.ts"
import { createSidebarDraftSession } from "#renderer/layout/sessions/draft.ts"
import { createSidebarProjectState } from "#renderer/layout/sessions/list/project-state.ts"
import { projectOf } from "#renderer/layout/sessions/list/projects.ts"
import { sessionAfter, sidebarRows } from "#renderer/layout/sessions/list/sessions-rows.ts"
import { createSidebarOrganization } from "#renderer/layout/sessions/organization.ts"
import { createSidebarActions } from "#renderer/layout/sessions/sessions-actions.ts"
import { createSessionStart } from "#renderer/layout/sessions/start.ts"
import { adoptStoredPrompts } from "#renderer/layout/sessions/stored-prompts.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { isStillDraft } from "#renderer/prompt/send/promote.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useNotification } from "#renderer/state/notification/notification.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { legacySessionHref, sessionHref } from "#renderer/state/route/address.ts"
import { UNDO_MS } from "#renderer/state/session/archive.ts"
import type { ShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, tabKey } from "#renderer/state/tabs/window-tab.ts"
import type { ListedSession } from "#renderer/sync/mirror/home.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"

export type SessionSidebarController = ReturnType<typeof createSessionSidebarController>

export function createSessionSidebarController(sidebar: ShellSidebar) {
  const server = useServer()
  const bundle = useServerBundle({})
  const tabs = useTabs()
  const platform = usePlatform()
  const notification = useNotification()
  const navigate = useNavigate()
  const layout = useLayout()
  const { t } = useLanguage()
  const hasTabs = useSettings().general.newLayoutDesigns
  const scope = createMemo(() => JSON.stringify([sidebar.identity(), server.scope()]))
  const authorized = createMemo(() => sidebar.authorized())
  const homeSessions = () => bundle().sync.homeSessions
  const organization = createSidebarOrganization(scope)
  const projectState = createSidebarProjectState(scope)
  const showProjectDialog = useProjectDialog()
  const [showsArchive, setShowsArchive] = createSignal(false)

  const shownTab = createMemo(() => (tabs.current()?.server === server.key() ? tabs.current() : undefined))
  const activeDraft = createMemo(() => {
    const tab = shownTab()
    return tab?.type === "draft" ? tab : undefined
  })
  const activeID = createMemo(() => {
    const tab = shownTab()
    const route = tabs.route()
    if (hasTabs()) return tab?.type === "session" ? tab.sessionId : undefined
    if (route.type !== "session") return undefined
    return bundle().sync.session.lineage.peek(route.sessionId)?.root.id ?? route.sessionId
  })
  const shownDirectory = createMemo(() => {
    const route = tabs.route()
    if (route.type === "dir-new-sesssion") return route.dir
    return activeDraft()?.directory ?? bundle().sync.session.get(activeID() ?? "")?.directory
  })

  const rows = createMemo(() => {
    if (!authorized() || !organization.ready()) return []
    return sidebarRows({
      sessions: homeSessions()
        .sessions()
        .filter(({ id }) => !isStillDraft(id)),
      archived: homeSessions().archived(),
      opened: bundle().projects.list(),
      organization: organization.arrangement(),
      drafts: tabs.listedDrafts().filter((draft) => draft.server === server.key()),
      expanded: projectState.expanded,
      limit: projectState.limit,
      showsArchive: showsArchive(),
      loaded: homeSessions().status() === "loaded"
    })
  })

  const turnActivity = createSidebarSessionActivity({
    statuses: () => bundle().sync.session.data.session_status,
    selected: activeID,
    events: () => bundle().sdk.event
  })
  const notices = () => notification.ensureServerState(server.key()).session
  const activity = {
    isWorking: turnActivity.working,
    isUnread: (id: string) =>
      organization.isUnread(id) || (id !== activeID() && (turnActivity.unread(id) || notices().unseenCount(id) > 0)),
    markViewed(id: string) {
      turnActivity.markViewed(id)
      notices().markViewed(id)
      organization.markUnread(id, false)
    }
  }

  const sessionStart = createSessionStart({
    sidebar,
    scope,
    bundle,
    shownDirectory,
    openDraft,
    onStarted(directory) {
      recordProjectUse(directory)
      projectState.expand(projectOf(directory))
    }
  })
  const menu = createSidebarActions({
    organization,
    scope,
    sdk: () => bundle().sdk,
    openWindow,
    remember,
    open,
    prepareRemoval
  })
  const draftMenu = createSidebarDraftSession({ scope, server: bundle, tabs, remember })

  createEffect(() => authorized() && homeSessions().watch())
  // oxlint-disable-next-line solid/reactivity -- the accessors are handed on, not read
  adoptStoredPrompts(bundle, authorized)
  createEffect(on(activeID, (id) => id && activity.markViewed(id), { defer: true }))
  createEffect(() =>
    bundle().sdk.event.listen(({ details: { type, properties } }) => {
      if (type === "session.deleted") organization.remove(properties.info.id)
    })
  )

  const href = ({ id }: ListedSession) => sessionHref(server.key(), id)

  function open(session: ListedSession) {
    sidebar.showConversation({ sessionID: session.id })
    sessionStart.preparation.cancel()
    activity.markViewed(session.id)
    sidebar.reveal()
    recordProjectUse(session.directory)
    return showSession(session)
  }

  function showSession({ id, directory }: ListedSession) {
    if (hasTabs())
      return startTransition(() => tabs.select(tabs.addSessionTab({ server: server.key(), sessionId: id })))
    layout.mobileSidebar.hide()
    return startTransition(() => navigate(legacySessionHref(directory, id)))
  }

  function openDraft(draft: DraftTab) {
    sidebar.showConversation({ draftID: draft.draftID })
    sessionStart.preparation.cancel()
    sidebar.reveal()
    return tabs.openDraft(draft)
  }

  async function discardDraft(draft: DraftTab) {
    const title = tabs.info[tabKey(draft)]?.title
    const restore = await tabs.discardDraft(draft)
    if (!title) return
    showToast({
      title: t("quorvel.sessions.draftDeleted", { title }),
      subjectID: draft.draftID,
      duration: UNDO_MS,
      actions: [{ label: t("common.undo"), onClick: restore }]
    })
  }

  async function openWindow(session: ListedSession) {
    if (platform.openSessionWindow) await platform.openSessionWindow(href(session))
    else window.open(href(session), "_blank", "noopener")
  }

  /** Folders that the app has created are not projects, or the list of projects would grow with every conversation. */
  function recordProjectUse(directory: string) {
    if (isManagedFolder(directory)) return
    const { projects } = bundle()
    const listed = projects.list().find(({ worktree }) => projectOf(worktree) === projectOf(directory))
    if (!listed) projects.open(directory)
    projects.touch(listed?.worktree ?? directory)
  }

  /** Opens the project first, as its name and icon are stored in the list of opened projects. */
  function editProject(directory: string) {
    const { projects, sdk } = bundle()
    const find = () => projects.list().find(({ worktree }) => projectOf(worktree) === directory)
    if (!find()) projects.open(directory)
    return showProjectDialog(sdk.server, find)
  }

  function remember(session: Session) {
    batch(() => {
      homeSessions().remember(session)
      bundle().sync.session.remember(session)
    })
  }

  // The server's event may remove the row before the request is answered, so its neighbor is determined in advance.
  function prepareRemoval({ id }: ListedSession) {
    const [wasActive, next] = untrack(() => [activeID() === id, sessionAfter(rows(), id)] as const)
    return async (deleted: boolean) => {
      if (deleted) {
        homeSessions().remove(id)
        bundle().sync.session.evict(id)
      }
      // Done before the tab closes, or the neighboring tab would appear for a moment.
      if (wasActive) await (next ? open(next) : startTransition(() => navigate("/")))
      await tabs.removeSessions({ server: server.key(), sessionIDs: [id] })
    }
  }

  return {
    ...sessionStart,
    sidebar,
    organization,
    projectState,
    activity,
    menu,
    draftMenu,
    rows,
    showsArchive,
    toggleArchive: () => void setShowsArchive(!showsArchive()),
    loading: () => homeSessions().status() === "loading" && homeSessions().sessions().length === 0,
    error: () => homeSessions().status() === "failed",
    retry: () => void homeSessions().refresh(),
    menuDisabled: () => menu.state.busy || draftMenu.busy() || !organization.ready() || !authorized(),
    /** The key of the current row. Undefined while the documents are shown instead of the conversation. */
    currentKey() {
      const draft = activeDraft()
      return sidebar.documentsActive() ? undefined : draft ? tabKey(draft) : activeID()
    },
    shownDirectory,
    href,
    open,
    openDraft,
    discardDraft,
    editProject
  }
}
