// Opens a draft at the first launch, in a project that the main process creates.

import { useLocation } from "@solidjs/router"
import { onMount } from "solid-js"
import type { DesktopApi } from "#common/bridge/bridge.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export function DesktopFirstLaunchOnboarding(props: { api: DesktopApi; onLoaded: () => void }) {
  const server = useServer()
  const tabs = useTabs()
  const { general } = useSettings()
  const location = useLocation()

  async function onboard(api: DesktopApi) {
    const [existingInstall, pending] = await Promise.all([
      api.isOldLayoutEligible(),
      api.isFirstLaunchOnboardingPending(),
      server.ready.promise,
      tabs.ready.promise,
      tabs.recentReady.promise
    ])
    general.setOldLayoutEligible(existingInstall)
    general.initializeAgentVisibility(existingInstall)

    const isBlank = location.pathname === "/" && tabs.store.length === 0
    const isDue = server.isLocal() && isBlank && (pending || server.list().every(ServerConnection.builtin))
    // New windows of a user who has projects open the last one instead.
    const shouldTrigger = isDue && (pending || server.projects.list().length === 0)
    log("first launch onboarding evaluated", {
      pending,
      shouldTrigger,
      existingInstall,
      initialUrl: location.pathname,
      tabs: tabs.store.length,
      servers: server.list().map(ServerConnection.key)
    })
    if (!shouldTrigger) return

    const directory = await api.finishFirstLaunchOnboarding(true)
    if (!directory) return
    log("starting first launch draft", { directory })
    server.projects.open(directory)
    server.projects.touch(directory)
    await tabs.newDraft({ server: server.key(), directory }, undefined, undefined, { replace: true })
  }

  onMount(() =>
    onboard(props.api)
      .catch((error) => console.error("[desktop-onboarding] first launch onboarding failed", error))
      .finally(props.onLoaded)
  )
  return null
}

/** Logs data as text, because the log of the main process would only contain "[object Object]". */
const log = (message: string, data: object) => console.debug(`[desktop-onboarding] ${message}`, JSON.stringify(data))
