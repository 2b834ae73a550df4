// Redirects addresses of the other design to the classic ones, which contain the conversation's directory.

import { Navigate, useNavigate } from "@solidjs/router"
import { createEffect, on, Show, startTransition } from "solid-js"
import { SessionRouteErrorBoundary } from "#renderer/session/route/boundary.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { SessionPlaceholder, type Target, TargetRoute } from "#renderer/session/route/target.tsx"
import { legacyNewSessionHref, legacySessionHref } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, tabHref } from "#renderer/state/tabs/window-tab.ts"
import { createSessionLineage } from "#renderer/sync/lineage.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

export const ClassicTargetRedirect = () => (
  <TargetRoute>
    {(target) => (
      <SessionRouteErrorBoundary {...target}>
        <SessionRedirect {...target} />
      </SessionRouteErrorBoundary>
    )}
  </TargetRoute>
)

function SessionRedirect(props: Target) {
  const sync = useServerSync()
  const sdk = useServerSDK()
  const goTo = useClassicNavigate()
  const lineage = createSessionLineage(
    () => props.sessionID,
    () => sync().session.lineage,
    () => sdk().streamStatus() === "lost"
  )
  createEffect(
    on(
      () => lineage()?.session.directory,
      (directory) => directory && goTo(props.serverKey, legacySessionHref(directory, props.sessionID))
    )
  )
  return <SessionPlaceholder />
}

/** Keeps the draft's id in the address, so that its text is shown and the other design can find the draft. */
export function ClassicDraftRedirect() {
  const tabs = useTabs()
  const query = useQueryText()
  const promotedSession = () => tabs.promotedDraft(query("draftId") ?? "")
  return (
    <Show when={tabs.ready()}>
      <Show when={tabs.findDraft(query("draftId"))} keyed fallback={<Navigate href={hrefOf(promotedSession())} />}>
        {(draft) => <DraftRedirect draft={draft} />}
      </Show>
    </Show>
  )
}

const hrefOf = (session: Parameters<typeof tabHref>[0] | undefined) => (session ? tabHref(session) : "/")

function DraftRedirect(props: { draft: DraftTab }) {
  const goTo = useClassicNavigate()
  createEffect(() => goTo(props.draft.server, legacyNewSessionHref(props.draft.directory, props.draft.draftID)))
  return null
}

/**
 * Returns a function that navigates to a classic address. It activates the server first, because the address doesn't
 * contain it.
 */
export function useClassicNavigate() {
  const server = useServer()
  const navigate = useNavigate()
  // Uses one transition. Otherwise the page of the previous server would be created again for a moment.
  return (serverKey: string, href: string) =>
    void startTransition(() => {
      if (server.find(serverKey)) server.setActive(serverKey)
      navigate(href, { replace: true })
    })
}
