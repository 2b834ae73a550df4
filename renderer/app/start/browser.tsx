// Starts the pages in a browser. They come from the agent server.

import { Router } from "@solidjs/router"
import { AppBaseProviders, AppInterface } from "#renderer/app/providers.tsx"
import { startAddressOn } from "#renderer/app/start/router.tsx"
import { loadInitialLocale } from "#renderer/platform/language/locale.ts"
import { PlatformProvider } from "#renderer/platform/platform.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"

export async function startInBrowser() {
  // `npm start` prints an address with the password. The browser remembers the password, but refuses relative requests
  // from such an address, so it is removed.
  if (URL.parse(document.baseURI)?.password) {
    location.replace(Object.assign(new URL(location.href), { username: "", password: "" }).href)
    return new Promise<never>(() => {})
  }
  const { createBrowserPlatform } = await import("#renderer/platform/browser/platform.ts")
  const platform = createBrowserPlatform()
  const [locale, remembered] = await Promise.all([loadInitialLocale(platform), platform.getDefaultServer()])
  const ownServer: ServerConnection = {
    type: "http",
    http: { url: import.meta.env["VITE_SERVER_URL"] ?? location.origin }
  }
  const key = ServerConnection.key(ownServer)

  return () => (
    <PlatformProvider value={platform}>
      <AppBaseProviders locale={locale}>
        <AppInterface
          defaultServer={remembered ?? key}
          canonicalLocalServer={key}
          servers={[ownServer]}
          router={Router}
          onServerChosen={(server, former) =>
            history.replaceState(null, "", startAddressOn(server, location.href, former))
          }
        />
      </AppBaseProviders>
    </PlatformProvider>
  )
}
