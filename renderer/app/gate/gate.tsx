import { createSignal, For, Match, onCleanup, onMount, type ParentProps, Show, Switch } from "solid-js"
import { createReach } from "#renderer/app/gate/reach.ts"
import { Starting } from "#renderer/app/gate/starting.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { LoadingStatusV2 } from "#renderer/kit/display/loader.tsx"
import { Splash } from "#renderer/kit/display/logo.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ServerConnection, type ServerKey, serverName } from "#renderer/sync/server/connection.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerRestart } from "#renderer/sync/server/wsl.ts"

interface GateProps extends ParentProps {
  startup?: Promise<unknown>
  onMount?: () => void
  onServerChosen?: (server: ServerKey) => void
}

/** Shows the interface after the server has responded, and covers it until `startup` has settled. */
export function ConnectionGate(props: GateProps) {
  const reach = createReach()
  const [hasStarted, setStarted] = createSignal(false)
  onMount(() => {
    props.onMount?.()
    Promise.resolve(props.startup)
      .catch((error) => console.error("[startup] startup gate failed", error))
      .finally(() => setStarted(true))
  })

  function choose(server: ServerKey) {
    props.onServerChosen?.(server)
    reach.choose(server)
  }

  return (
    <>
      <Switch>
        <Match when={reach.state() === "reached"}>{props.children}</Match>
        <Match when={reach.state() === "unreachable"}>
          <ConnectionError onRetry={reach.retry} onServerSelected={choose} />
        </Match>
      </Switch>
      <Show when={reach.state() === "checking" || (reach.state() === "reached" && !hasStarted())}>
        <Starting />
      </Show>
    </>
  )
}

const RETRY_MS = 1000

function ConnectionError(props: { onRetry: () => void; onServerSelected: (key: ServerKey) => void }) {
  const [server, restart, { t }] = [useServer(), useServerRestart(), useLanguage()]
  const around = () => t("app.server.unreachable", { server: "\0" }).split("\0")
  const others = () => server.list().filter((other) => ServerConnection.key(other) !== server.key())
  const timer = setInterval(() => props.onRetry(), RETRY_MS)
  onCleanup(() => clearInterval(timer))

  return (
    <div data-component="gate">
      <Splash />
      <h1 role="alert">
        {around()[0]}
        <strong>{server.name() || server.key()}</strong>
        {around()[1]}
      </h1>
      <LoadingStatusV2>{t("app.server.retrying")}</LoadingStatusV2>
      <Show when={server.current()?.type === "sidecar"}>
        <Button onClick={() => restart(server.current())}>{t("error.page.action.restart")}</Button>
      </Show>
      <Show when={others().length > 0}>
        <section>
          <h2>{t("app.server.otherServers")}</h2>
          <For each={others()}>
            {(other) => (
              <Button
                icon="server"
                label={serverName(other)}
                onClick={() => props.onServerSelected(ServerConnection.key(other))}
              />
            )}
          </For>
        </section>
      </Show>
    </div>
  )
}
