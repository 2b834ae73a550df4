/*
 * Renders a row for each added server that needs the user's attention, with a note on its
 * condition and buttons to act on it. The filter, the note and the choice of button all read
 * `wslServers.data`, so a new state updates the rows without local bookkeeping. A row offers
 * either an update or a start, and a failed request goes to the shared `report`. Deletion is left
 * to the caller through `onDelete`.
 */
import { For, Show } from "solid-js"
import type { WslServersState } from "#common/bridge/wsl.ts"
import { useRequestFailure } from "#renderer/dialogs/failure.ts"
import { StatusDot } from "#renderer/dialogs/status/dot.tsx"
import { addServerKestruneReady } from "#renderer/dialogs/wsl/readiness.ts"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useWslServers } from "#renderer/platform/wsl.ts"
import type { ServerKey } from "#renderer/sync/server/connection.ts"

type WslServer = WslServersState["servers"][number]

/** Lists the added servers that aren't running or run an outdated program. The others are in the main list. */
export function InactiveWslServers(props: { onDelete: (key: ServerKey, name: string) => void }) {
  const { wslServers: api } = usePlatform()
  const wslServers = useWslServers()
  const { t } = useLanguage()
  const report = useRequestFailure()
  // Undefined both before the state has loaded and for a distribution without a check.
  const checkOf = ({ config }: WslServer) => wslServers.data?.kestruneChecks[config.distro]
  // A server without a check isn't said to need an update. One with a check needs it not only for
  // an old version, but also if the program is missing or has an error.
  const needsUpdate = (server: WslServer) => checkOf(server) !== undefined && !addServerKestruneReady(checkOf(server))
  const inactiveServers = () =>
    wslServers.data?.servers.filter((server) => server.runtime.kind !== "ready" || needsUpdate(server))

  function isUpdating({ config }: WslServer) {
    // The distribution is compared too: any job disables the update buttons of all rows, but only
    // the row being installed changes its label.
    const job = wslServers.data?.job
    return job?.kind === "install-kestrune" && job.distro === config.distro
  }

  function note(server: WslServer) {
    const { runtime } = server
    // A ready server gets into the list only if it needs an update, so "ready" can be reported as
    // outdated here.
    if (runtime.kind === "ready") return t("wsl.server.outdated", { version: checkOf(server)?.version ?? "?" })
    if (runtime.kind === "failed") return runtime.message
    return t(runtime.kind === "starting" ? "wsl.server.starting" : "wsl.server.stopped")
  }

  // The update takes the place of the start button, so a stopped server with an outdated program
  // can't be started from its row until it has been updated.
  return (
    <For each={inactiveServers()}>
      {(server) => (
        <li data-slot="wsl-server">
          <StatusDot tone={server.runtime.kind === "failed" ? "critical" : "neutral"} />
          <span data-slot="server-name">{server.config.distro}</span>
          <span data-slot="wsl-server-note" title={note(server)}>
            {note(server)}
          </span>
          <Show
            when={needsUpdate(server)}
            fallback={
              <Button
                size="compact"
                variant="ghost"
                disabled={server.runtime.kind === "starting"}
                onClick={() => void api?.startServer(server.config.id).catch(report)}
              >
                {t("wsl.server.start")}
              </Button>
            }
          >
            <Button
              size="compact"
              variant="ghost"
              disabled={Boolean(wslServers.data?.job)}
              onClick={() => void api?.installKestrune(server.config.distro).catch(report)}
            >
              {t(isUpdating(server) ? "wsl.onboarding.updatingKestrune" : "wsl.onboarding.updateKestrune")}
            </Button>
          </Show>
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
