// The root of the pages in a plain browser, where the agent server has served them itself.

import { Router } from "@solidjs/router"
import { loadInitialLocale } from "#renderer/platform/language/locale.ts"
import { PlatformProvider } from "#renderer/platform/platform.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { AppBaseProviders, AppInterface } from "../providers.tsx"

export async function startInBrowser() {
  const { createBrowserPlatform } = await import("#renderer/platform/browser/platform.ts")
  const platform = createBrowserPlatform()
  const [locale, remembered] = await Promise.all([loadInitialLocale(platform), platform.getDefaultServer()])
  const own: ServerConnection = { type: "http", http: { url: import.meta.env["VITE_SERVER_URL"] ?? location.origin } }
  const key = ServerConnection.key(own)

  return () => (
    <PlatformProvider value={platform}>
      <AppBaseProviders locale={locale}>
        <AppInterface defaultServer={remembered ?? key} canonicalLocalServer={key} servers={[own]} router={Router} />
      </AppBaseProviders>
    </PlatformProvider>
  )
}
