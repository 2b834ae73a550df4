import { For } from "solid-js"
import type { WslServersState } from "#common/bridge/wsl.ts"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useWslServers } from "#renderer/platform/wsl.ts"
import type { ServerKey } from "#renderer/sync/server/connection.ts"
import { useRequestFailure } from "../failure.ts"
import { StatusDot } from "../status/dot.tsx"

type WslServer = WslServersState["servers"][number]

/** The added servers that don't run. The others are in the list of servers. */
export function RestingWslServers(props: { onDelete: (key: ServerKey, name: string) => void }) {
  const [{ wslServers: api }, wslServers, { t }] = [usePlatform(), useWslServers(), useLanguage()]
  const report = useRequestFailure()
  const resting = () => wslServers.data?.servers.filter(({ runtime }) => runtime.kind !== "ready")

  function note({ runtime }: WslServer) {
    if (runtime.kind === "failed") return runtime.message
    return t(runtime.kind === "starting" ? "wsl.server.starting" : "wsl.server.stopped")
  }

  return (
    <For each={resting()}>
      {(server) => (
        <li data-slot="wsl-server">
          <StatusDot tone={server.runtime.kind === "failed" ? "critical" : "neutral"} />
          <span data-slot="server-name">{server.config.distro}</span>
          <span data-slot="wsl-server-note" title={note(server)}>
            {note(server)}
          </span>
          <Button
            size="compact"
            variant="ghost"
            disabled={server.runtime.kind === "starting"}
            onClick={() => void api?.startServer(server.config.id).catch(report)}
          >
            {t("wsl.server.start")}
          </Button>
          <IconButton
            icon="trash"
            variant="ghost-muted"
            aria-label={t("wsl.server.delete", { distro: server.config.distro })}
            onClick={() => props.onDelete(server.config.id, server.config.distro)}
          />
        </li>
      )}
    </For>
  )
}
