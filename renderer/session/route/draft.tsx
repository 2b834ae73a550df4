import { Navigate, useLocation } from "@solidjs/router"
import { createEffect, createMemo, createResource, createSignal, onCleanup, Show } from "solid-js"
import { samePath } from "#renderer/kit/path-key.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { NewSessionPage } from "#renderer/session/draft/draft-page.tsx"
import { SessionRouteErrorBoundary } from "#renderer/session/route/boundary.tsx"
import { ComposerProviders, TargetServerProviders } from "#renderer/session/route/providers.tsx"
import { useQueryText } from "#renderer/session/route/query.ts"
import { preloadSessionPage } from "#renderer/session/route/target.tsx"
import { DirectoryDataProvider } from "#renderer/state/directory/providers.tsx"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { useManagedWorkspaces } from "#renderer/state/project/managed-workspaces.ts"
import { hasOwnFolder, isManagedFolder } from "#renderer/state/project/workspace.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { type DraftTab, tabHref } from "#renderer/state/tabs/window-tab.ts"
import { SDKProvider } from "#renderer/sync/sdk.ts"
import { useSync } from "#renderer/sync/sync.ts"

export function DraftRoute() {
  const location = useLocation()
  const tabs = useTabs()
  const workspaces = useManagedWorkspaces()
  const query = useQueryText()
  const isDraftAddress = () => location.pathname.replace(/\/$/, "") === "/new-session"
  const draftID = createMemo<string | undefined>((last) => (isDraftAddress() ? query("draftId") : last))
  const promotedSession = () => tabs.promotedDraft(draftID() ?? "")

  function findDraft(last: DraftTab | undefined) {
    const open = tabs.findDraft(draftID())
    if (open) return { ...open }
    // A draft that has become a session stays visible until the address has changed.
    return promotedSession() && last?.draftID === draftID() ? last : undefined
  }
  const draft = createMemo(findDraft, undefined, { equals: isSamePlace })
  const draftInOwnFolder = createMemo(() => {
    const shown = draft()
    return shown && hasOwnFolder(shown) ? shown : undefined
  })
  const [ownFolder] = createResource(draftInOwnFolder, (shown) =>
    followFolder(shown).catch(logFailure("find the folder of a draft"))
  )

  /** The folder of a draft without a project moves with the app's data, for example to another computer. */
  async function followFolder({ draftID, directory }: DraftTab) {
    const present = await workspaces?.ensure(draftID)
    if (present && !samePath(present, directory)) tabs.updateDraft(draftID, { directory: present })
  }

  function hrefAfterDraft() {
    const session = promotedSession()
    return session ? tabHref(session) : "/"
  }

  // Preloads the session page, which the first prompt opens. Loading it blocks the keyboard for a moment, so it starts only
  // after the message box has the focus. It doesn't wait for a pause in typing: Enter must find the page loaded.
  const preloadTimer = setTimeout(() => {
    performance.mark("preload")
    void preloadSessionPage()
  }, 1000)
  onCleanup(() => clearTimeout(preloadTimer))
  // If the first prompt comes sooner, the draft's editor stays until the page can replace it. What the user types in
  // between would be lost.
  listenTo("quorvel:session-prepare", ({ register }) => {
    const loaded = preloadSessionPage()
    register(() => loaded)
  })

  return (
    <Show when={tabs.ready() && !ownFolder.loading}>
      <Show when={draft()} keyed fallback={isDraftAddress() && <Navigate href={hrefAfterDraft()} />}>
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
            <RealPathUpdater draft={props.draft} />
            <ComposerProviders>
              <NewSessionPage />
            </ComposerProviders>
          </DirectoryDataProvider>
        </SDKProvider>
      </ModelsProvider>
    </TargetServerProviders>
  </SessionRouteErrorBoundary>
)

/** Moves a draft in a symlinked folder to the real path, because the server's events contain that. */
function RealPathUpdater(props: { draft: DraftTab }) {
  const tabs = useTabs()
  const sync = useSync()
  const [isComposing, setComposing] = createSignal(false)
  const trackComposition = ({ type }: Event) => setComposing(type === "compositionstart")
  for (const type of ["compositionstart", "compositionend"]) {
    addEventListener(type, trackComposition)
    onCleanup(() => removeEventListener(type, trackComposition))
  }
  createEffect(() => {
    // The move creates a new page, which would interrupt an input method.
    if (isComposing()) return
    const { directory } = sync().data.path
    // A folder that the app has created for a draft keeps the path that the app uses.
    if (!directory || samePath(directory, props.draft.directory) || isManagedFolder(directory)) return
    tabs.updateDraft(props.draft.draftID, { directory })
  })
  return null
}

const isSamePlace = (a: DraftTab | undefined, b: DraftTab | undefined) =>
  a?.draftID === b?.draftID && a?.server === b?.server && a?.directory === b?.directory
