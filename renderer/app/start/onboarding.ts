// At the first launch there is no project yet: the main process makes one, and a draft is opened in it.

import { useLocation } from "@solidjs/router"
import { onMount } from "solid-js"
import type { DesktopApi } from "#common/bridge.ts"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useTabs } from "#renderer/state/tabs/tabs.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"

export function DesktopFirstLaunchOnboarding(props: { api: DesktopApi; onLoaded: () => void }) {
  const [server, tabs, { general }, location] = [useServer(), useTabs(), useSettings(), useLocation()]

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
    // A further window of somebody who has projects starts in the last of them.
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

/** As text: the main process's log would get an object as "[object Object]". */
const log = (message: string, data: object) => console.debug(`[desktop-onboarding] ${message}`, JSON.stringify(data))
