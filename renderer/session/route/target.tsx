// The route of a conversation. The page stays mounted between sessions of the same server and directory.

import { Navigate, useParams } from "@solidjs/router"
import { createEffect, createMemo, createSignal, type JSX, lazy, on, Show } from "solid-js"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { useSettingsCommand } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { SessionLoading, SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import { SessionRouteErrorBoundary } from "#renderer/session/route/boundary.tsx"
import { TargetServerProviders } from "#renderer/session/route/providers.tsx"
import { useViewedNotices } from "#renderer/session/route/viewed.ts"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { decodeSegment } from "#renderer/state/route/address.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { createSessionLineage } from "#renderer/sync/lineage.ts"
import { useServerSync } from "#renderer/sync/mirror/server-sync.tsx"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"

/**
 * `sessionID` can change during the life of this object, as TargetRoute defines it as a getter.
 * Read it where it is used. A destructured copy would stay at the first session.
 */
export interface Target {
  serverKey: string
  sessionID: string
}

const SessionPage = lazy(() => import("#renderer/session/route/session.tsx"))

/** Never rejects. */
export async function preloadSessionPage() {
  // A failure is only logged, so callers can wait for this before they go on without handling
  // errors.
  await SessionPage.preload().catch(logFailure("load the session page"))
}

export function TargetSessionRoute() {
  // Starts loading the page's code while the server and the lineage are still being resolved, so
  // that the waits overlap.
  void preloadSessionPage()
  return <TargetRoute>{(target) => <TargetSessionRouteContent {...target} />}</TargetRoute>
}

/** Provides the server from the address. */
export function TargetRoute(props: { children: (target: Target) => JSX.Element }) {
  const params = useParams<{ serverKey?: string; id?: string }>()
  // Keeps the last value, because the parameters disappear before the route is unmounted.
  const segment = createMemo<string | undefined>((last) => params.serverKey ?? last)
  // Empty until the address has contained an ID.
  const sessionID = createMemo((last: string) => params.id ?? last, "")

  return (
    <Show when={decodeSegment(segment())} keyed fallback={<Navigate href="/" />}>
      {(serverKey) => (
        <TargetServerProviders serverKey={serverKey}>
          {props.children({
            serverKey,
            // The surrounding Show is keyed by the server, so another server rebuilds everything
            // below it. Another session changes only this getter, which keeps the page mounted.
            get sessionID() {
              return sessionID()
            }
          })}
        </TargetServerProviders>
      )}
    </Show>
  )
}

function TargetSessionRouteContent(props: Target) {
  const sync = useServerSync()
  // Empty as long as the session isn't in the server's mirror. The models' provider gets the
  // accessor and can follow the directory once it is known.
  const directory = createMemo(() => sync().session.peek(props.sessionID)?.directory ?? "")
  useViewedNotices(() => props.sessionID)

  return (
    <ModelsProvider directory={directory}>
      <SettingsCommand />
      <SessionRouteErrorBoundary {...props}>
        <ResolvedTargetSessionRoute {...props} />
      </SessionRouteErrorBoundary>
    </ModelsProvider>
  )
}

/** Outside of the error boundary, so that the settings can be opened if the session has failed. */
function SettingsCommand() {
  useSettingsCommand()
  return null
}

/**
 * Finds the session's lineage, then renders the page for its directory. The page is keyed by the
 * directory: going from one session in "/a" to another in "/a" keeps it, while one in "/b" creates
 * a new page.
 */
function ResolvedTargetSessionRoute(props: Target) {
  const sync = useServerSync()
  const sdk = useServerSDK()
  const tabs = useTabs()
  const lineage = createSessionLineage(
    () => props.sessionID,
    () => sync().session.lineage,
    () => sdk().streamStatus() === "lost"
  )
  // The memo keeps the effect below from running if the root stays the same, for example when the
  // user goes from session "a" to its subagent "b". As `on` tracks nothing else, a change in the
  // tabs alone doesn't add the tab again.
  const rootID = createMemo(() => lineage()?.root.id)

  // The session of a subagent is shown in the tab of its root session.
  createEffect(
    on(rootID, (sessionId) => sessionId && tabs.setRecent(tabs.addSessionTab({ server: props.serverKey, sessionId })))
  )

  // The placeholder depends on the page's own report, not on the lineage. It therefore also covers
  // the time in which the page's code loads or its data is pending.
  const [hasPage, setPresence] = createSignal(false)
  return (
    <>
      <Show when={lineage()?.session.directory} keyed>
        {(directory) => <SessionPage serverKey={props.serverKey} directory={directory} onPresence={setPresence} />}
      </Show>
      <Show when={!hasPage()}>
        <SessionPlaceholder />
      </Show>
    </>
  )
}

export const SessionPlaceholder = () => (
  <SessionPanelFrame>
    <SessionLoading />
  </SessionPanelFrame>
)
