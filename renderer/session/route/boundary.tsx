import { useNavigate, useParams } from "@solidjs/router"
import { createEffect, ErrorBoundary, on, type ParentProps, Show, untrack } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { createDelayedPending } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { snapshot } from "#renderer/kit/state.ts"
import { base64Encode, decode64 } from "#renderer/platform/base64.ts"
import { ErrorPage } from "#renderer/platform/error/error-page.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ServerScope } from "#renderer/platform/scope.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { tabPrompt } from "#renderer/prompt/state/prompt-session.ts"
import { promptStore } from "#renderer/prompt/state/prompt-state.ts"
import { SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import { reportMissedDeletion } from "#renderer/state/session/deleted.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import type { SessionTab } from "#renderer/state/tabs/window-tab.ts"
import { serverName } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { isSessionNotFoundError } from "#renderer/sync/session/error.ts"
import "./boundary.css"

interface BoundaryProps {
  sessionID?: string | undefined
  serverKey?: string | undefined
}

/** Shows errors of its children until the address leads to another session. */
export function SessionRouteErrorBoundary(props: ParentProps<BoundaryProps>) {
  function fallback(error: unknown, reset: () => void) {
    createEffect(on(() => props.sessionID, reset, { defer: true }))
    return (
      <SessionPanelFrame>
        <SessionErrorFallback error={error} sessionID={props.sessionID} serverKey={props.serverKey} />
      </SessionPanelFrame>
    )
  }
  return <ErrorBoundary fallback={fallback}>{props.children}</ErrorBoundary>
}

function SessionErrorFallback(props: BoundaryProps & { error: unknown }) {
  const server = useServer()
  const closeTab = useCloseDeletedTab()
  const { general } = useSettings()
  const { t } = useLanguage()
  const key = () => props.serverKey ?? server.key()
  const tab = (sessionId: string): SessionTab => ({ type: "session", server: key(), sessionId })
  // Determined only once, because the address may change while the error is shown.
  const missingID = untrack(() => isSessionNotFoundError(props.error, props.sessionID ?? "") && props.sessionID)

  // The event of a deletion may arrive before this window, which has asked for it, leaves the conversation.
  const hasLasted = createDelayedPending(() => true)

  function name() {
    const connection = server.find(key())
    return connection ? serverName(connection) : key()
  }

  return (
    <Show when={missingID} fallback={<ErrorPage error={props.error} />}>
      {(sessionID) => (
        <Show when={hasLasted()}>
          <div data-component="session-not-found" role="alert">
            <Icon name="comment" size="large" />
            <h1>{t("session.error.notFound")}</h1>
            <p>{t("session.error.notFound.description")}</p>
            <small>
              {name()} · {sessionID()}
            </small>
            <MoveUnsentButton tab={tab(sessionID())} />
            <Show when={general.newLayoutDesigns()} fallback={<NewSessionButton missingTab={tab(sessionID())} />}>
              <Button icon="xmark-small" onClick={() => closeTab(tab(sessionID()))}>
                {t("session.error.notFound.closeTab")}
              </Button>
            </Show>
          </div>
        </Show>
      )}
    </Show>
  )
}

/** The classic design has no tabs, but its address contains the folder. */
function usePlaceOf() {
  const tabs = useTabs()
  const params = useParams<{ dir?: string }>()
  return (tab: SessionTab) => {
    const directory = decode64(params.dir)
    return tabs.placeOf(tab) ?? (directory ? { server: tab.server, directory } : undefined)
  }
}

/** Closes the tab of a deleted session, and removes everything that is stored for it. */
function useCloseDeletedTab() {
  const tabs = useTabs()
  const server = useServer()
  const placeOf = usePlaceOf()
  return (tab: SessionTab) => {
    const place = placeOf(tab)
    const scope = server.scope(tab.server)
    // Only on the local server: a remote address may now belong to another server, which never had the session.
    if (place && scope === ServerScope.local)
      reportMissedDeletion({ id: tab.sessionId, directory: place.directory }, scope)
    return tabs.removeSessionTab(tab)
  }
}

/** Saves an unsent prompt, if another window has deleted the conversation while the user was writing here. */
function MoveUnsentButton(props: { tab: SessionTab }) {
  const { t } = useLanguage()
  const unsentPrompt = untrack(() => useUnsentPrompt(props.tab))
  return (
    <Show when={unsentPrompt?.dirty()}>
      <Button variant="contrast" icon="edit" onClick={() => void unsentPrompt?.move()}>
        {t("session.error.notFound.moveUnsent")}
      </Button>
    </Show>
  )
}

function useUnsentPrompt(tab: SessionTab) {
  const tabs = useTabs()
  const server = useServer()
  const global = useGlobal()
  const closeTab = useCloseDeletedTab()
  const place = usePlaceOf()(tab)
  const connection = server.find(tab.server)
  if (!place || !connection) return undefined
  const { scope } = global.ensureServerCtx(connection).sdk
  const prompt = tabPrompt(tabs, tab, scope, { dir: base64Encode(place.directory), id: tab.sessionId })

  async function move() {
    await prompt.ready.promise
    // Copies it before the page is left, because the data of a deleted conversation is removed with its last page.
    const unsentState = snapshot(prompt.record)
    const draft = await tabs.newDraft(place!)
    tabPrompt(tabs, draft, scope, draft).update((record) => void Object.assign(record, unsentState))
    prompt.update((record) => void Object.assign(record, promptStore()))
    await closeTab(tab)
  }
  return { dirty: prompt.dirty, move }
}

/** For the classic design, which has no tab to close. */
function NewSessionButton(props: { missingTab: SessionTab }) {
  const params = useParams<{ dir?: string }>()
  const navigate = useNavigate()
  const { t } = useLanguage()
  const closeTab = useCloseDeletedTab()

  async function start() {
    const address = params.dir ? `/${params.dir}/session` : "/"
    await closeTab(props.missingTab)
    navigate(address)
  }
  return (
    <Button icon="edit" onClick={start}>
      {t("command.session.new")}
    </Button>
  )
}
