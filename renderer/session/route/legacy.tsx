// Redirects addresses with a directory instead of a server to the session's address or to a draft.

import { Navigate, useParams } from "@solidjs/router"
import { createEffect, on, Show } from "solid-js"
import { base64Encode } from "#renderer/platform/base64.ts"
import { createPromptSession, movePromptToDraft } from "#renderer/prompt/state/prompt-session.ts"
import { useQueryText } from "#renderer/session/route/query.ts"
import { draftHref, sessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { WindowTab } from "#renderer/state/tabs/window-tab.ts"
import { useSDK } from "#renderer/sync/sdk.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

export function LegacySessionRedirect() {
  const params = useParams<{ id: string }>()
  const tabs = useTabs()
  const server = useServer()
  const href = () => sessionHref(legacySessionServer(tabs.store, params.id, server.key()), params.id)
  return (
    <Show when={tabs.ready()}>
      <Navigate href={href()} />
    </Show>
  )
}

export function DirectoryDraftRoute() {
  const tabs = useTabs()
  const server = useServer()
  const sdk = useSDK()
  const query = useQueryText()
  const { scope } = useServerSDK()()
  // Earlier versions stored the prompt of a new conversation with its directory.
  const unsentPrompt = createPromptSession(tabs, scope, { dir: base64Encode(sdk().directory) })

  async function open() {
    const text = query("prompt")
    const place = { server: server.key(), directory: sdk().directory }
    if (text) await tabs.newDraft(place, text, undefined, { replace: true })
    else await movePromptToDraft(tabs, unsentPrompt, place, scope)
  }

  createEffect(on(tabs.ready, (ready) => ready && !query("draftId") && void open()))
  return <Show when={query("draftId")}>{(id) => <Navigate href={draftHref(id())} />}</Show>
}

/** The server for which a tab with this session is open, or the selected one. */
const legacySessionServer = (tabs: readonly WindowTab[], sessionID: string, selectedServer: string) =>
  tabs.find((tab) => tab.type === "session" && tab.sessionId === sessionID)?.server ?? selectedServer
