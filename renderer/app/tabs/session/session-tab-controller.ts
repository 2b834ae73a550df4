// The data of a session for its tab, and renaming it.

import { type Accessor, createEffect, createMemo, createSignal, untrack } from "solid-js"
import type { TabPreviewData } from "#renderer/app/tabs/session/preview.tsx"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { tabPrompt } from "#renderer/prompt/state/prompt-session.ts"
import { placeName } from "#renderer/state/project/avatar.ts"
import { shortenHome } from "#renderer/state/project/shorten-home.ts"
import { projectForDirectory, projectForSession } from "#renderer/state/project/workspace.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type SessionTab, tabKey } from "#renderer/state/tabs/window-tab.ts"
import { serverName } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { sessionTitle } from "#renderer/sync/session/title.ts"

export function createSessionTab(tab: Accessor<SessionTab>) {
  const tabs = useTabs()
  const server = useServer()
  const global = useGlobal()
  const { t } = useLanguage()
  const report = useRequestFailure()
  const [renaming, setRenaming] = createSignal(false)

  // Undefined if the tab's server isn't in the list. Everything below has to cope with that.
  const bundle = createMemo(() => {
    const connection = server.find(tab().server)
    return connection && global.ensureServerCtx(connection)
  })
  const session = createMemo(() => bundle()?.sync.session.peek(tab().sessionId))
  // Until the session itself is there, the tab uses what the tabs have stored under its key, so
  // that it can already show a title and a directory.
  const sessionInfo = () => session() ?? tabs.info[tabKey(tab())]
  const directory = () => sessionInfo()?.directory ?? ""
  // Tells two gaps apart: a session without a usable title is called new, and one about which
  // nothing is known is called unknown.
  const title = () =>
    sessionInfo() ? (sessionTitle(sessionInfo()?.title) ?? t("command.session.new")) : t("session.tab.unknown")

  const project = createMemo(() => {
    const record = session()
    const projects = bundle()?.projects.list() ?? []
    // Compares directories first, because all directories outside of a repository have the same project id.
    return (
      projectForDirectory(directory(), projects) ?? (record && projectForSession(record, projects.filter(hasOwnID)))
    )
  })

  // Loads the unsent prompt in advance, so that it is visible at once after switching to the tab.
  createEffect(() => {
    // Only the session and the scope should start the loading again. The other reads are
    // untracked.
    const record = session()
    const scope = bundle()?.sdk.scope
    if (record && scope) untrack(() => tabPrompt(tabs, tab(), scope, { dir: base64Encode(directory()), id: record.id }))
  })

  // Shows the new title at once and takes it back if the request fails. Blank text such as "  " is
  // trimmed to "" and ignored, and so is an unchanged title.
  async function rename(typed: string) {
    const record = session()
    const context = bundle()
    const next = typed.trim()
    if (!record || !context || !next || next === title()) return
    // Copies the old title before the store changes, because the rollback needs it.
    const { id: sessionID, title: old } = record
    const { session: store } = context.sync
    // Replaces the title only if it is still `from`, so that a title that arrived from elsewhere
    // wins. A session that has left the store is skipped.
    const retitle = (from: string, to: string) =>
      store.update(({ info }) => info[sessionID]?.title === from && Object.assign(info[sessionID], { title: to }))

    // Makes `canRename` false until the request has ended, so that the user can't open the field
    // for a second rename that would overlap with this one.
    setRenaming(true)
    retitle(old, next)
    try {
      await context.sdk.createApi(record.directory).session.rename({ sessionID, title: next })
    } catch (error) {
      // Does nothing if the title was changed again meanwhile.
      retitle(next, old)
      report(error)
    }
    // Also reached after a failed request, because the error is caught above. Otherwise the tab
    // could never be renamed again.
    setRenaming(false)
  }

  const preview = (): TabPreviewData => ({
    projectName: placeName(project() ?? { worktree: directory() }, t),
    title: title(),
    path: shortenHome(directory(), bundle()?.sync.data.path.home),
    serverName: server.list().length > 1 ? serverName(server.find(tab().server)) : undefined
  })

  // Ignores the stored info: a tab that has only that shows its title, but can't be renamed.
  const isLoaded = () => session() !== undefined
  return { title, directory, project, preview, isLoaded, rename, canRename: () => isLoaded() && !renaming() }
}

/**
 * Directories outside of a repository share the id "global", so a match by it could pick an
 * unrelated project.
 */
const hasOwnID = (project: { id?: string | undefined }) => project.id !== "global"
