// Shows the project of a session, whether it is running, and whether it waits for the user.

import { type Accessor, createMemo, Show } from "solid-js"
import { ProjectAvatar } from "#renderer/kit/display/project-avatar.tsx"
import { SessionProgressIndicator } from "#renderer/kit/display/session-progress.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useNotification } from "#renderer/state/notification/notification.ts"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { awaitsUser } from "#renderer/state/permission/waiting.ts"
import { displayName, getProjectAvatarSource, getProjectAvatarVariant } from "#renderer/state/project/avatar.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import type { LocalProject } from "#renderer/sync/server/bundle.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import "./avatar.css"

interface TabAvatarProps {
  /**
   * Empty while nothing is known about the session.
   */
  directory: string
  /**
   * Without a project, the name comes from the directory, and "?" stands in if that name is empty.
   */
  project?: LocalProject | undefined
  /** Whether the project's image replaces the progress indicator on hover. True by default. */
  revealProjectOnHover?: boolean | undefined
}

export function SessionTabAvatar(props: TabAvatarProps & { server: string; sessionId: string }) {
  const state = useSessionTabAvatarState(
    () => props.server,
    () => props.directory,
    () => props.sessionId
  )
  return <SessionTabAvatarView {...props} unread={state.unread()} loading={state.loading()} />
}

/**
 * Takes accessors instead of values, so that a tab that gets another session or server updates its
 * state without being created again.
 */
function useSessionTabAvatarState(key: Accessor<string>, directory: Accessor<string>, id: Accessor<string>) {
  const server = useServer()
  const global = useGlobal()
  const permission = usePermission()
  const notification = useNotification()
  // Undefined if the server list has no connection for this key. The tab then counts as neither
  // unread nor loading.
  const sync = createMemo(() => {
    const connection = server.find(key())
    return connection && global.ensureServerCtx(connection).sync
  })

  const awaitsAnswer = createMemo(() => {
    const serverSync = sync()
    // The directory is part of the question to `awaitsUser`, so an unknown one means that nothing
    // waits.
    if (!serverSync || !directory()) return false
    return awaitsUser(serverSync, permission.ensureServerState(key()), { id: id(), directory: directory() })
  })

  return {
    // Tests `sync()` before it asks for the notification state, so that none is requested for a
    // server that isn't in the list. A pending question counts as unread even with 0 unseen
    // notifications.
    unread: () => awaitsAnswer() || (!!sync() && notification.ensureServerState(key()).session.unseenCount(id()) > 0),
    // A session that waits for an answer is still working, but must not look busy, since it can't
    // go on without the user. With a pending question, this is false and `unread` is true.
    loading: () => !awaitsAnswer() && (sync()?.session.data.session_working(id()) ?? false)
  }
}

function SessionTabAvatarView(props: TabAvatarProps & { unread: boolean; loading: boolean }) {
  const { t } = useLanguage()
  // Both flags can be true, for example when a working session has 2 unseen notifications. Working
  // wins then. Without a label, the span gets no image role either, so that assistive technology
  // doesn't announce a nameless image.
  const label = () => (props.loading ? t("session.tab.working") : props.unread ? t("session.tab.unread") : undefined)
  return (
    <span data-component="session-tab-avatar" role={label() ? "img" : undefined} aria-label={label()}>
      <Show when={props.loading}>
        <SessionProgressIndicator />
      </Show>
      <Show when={!props.loading || props.revealProjectOnHover !== false}>
        <ProjectAvatar
          fallback={displayName(props.project ?? { worktree: props.directory }) || "?"}
          icon={isManagedFolder(props.directory) ? "comment" : undefined}
          src={getProjectAvatarSource(props.project?.icon)}
          variant={getProjectAvatarVariant(props.project?.icon?.color)}
          unread={props.unread}
        />
      </Show>
    </span>
  )
}
