import { Navigate, useLocation } from "@solidjs/router"
import { createMemo, onCleanup, Show } from "solid-js"
import { DirectoryDataProvider } from "#renderer/state/directory/providers.tsx"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { type DraftTab, tabHref } from "#renderer/state/tabs/tab.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { SDKProvider } from "#renderer/sync/sdk.ts"
import { NewSessionPage } from "../draft/page.tsx"
import { SessionRouteErrorBoundary } from "./boundary.tsx"
import { ComposerProviders, TargetServerProviders } from "./providers.tsx"
import { useQueryText } from "./query.ts"
import { preloadSessionPage } from "./target.tsx"

export function DraftRoute() {
  const [location, tabs, query] = [useLocation(), useTabs(), useQueryText()]
  const isRouted = () => location.pathname.replace(/\/$/, "") === "/new-session"
  const draftID = createMemo<string | undefined>((last) => (isRouted() ? query("draftId") : last))
  const promotion = () => tabs.promotedDraft(draftID() ?? "")

  function findDraft(last: DraftTab | undefined) {
    const tab = tabs.store.find((tab) => tab.type === "draft" && tab.draftID === draftID())
    if (tab?.type === "draft") return { ...tab }
    // A draft that has become a session stays on screen until the address has followed.
    return promotion() && last?.draftID === draftID() ? last : undefined
  }
  const draft = createMemo(findDraft, undefined, { equals: isSamePlace })

  function successor() {
    const session = promotion()
    return session ? tabHref(session) : "/"
  }

  // The first prompt leads to the session page, which should be there by then.
  function preload() {
    performance.mark("preload")
    preloadSessionPage()
  }
  const idle = requestIdleCallback(preload, { timeout: 2000 })
  onCleanup(() => cancelIdleCallback(idle))

  return (
    <Show when={tabs.ready()}>
      <Show when={draft()} keyed fallback={isRouted() && <Navigate href={successor()} />}>
        {(draft) => <ResolvedDraftRoute draft={draft} />}
      </Show>
    </Show>
  )
}

const ResolvedDraftRoute = (props: { draft: DraftTab }) => (
  <SessionRouteErrorBoundary>
    <TargetServerProviders serverKey={props.draft.server}>
      <ModelsProvider directory={() => props.draft.directory}>
        <SDKProvider directory={props.draft.directory}>
          <DirectoryDataProvider
            directory={props.draft.directory}
            server={() => props.draft.server}
            draftID={props.draft.draftID}
          >
            <ComposerProviders>
              <NewSessionPage />
            </ComposerProviders>
          </DirectoryDataProvider>
        </SDKProvider>
      </ModelsProvider>
    </TargetServerProviders>
  </SessionRouteErrorBoundary>
)

const isSamePlace = (a: DraftTab | undefined, b: DraftTab | undefined) =>
  a?.draftID === b?.draftID && a?.server === b?.server && a?.directory === b?.directory
