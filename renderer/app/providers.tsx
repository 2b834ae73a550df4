// The contexts around every page.

import type { RouterProps } from "@solidjs/router"
import { QueryClient, QueryClientProvider } from "@tanstack/solid-query"
import {
  type Component,
  createSignal,
  ErrorBoundary,
  type JSX,
  lazy,
  type ParentProps,
  Show,
  Suspense,
  untrack
} from "solid-js"
import { Dynamic } from "solid-js/web"
import type { TitlebarTheme } from "#common/bridge/bridge.ts"
import type { DesktopNativeBundle } from "#common/native/bundle.ts"
import { Frame } from "#renderer/app/app-frame.tsx"
import { DeletedSessionCleanup } from "#renderer/app/deleted-sessions.ts"
import { ConnectionGate } from "#renderer/app/gate/gate.tsx"
import { Starting } from "#renderer/app/gate/starting.tsx"
import { Workbench } from "#renderer/app/workbench.tsx"
import { ProjectArtifactView } from "#renderer/content/artifact/artifact-view.tsx"
import { File } from "#renderer/content/file/file.tsx"
import { ServerCommand } from "#renderer/dialogs/server/command.tsx"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import type { Locale } from "#renderer/kit/language/texts.ts"
import { FontLoader } from "#renderer/kit/style/fonts.ts"
import { ThemeProvider } from "#renderer/kit/theme/theme-context.tsx"
import { ToastRegion } from "#renderer/kit/toast/region.tsx"
import { SessionSidebar } from "#renderer/layout/sessions/sidebar.tsx"
import { CommandProvider } from "#renderer/platform/command/command.ts"
import { ErrorPage } from "#renderer/platform/error/error-page.tsx"
import { FileComponentProvider } from "#renderer/platform/file-component.ts"
import { LanguageProvider } from "#renderer/platform/language/language.tsx"
import { SettingsDialogProvider } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { SettingsProvider, useSettings } from "#renderer/platform/settings/settings.ts"
import { WslServersProvider } from "#renderer/platform/wsl.ts"
import { Routes } from "#renderer/session/route/routes.tsx"
import { LayoutProvider } from "#renderer/state/layout/layout.ts"
import { ModelsProvider } from "#renderer/state/model/models.ts"
import { NotificationProvider } from "#renderer/state/notification/notification.ts"
import { PermissionProvider } from "#renderer/state/permission/permission.ts"
import { InterfaceSlotsProvider } from "#renderer/state/slots.ts"
import { TabsProvider } from "#renderer/state/tabs/tabs.ts"
import { ServerSyncProvider } from "#renderer/sync/mirror/server-sync.tsx"
import type { ServerConnection, ServerKey } from "#renderer/sync/server/connection.ts"
import { GlobalProvider } from "#renderer/sync/server/global.ts"
import { ServerProvider, useServer } from "#renderer/sync/server/list/server-connections.ts"
import { ServerSDKProvider } from "#renderer/sync/server/server-choice.ts"

/**
 * An error below the `ErrorBoundary` replaces the workbench and everything in it by the error
 * page. The theme, the language and the toasts are outside of the boundary and stay.
 */
interface BaseProps extends ParentProps {
  locale: Locale
  onNativeTranslations?: (bundle: DesktopNativeBundle) => void
  /**
   * Gets only the mode and the scheme. The theme itself, which the provider passes first, is
   * dropped.
   */
  onThemeApplied?: (mode: TitlebarTheme["mode"], scheme: TitlebarTheme["scheme"]) => void
}

/** The contexts that don't need a server. */
export const AppBaseProviders = (props: BaseProps) => (
  <ThemeProvider onThemeApplied={(_theme, mode, scheme) => props.onThemeApplied?.(mode, scheme)}>
    <FontLoader />
    {/* Solid only has transitions after a Suspense was created. This one is empty, so it never hides the page. */}
    <Suspense>{null}</Suspense>
    <LanguageProvider locale={props.locale} onNativeTranslations={props.onNativeTranslations}>
      <ErrorBoundary fallback={(error) => <ErrorPage error={error} />}>
        <QueryProvider>
          <WslServersProvider>
            <FileComponentProvider component={File}>
              <DialogProvider>
                <Workbench>{props.children}</Workbench>
              </DialogProvider>
            </FileComponentProvider>
          </WslServersProvider>
        </QueryProvider>
      </ErrorBoundary>
      <ToastRegion />
    </LanguageProvider>
  </ThemeProvider>
)

interface InterfaceProps extends ParentProps {
  /**
   * This and the next two are handed to `ServerProvider` unchanged. It is outside of the gate, so
   * a server can be chosen even while the current one is down.
   */
  defaultServer: ServerKey
  canonicalLocalServer?: ServerKey
  servers: readonly ServerConnection[]
  /**
   * Receives `RootLayout` as its `root`, so it has to render that around the matched page. It is
   * created only after the gate has reached a server.
   */
  router: Component<RouterProps>
  /** Called when the user selects another server because the first one is down, before the router is created. */
  onServerChosen?: (server: ServerKey, former: ServerKey) => void
  /** Settles after the first launch has decided what to open. */
  startup?: Promise<void>
}

/** The children are beside the frame, inside of its contexts. */
export function AppInterface(props: InterfaceProps) {
  // Comes from the `DialogProvider` in `AppBaseProviders`, so this component belongs inside of
  // those contexts. An open dialog sets `keepsDesign` below.
  const dialog = useDialog()
  // The workbench around this is created at once. It is covered until it contains a page.
  const [isAtGate, setAtGate] = createSignal(false)
  // Resolved by the first frame that mounts. Another server or design mounts a new frame, but
  // resolving again has no effect.
  const frameMounted = Promise.withResolvers<void>()
  // The gate keeps its cover until the first launch is decided and a frame exists. A missing
  // `startup` counts as done. A rejected one rejects the whole at once, and the gate then uncovers
  // without waiting for the frame.
  const startup = Promise.all([untrack(() => props.startup), frameMounted.promise])
  // Two kinds of children meet here: `props.children` are those of `AppInterface`, and
  // `route.children` is the page of the router. What is outside of `SelectedServerProviders`, such
  // as the tabs, notifications and commands, survives a change of the server, while the frame and
  // the sidebar are created again. The slots get the plain `startup`, because the combined one
  // also waits for the frame inside of them.
  const RootLayout = (route: ParentProps) => (
    <TabsProvider>
      <PermissionProvider>
        <NotificationProvider>
          <InterfaceSlotsProvider startup={props.startup} filePresentation={ProjectArtifactView}>
            <CommandProvider>
              {props.children}
              <ServerCommand />
              <DeletedSessionCleanup />
              <SelectedServerProviders>
                <Frame onMount={frameMounted.resolve}>{route.children}</Frame>
                <SessionSidebar />
              </SelectedServerProviders>
            </CommandProvider>
          </InterfaceSlotsProvider>
        </NotificationProvider>
      </PermissionProvider>
    </TabsProvider>
  )

  // Two covers follow each other. The first one goes away when the gate has mounted, and by then
  // the gate shows its own. The settings have to be around `KeyedByDesign`, which reads them, and
  // the router is inside of it, so a change of the design creates every context of `RootLayout`
  // again.
  return (
    <>
      <Show when={!isAtGate()}>
        <Starting />
      </Show>
      <ServerProvider
        defaultServer={props.defaultServer}
        canonicalLocalServer={props.canonicalLocalServer}
        servers={props.servers}
      >
        <GlobalProvider>
          {/* Another window may change the design while a dialog with a form is open here. */}
          <SettingsProvider classicLayout keepsDesign={dialog.active !== undefined}>
            <SettingsDialogProvider load={() => import("#renderer/app/settings.tsx")}>
              <ConnectionGate startup={startup} onMount={() => setAtGate(true)} onServerChosen={props.onServerChosen}>
                <KeyedByDesign>
                  {() => (
                    <Dynamic component={props.router} root={RootLayout}>
                      <Routes classicLayout={ClassicLayout} />
                    </Dynamic>
                  )}
                </KeyedByDesign>
              </ConnectionGate>
            </SettingsDialogProvider>
          </SettingsProvider>
        </GlobalProvider>
      </ServerProvider>
    </>
  )
}

/**
 * Outside of the components, so that it stays the same component when the router is created again.
 * Its code is loaded when it is first rendered.
 */
const ClassicLayout = lazy(() => import("#renderer/layout/classic/layout.tsx"))

/** Creates the router again when the user changes the design. */
function KeyedByDesign(props: { children: () => JSX.Element }) {
  const { general } = useSettings()
  // The value is a name instead of the boolean, because `Show` renders nothing for `false`. Both
  // names are truthy, so there is always a router, and `keyed` disposes the old one when the name
  // changes. The children are a function, so that each change builds new elements.
  return (
    <Show when={general.newLayoutDesigns() ? "second" : "classic"} keyed>
      {(_design) => props.children()}
    </Show>
  )
}

/** Creates the contexts again when another server becomes active. */
function SelectedServerProviders(props: ParentProps) {
  const server = useServer()
  // The key decides, not the connection object: the contexts stay while the key is the same, even
  // if other data of the server changes. With another key, all of them are disposed together, so
  // no state of the former server is left in them.
  return (
    <Show when={server.key()} keyed>
      <ServerSDKProvider>
        <ServerSyncProvider>
          <LayoutProvider>
            <ModelsProvider>{props.children}</ModelsProvider>
          </LayoutProvider>
        </ServerSyncProvider>
      </ServerSDKProvider>
    </Show>
  )
}

/** Queries are never refetched automatically, because events say when data has changed. */
function QueryProvider(props: ParentProps) {
  // These are defaults, which a single query can override. A query without data is still fetched
  // when it is first used, but one with cached data isn't fetched again on mount, even if that
  // data is stale.
  const queries = { refetchOnReconnect: false, refetchOnMount: false, refetchOnWindowFocus: false }
  // The cache is above the choice of the server and the design, so it outlives a change of either.
  // Servers share it, and only the query keys can tell their data apart.
  return (
    <QueryClientProvider client={new QueryClient({ defaultOptions: { queries } })}>
      {props.children}
    </QueryClientProvider>
  )
}
