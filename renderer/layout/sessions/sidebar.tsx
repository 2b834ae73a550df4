import { ErrorBoundary, Show } from "solid-js"
import { Portal } from "solid-js/web"
import { Button } from "#renderer/kit/control/button.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import {
  createSessionSidebarController,
  type SessionSidebarController
} from "#renderer/layout/sessions/sessions-controller.ts"
import { SidebarSessionDialogs } from "#renderer/layout/sessions/view/dialogs.tsx"
import { SessionList } from "#renderer/layout/sessions/view/session-list.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { FailureLine } from "#renderer/session/page/failure.tsx"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import "./sidebar.css"

/** Rendered inside the server's contexts, but mounted into the workbench's sidebar, which is outside them. */
export function SessionSidebar() {
  const { t } = useLanguage()
  return (
    <Show when={useShellSidebar()} keyed>
      {(sidebar) => {
        const controller = createSessionSidebarController(sidebar)
        function renderFailure(error: unknown, retry: () => void) {
          console.error("The list of sessions could not be drawn", error)
          return <FailureLine onRetry={retry}>{t("quorvel.sessions.error")}</FailureLine>
        }
        return (
          <>
            <Show when={sidebar.host()} keyed>
              {(host) => (
                <Portal mount={host} ref={(root) => (root.dataset["component"] = "session-sidebar")}>
                  <ErrorBoundary fallback={renderFailure}>
                    <Entries controller={controller} />
                    <Notices controller={controller} />
                    <SessionList controller={controller} />
                    <Loading controller={controller} />
                  </ErrorBoundary>
                </Portal>
              )}
            </Show>
            <SidebarSessionDialogs controller={controller} />
          </>
        )
      }}
    </Show>
  )
}

function Entries(props: { controller: SessionSidebarController }) {
  const { t } = useLanguage()
  const sidebar = () => props.controller.sidebar

  function openDocuments() {
    sidebar().openDocuments()
    sidebar().reveal()
  }

  return (
    <div data-slot="entries">
      <button
        type="button"
        data-slot="item"
        disabled={!sidebar().authorized()}
        onClick={(event) => event.detail < 2 && props.controller.startInCurrentFolder()}
      >
        <Icon name="edit" />
        <span data-slot="title">{t("quorvel.sessions.start")}</span>
      </button>
      <Show when={sidebar().documentsOffered()}>
        <button
          type="button"
          data-slot="item"
          aria-current={sidebar().documentsActive() ? "page" : undefined}
          disabled={!sidebar().authorized()}
          onClick={openDocuments}
        >
          <Icon name="files" />
          <span data-slot="title">{t("quorvel.sessions.documents")}</span>
        </button>
      </Show>
    </div>
  )
}

function Notices(props: { controller: SessionSidebarController }) {
  const { t } = useLanguage()
  const isPreparing = createDelayedPending(() => props.controller.preparing())
  return (
    <div data-slot="notices">
      <Show when={isPreparing()}>
        <div data-slot="waiting">
          <LoadingStatus>{t("quorvel.sessions.preparing")}</LoadingStatus>
          <Button variant="ghost" size="compact" onClick={() => props.controller.preparation.cancel()}>
            {t("common.cancel")}
          </Button>
        </div>
      </Show>
      <Show when={props.controller.preparationError()}>
        {(code) => (
          <FailureLine onRetry={props.controller.preparation.retry}>
            {t(`quorvel.sessions.error.${code()}`)}
          </FailureLine>
        )}
      </Show>
      <Show when={props.controller.error()}>
        <FailureLine onRetry={props.controller.retry}>{t("quorvel.sessions.error")}</FailureLine>
      </Show>
    </div>
  )
}

/** Placed below the list, so that the list doesn't move. */
function Loading(props: { controller: SessionSidebarController }) {
  const { t } = useLanguage()
  const isLoading = createDelayedPending(() => props.controller.loading())
  return (
    <div data-slot="notices">
      <Show when={isLoading()}>
        <div data-slot="waiting">
          <LoadingStatus>{t("quorvel.sessions.loading")}</LoadingStatus>
        </div>
      </Show>
    </div>
  )
}
