// The route for conversations in the classic design. All conversations of a directory share one page, which keeps the
// terminals open.

import { useParams } from "@solidjs/router"
import { createEffect, createMemo, on, Show, untrack } from "solid-js"
import { base64Encode } from "#renderer/platform/base64.ts"
import { useSettingsCommand } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { createPromptSession, hasPromptContent, movePromptToDraft } from "#renderer/prompt/state/prompt-session.ts"
import { Page } from "#renderer/session/page/session-page.tsx"
import { SessionRouteErrorBoundary } from "#renderer/session/route/boundary.tsx"
import { useClassicNavigate } from "#renderer/session/route/classic/redirects.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { SessionProviders } from "#renderer/session/route/session.tsx"
import { useViewedNotices } from "#renderer/session/route/viewed.ts"
import { legacyNewSessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { tabHref } from "#renderer/state/tabs/window-tab.ts"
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
  openDraft()
  return (
    <SessionRouteErrorBoundary sessionID={params.id} serverKey={server.key()}>
      <SessionProviders>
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
    const shown = tabs.findDraft(query("draftId"))
    return shown && { ...shown }
  })
  createEffect(
    on(draft, (draft, before) => {
      if (!draft || draft.draftID !== before?.draftID) return
      if (draft.server === before.server && draft.directory === before.directory) return
      goTo(draft.server, legacyNewSessionHref(draft.directory, draft.draftID))
    })
  )
}

/** Replaces the address of a directory, or of a draft that is no longer there, by that of a draft. */
function openDraft() {
  const params = useParams<{ id?: string }>()
  const query = useQueryText()
  const sdk = useSDK()
  const server = useServer()
  const tabs = useTabs()
  const goTo = useClassicNavigate()
  // Earlier versions stored the prompt of a new conversation with its directory.
  const storedPrompt = createMemo(() =>
    createPromptSession(tabs, server.scope(), { dir: base64Encode(sdk().directory) })
  )
  const hasDraft = () => tabs.findDraft(query("draftId")) !== undefined
  const isWanted = createMemo(() => !params.id && tabs.ready() && storedPrompt().ready() && !hasDraft())

  async function open() {
    const draftID = query("draftId")
    const text = query("prompt")
    const place = { server: server.key(), directory: sdk().directory }
    const session = draftID && tabs.promotedDraft(draftID)
    if (session) return goTo(session.server, tabHref(session))
    if (draftID) tabs.restoreDraft({ type: "draft", draftID, ...place })
    if (untrack(hasDraft)) return
    if (text) return tabs.newDraft(place, text, undefined, { replace: true })
    if (hasPromptContent(storedPrompt())) return movePromptToDraft(tabs, storedPrompt(), place, server.scope())
    await tabs.continueDraft(place, { replace: true })
  }
  createEffect(on(isWanted, (isWanted) => isWanted && void open()))
}
