import { Navigate, useLocation } from "@solidjs/router"
import { createEffect, createMemo, createSignal, onCleanup, Show } from "solid-js"
import { samePath } from "#common/path-key.ts"
import { isTyping } from "#renderer/kit/typing.ts"
import { NewSessionPage } from "#renderer/session/draft/draft-page.tsx"
import { SessionRouteErrorBoundary } from "#renderer/session/route/boundary.tsx"
import { ComposerProviders, TargetServerProviders } from "#renderer/session/route/providers.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { preloadSessionPage } from "#renderer/session/route/target.tsx"
import { DirectoryDataProvider } from "#renderer/state/directory/providers.tsx"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { isManagedFolder } from "#renderer/state/project/workspace.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, tabHref } from "#renderer/state/tabs/window-tab.ts"
import { SDKProvider } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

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

  // The first prompt leads to the session page, which should be there by then. Keys wait while it loads, so it does so
  // some time after the start, and not while the user is typing.
  const preloading = setInterval(() => {
    if (isTyping()) return
    clearInterval(preloading)
    performance.mark("preload")
    preloadSessionPage()
  }, 1000)
  onCleanup(() => clearInterval(preloading))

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
            <RealFolder draft={props.draft} />
            <ComposerProviders>
              <NewSessionPage />
            </ComposerProviders>
          </DirectoryDataProvider>
        </SDKProvider>
      </ModelsProvider>
    </TargetServerProviders>
  </SessionRouteErrorBoundary>
)

/** The server tells its events by a folder's real path, so a draft that was begun through a link moves there. */
function RealFolder(props: { draft: DraftTab }) {
  const [tabs, sync] = [useTabs(), useSync()]
  const [isComposing, setComposing] = createSignal(false)
  const follow = ({ type }: Event) => setComposing(type === "compositionstart")
  for (const type of ["compositionstart", "compositionend"]) {
    addEventListener(type, follow)
    onCleanup(() => removeEventListener(type, follow))
  }
  createEffect(() => {
    // The move makes the page anew, which would cut short a word in an input method.
    if (isComposing()) return
    const { directory } = sync().data.path
    // A folder that the app has made for a draft is known by the name that the app gave it.
    if (!directory || samePath(directory, props.draft.directory) || isManagedFolder(directory)) return
    tabs.updateDraft(props.draft.draftID, { directory })
  })
  return null
}

const isSamePlace = (a: DraftTab | undefined, b: DraftTab | undefined) =>
  a?.draftID === b?.draftID && a?.server === b?.server && a?.directory === b?.directory
