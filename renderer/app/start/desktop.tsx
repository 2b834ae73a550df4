// Starts the pages in a desktop window: loads what the interface needs first, and connects it to the main process.

import { createResource, lazy, Show } from "solid-js"
import type { DesktopApi, SidecarConnection, TitlebarTheme } from "#common/bridge/bridge.ts"
import { Starting } from "#renderer/app/gate/starting.tsx"
import { AppBaseProviders, AppInterface } from "#renderer/app/providers.tsx"
import { MenuCommands } from "#renderer/app/start/menu-commands.ts"
import { DesktopFirstLaunchOnboarding } from "#renderer/app/start/onboarding.ts"
import { createDesktopMemoryRouter } from "#renderer/app/start/router.tsx"
import { DeepLinks } from "#renderer/layout/links/receiver.tsx"
import { cloudAbilities } from "#renderer/platform/desktop/cloud.ts"
import { createPlatform } from "#renderer/platform/desktop/platform.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { loadInitialLocale } from "#renderer/platform/language/locale.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { PlatformProvider } from "#renderer/platform/platform.ts"
import { useWslServers } from "#renderer/platform/wsl.ts"
import { LOCAL_SERVER_KEY, type ServerConnection } from "#renderer/sync/server/connection.ts"
import { shareHealthCheck } from "#renderer/sync/server/health.ts"
import { createStartServer, readyWslConnections } from "#renderer/sync/server/wsl.ts"

const QuorvelAboutSettings = lazy(() => import("#renderer/app/release/about.tsx"))

export async function startOnDesktop(api: DesktopApi) {
  const [id, frameless] = await Promise.all([api.getWindowId(), api.isWindowFrameless()])
  const platform = createPlatform(api, { id, frameless })
  platform.aboutSettings = () => <QuorvelAboutSettings updates={api.updater} />
  const initialData = Promise.all([
    api.awaitInitialization().then(checkHealthEarly, (error) => Promise.reject(markLocalServerStartup(error))),
    platform.getDefaultServer(),
    createDesktopMemoryRouter(platform),
    // Requested before the account, so that the services are known when the account arrives.
    api.quorvel.services().then((services) => Object.assign(platform, cloudAbilities(api.quorvel, services)))
  ]).then(([http, defaultServer, { router, startOn }]) => ({ http, defaultServer, router, startOn }))
  // Checks the server while the texts are loading. The interface then uses the cached result.
  function checkHealthEarly(server: SidecarConnection) {
    void shareHealthCheck(server, platform.fetch)
    return server
  }
  // Prevents an unhandled rejection. The error page shows the failure after the texts have loaded.
  initialData.catch(() => {})
  const locale = await loadInitialLocale(platform)
  const startup = Promise.withResolvers<void>()

  function Application() {
    const { t } = useLanguage()
    const wsl = useWslServers()
    const localConnection = (http: SidecarConnection): ServerConnection => ({
      type: "sidecar",
      variant: "base",
      displayName: t("desktop.server.local"),
      http
    })
    const [loaded] = createResource(() => initialData)
    const startServer = createStartServer(() => loaded()?.defaultServer)
    return (
      <Show when={startServer() ? loaded() : undefined} keyed fallback={<Starting />}>
        {({ http, router, startOn }) => (
          <AppInterface
            defaultServer={startServer() ?? LOCAL_SERVER_KEY}
            servers={[localConnection(http), ...readyWslConnections(wsl.data, t("wsl.server.label"))]}
            router={router}
            onServerChosen={startOn}
            startup={startup.promise}
          >
            <DesktopFirstLaunchOnboarding api={api} onLoaded={startup.resolve} />
            <MenuCommands subscribe={api.onMenuCommand} />
            <DeepLinks subscribe={api.onDeepLink} />
          </AppInterface>
        )}
      </Show>
    )
  }

  return () => (
    <PlatformProvider value={platform}>
      <AppBaseProviders
        locale={locale}
        onNativeTranslations={(bundle) =>
          void api.setNativeTranslations(bundle).catch(logHandoverFailure("the native texts"))
        }
        onThemeApplied={(mode, scheme) => colorWindow(api, { mode, scheme })}
      >
        <Application />
      </AppBaseProviders>
    </PlatformProvider>
  )
}

/** Must be called after a theme was applied, because this reads the background from the page. */
function colorWindow(api: DesktopApi, theme: TitlebarTheme) {
  api.setTitlebar(theme).catch(logHandoverFailure("the title bar's colours"))
  const color = getComputedStyle(document.documentElement).getPropertyValue("--background-base").trim()
  if (color) api.setBackgroundColor(color).catch(logHandoverFailure("the window's colour"))
}

/** Removes the prefix that the bridge adds to errors of the main process. */
function markLocalServerStartup(failure: unknown) {
  const original = failure instanceof Error ? failure.message : String(failure)
  const message = original.replace("Error invoking remote method 'await-initialization': Error: ", "")
  // The stack trace is removed, because it only contains the page, not the main process.
  return Object.assign(new Error(message), { stack: undefined, localServerStartup: true })
}

const logHandoverFailure = (what: string) => logFailure(`hand over ${what}`)
