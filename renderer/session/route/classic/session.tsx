// The route for conversations in the classic design. All conversations of a directory share one page, which keeps the
// terminals open.

import { useParams } from "@solidjs/router"
import { createEffect, createMemo, on, Show } from "solid-js"
import { samePath } from "#common/path-key.ts"
import { useSettingsCommand } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { usePrompt } from "#renderer/prompt/state/prompt.ts"
import { Page } from "#renderer/session/page/session-page.tsx"
import { SessionRouteErrorBoundary } from "#renderer/session/route/boundary.tsx"
import { useClassicNavigate } from "#renderer/session/route/classic/redirects.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { SessionProviders } from "#renderer/session/route/session.tsx"
import { useViewedNotices } from "#renderer/session/route/viewed.ts"
import { legacyNewSessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { tabKey, type WindowTab } from "#renderer/state/tabs/window-tab.ts"
import { createSessionLineage } from "#renderer/sync/lineage.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

export default function ClassicSessionRoute() {
  const params = useParams<{ id?: string }>()
  const server = useServer()
  useSettingsCommand()
  useViewedNotices(() => params.id)
  followMovedDraft()
  return (
    <SessionRouteErrorBoundary sessionID={params.id} serverKey={server.key()}>
      <SessionProviders>
        <ResumeUnsentDraft />
        <Page serverKey={server.key()} />
        <Show when={params.id}>
          <SessionWatch />
        </Show>
      </SessionProviders>
    </SessionRouteErrorBoundary>
  )
}

/** Renders nothing. Throws to the error boundary if the session doesn't exist. */
function SessionWatch() {
  const params = useParams<{ id?: string }>()
  const sync = useServerSync()
  const sdk = useServerSDK()
  const lineage = createSessionLineage(
    createMemo((last: string) => params.id ?? last, ""),
    () => sync().session.lineage,
    () => sdk().streamStatus() === "lost"
  )
  return <Show when={lineage()}>{null}</Show>
}

/**
 * Navigates when the draft is moved to another project or server. Ignores its first directory, which the server may
 * spell differently.
 */
function followMovedDraft() {
  const tabs = useTabs()
  const goTo = useClassicNavigate()
  const query = useQueryText()
  const draft = createMemo(() => {
    const tab = tabs.store.find((tab) => tab.type === "draft" && tab.draftID === query("draftId"))
    return tab?.type === "draft" ? { ...tab } : undefined
  })
  createEffect(
    on(draft, (draft, before) => {
      if (!draft || draft.draftID !== before?.draftID) return
      if (draft.server === before.server && draft.directory === before.directory) return
      goTo(draft.server, legacyNewSessionHref(draft.directory, draft.draftID))
    })
  )
}

/**
 * Opens the unfinished draft of a directory instead of an empty prompt, because the classic design has no tab for
 * drafts.
 */
function ResumeUnsentDraft() {
  const params = useParams<{ id?: string }>()
  const query = useQueryText()
  const goTo = useClassicNavigate()
  const sdk = useSDK()
  const server = useServer()
  const tabs = useTabs()
  const prompt = usePrompt()
  const isNew = () => !params.id && !query("draftId") && !query("prompt")
  const arrivalDirectory = createMemo(() => isNew() && tabs.ready() && prompt.ready() && sdk().directory)

  const isUnsentDraftIn = (directory: string, tab: WindowTab) =>
    tab.type === "draft" &&
    tab.server === server.key() &&
    samePath(tab.directory, directory) &&
    Boolean(tabs.info[tabKey(tab)]?.title)

  // Checks only on arrival, so that the user can empty the prompt.
  createEffect(
    on(arrivalDirectory, (directory) => {
      const draft = directory && !prompt.dirty() && tabs.store.findLast((tab) => isUnsentDraftIn(directory, tab))
      if (draft && draft.type === "draft") goTo(draft.server, legacyNewSessionHref(draft.directory, draft.draftID))
    })
  )
  return null
}
