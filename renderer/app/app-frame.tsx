// The frame around every page: the title bar, and commands that are always available.

import { useNavigate, useSearchParams } from "@solidjs/router"
import { createMemo, lazy, onCleanup, onMount, type ParentProps, Show } from "solid-js"
import { Portal } from "solid-js/web"
import { noticeMissingGit } from "#renderer/app/missing-git.ts"
import { rememberSeenVersion } from "#renderer/app/release/seen-version.ts"
import { Titlebar } from "#renderer/app/titlebar/titlebar.tsx"
import { useServerDialog } from "#renderer/dialogs/server/command.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { createDelayedPending } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { listenTo } from "#renderer/platform/event/window.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useSessionSlots } from "#renderer/session/slots.ts"
import { useLayout } from "#renderer/state/layout/layout.ts"
import { useActiveServer } from "#renderer/state/route/servers.ts"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection, serverName } from "#renderer/sync/server/connection.ts"
import { useGlobal } from "#renderer/sync/server/global.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"
import { useServerRestart } from "#renderer/sync/server/wsl.ts"
import "./app-frame.css"

const TabsInfoPopup = lazy(() => import("#renderer/app/release/tabs-introduction.tsx"))

export function Frame(props: ParentProps<{ onMount: () => void }>) {
  onMount(() => props.onMount())
  registerLogExport()
  registerDocuments()
  registerNewWindow()
  rememberSeenVersion()
  noticeMissingGit()
  handleChooseProject()
  registerWorkbenchActions()
  const { general } = useSettings()
  const sidebar = useShellSidebar()
  // Stays true, because the explanation opens when the card is dismissed.
  const needsIntroduction = createMemo((before) => before || general.shouldDisplayTabsToast(), false)
  return (
    <>
      <Show when={sidebar?.titlebarHost()} keyed>
        {(host) => (
          <Portal mount={host}>
            <Titlebar />
            <LostConnection />
            <Show when={needsIntroduction()}>
              <TabsInfoPopup />
            </Show>
          </Portal>
        )}
      </Show>
      <main data-component="frame">{props.children}</main>
    </>
  )
}

/** Passes some commands on to the workbench, which is outside of the context for commands. */
function registerWorkbenchActions() {
  const sidebar = useShellSidebar()
  const command = useCommand()
  const slots = useSessionSlots()
  const { general } = useSettings()
  const { terminal } = useLayout()
  const global = useGlobal()
  const servers = useServer()
  const canRun = (id: string) => command.options.some((option) => option.id === id && !option.disabled)
  sidebar?.setActions({
    hostTool: (id) => (canRun(id) ? () => command.trigger(id) : undefined),
    // The classic title bar has its own buttons for both.
    showTerminal: () => general.newLayoutDesigns() && Boolean(slots.terminal) && general.showTerminal(),
    isTerminalOpen: terminal.opened,
    showChanges: general.newLayoutDesigns,
    isAnswering() {
      const local = servers.list().filter(({ type }) => type === "sidecar")
      const isRunning = local.some((server) => {
        const { session_status, session_working } = global.ensureServerCtx(server).sync.session.data
        return Object.keys(session_status).some(session_working)
      })
      // A further server inside a Linux distribution may never answer.
      const isKnown = local
        .filter(ServerConnection.builtin)
        .every((server) => global.ensureServerCtx(server).sync.isActivityKnown())
      return isRunning || (isKnown ? false : undefined)
    }
  })
  onCleanup(() => sidebar?.setActions({}))
}

/** A line in the title bar instead of an error page, because the loaded data can still be read. */
function LostConnection() {
  const server = useServer()
  const { servers } = useGlobal()
  const restart = useServerRestart()
  const { t } = useLanguage()
  const sidebar = useShellSidebar()
  const key = useActiveServer()
  const bundle = useServerBundle({ server: () => server.find(key()) })
  const openDialog = useServerDialog()
  /** Set if the server answers, but doesn't accept the password that the user has saved. */
  function refusedServer() {
    const connection = bundle().sdk.server
    return servers.health[key()]?.isRefused && connection.type === "http" ? connection : undefined
  }
  /** In a browser, the page's own server may have a new password after each start. It then refuses the dialog's code too. */
  const isPageRefused = () => refusedServer()?.http.url === location.origin
  function explain() {
    const refused = refusedServer()
    if (!refused) return t("app.server.lost")
    return isPageRefused() ? t("app.server.newPassword") : t("app.server.refused", { server: serverName(refused) })
  }
  function isLost() {
    if (sidebar?.switchesAccount()) return false
    const stream = bundle().sdk.streamStatus()
    return stream === "opening" ? servers.health[key()]?.healthy === false : stream === "lost"
  }
  // The first retry usually restores the connection, and showing the line would make the page jump.
  const staysLost = createDelayedPending(isLost, 1500)
  return (
    <Show when={staysLost()}>
      <div data-component="lost-connection" role="alert">
        <Icon name="circle-alert" />
        <span>{explain()}</span>
        <Show when={!isPageRefused() && refusedServer()}>
          {(refused) => (
            <Button variant="ghost" size="compact" onClick={() => void openDialog(refused())}>
              {t("app.server.changePassword")}
            </Button>
          )}
        </Show>
        <Show when={bundle().sdk.server.type === "sidecar"}>
          <Button variant="ghost" size="compact" onClick={() => restart(bundle().sdk.server)}>
            {t("error.page.action.restart")}
          </Button>
        </Show>
      </div>
    </Show>
  )
}

function registerLogExport() {
  const { exportDebugLogs } = usePlatform()
  const { t } = useLanguage()
  if (!exportDebugLogs) return
  const onSelect = () =>
    exportDebugLogs().then(
      (path) => showToast(t("error.page.logsExported", { path })),
      ({ message }: Error) => showToast({ variant: "error", title: t("error.page.logsFailed", { message }) })
    )
  useCommand().register("desktop", () => [
    { id: "logs.export", title: t("command.logs.export"), category: t("command.category.settings"), onSelect }
  ])
}

/** A command, because the button in the sidebar is hard to reach with the keyboard. */
function registerDocuments() {
  const sidebar = useShellSidebar()
  const { t } = useLanguage()
  useCommand().register("documents", () => [
    {
      id: "documents.open",
      title: t("quorvel.module.documents"),
      category: t("command.category.view"),
      disabled: !sidebar?.authorized() || !sidebar.documentsOffered(),
      onSelect: () => sidebar?.openDocuments()
    }
  ])
}

/** A command, because the application menu is hard to reach with the keyboard. */
function registerNewWindow() {
  const { runDesktopMenuAction } = usePlatform()
  const { t } = useLanguage()
  if (!runDesktopMenuAction) return
  const onSelect = () => runDesktopMenuAction("window.new").catch(logFailure("open a window"))
  useCommand().register("window", () => [
    { id: "window.new", title: t("command.window.new"), category: t("command.category.view"), onSelect }
  ])
}

/** Opens a draft with the project chooser when another component sends this event. */
function handleChooseProject() {
  const [search, setSearch] = useSearchParams()
  const navigate = useNavigate()
  const tabs = useTabs()
  const server = useServer()
  listenTo("quorvel:choose-project", ({ directory }) => {
    if (search["draftId"]) return setSearch({ "choose-project": "1" })
    if (!directory) return navigate("/?choose-project=1")
    void tabs.openBlankDraft({ server: server.key(), directory }, { chooseProject: true })
  })
}
