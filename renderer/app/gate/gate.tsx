/*
 * Decides what the window shows while the current server is starting, can't be reached or refuses
 * the saved password. A check begins as soon as the gate is created, and its outcome chooses
 * between a cover, an error page and the children. The error page asks for another check every
 * second and offers the other servers, and both ways lead back into the same check, which has one
 * current run at a time. Once a run ends with "reached", the error page and its timer are gone, so
 * nothing asks again.
 */
import { createSignal, For, Match, onCleanup, onMount, type ParentProps, Show, Switch, untrack } from "solid-js"
import { sleep } from "#common/client/event-stream.ts"
import { Starting } from "#renderer/app/gate/starting.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Splash } from "#renderer/kit/display/logo.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { ServerConnection, type ServerKey, serverName } from "#renderer/sync/server/connection.ts"
import { useCheckServerHealth } from "#renderer/sync/server/health.ts"
import { useServer } from "#renderer/sync/server/list/server-connections.ts"
import { useServerRestart } from "#renderer/sync/server/wsl.ts"

interface GateProps extends ParentProps {
  startup?: Promise<unknown>
  onMount?: () => void
  /** `former` is the server that can't be reached. */
  onServerChosen?: (server: ServerKey, former: ServerKey) => void
}

/** Shows the interface after the server has responded, and covers it until `startup` has settled. */
export function ConnectionGate(props: GateProps) {
  const reachability = createReachabilityCheck()
  const server = useServer()
  const [hasStarted, setStarted] = createSignal(false)
  onMount(() => {
    props.onMount?.()
    // Without a `startup` this settles at once. A rejected one is logged and still uncovers the
    // interface.
    Promise.resolve(props.startup)
      .catch((error) => console.error("[startup] startup gate failed", error))
      .finally(() => setStarted(true))
  })

  // The callback comes first, because `reachability.choose` changes the active server, and
  // `server.key()` would then no longer be the former one.
  function choose(next: ServerKey) {
    props.onServerChosen?.(next, server.key())
    reachability.choose(next)
  }

  // After "reached", the children are created while `Starting` still covers them. `AppInterface`
  // relies on this, because its `startup` waits for a frame inside of the children.
  return (
    <>
      <Switch>
        <Match when={reachability.state() === "reached"}>{props.children}</Match>
        <Match when={reachability.state() === "unreachable" || reachability.state() === "refused"}>
          <ConnectionError
            isRefused={reachability.state() === "refused"}
            onRetry={reachability.retry}
            onServerSelected={choose}
          />
        </Match>
      </Switch>
      <Show when={reachability.state() === "checking" || (reachability.state() === "reached" && !hasStarted())}>
        <Starting />
      </Show>
    </>
  )
}

const RETRY_MS = 1000

interface ErrorProps {
  /** The server has answered, but doesn't accept the saved password. */
  isRefused: boolean
  onRetry: () => void
  onServerSelected: (key: ServerKey) => void
}

function ConnectionError(props: ErrorProps) {
  const server = useServer()
  const restart = useServerRestart()
  const { t } = useLanguage()
  // The null character takes the place of the name, so that the translated sentence can be split
  // there and the name put into its own element.
  const textParts = () =>
    t(props.isRefused ? "app.server.refused" : "app.server.unreachable", { server: "\0" }).split("\0")
  const others = () => server.list().filter((other) => ServerConnection.key(other) !== server.key())
  const timer = setInterval(() => props.onRetry(), RETRY_MS)
  onCleanup(() => clearInterval(timer))

  return (
    <div data-component="gate">
      <Splash />
      <h1 role="alert">
        {textParts()[0]}
        <strong>{server.name() || server.key()}</strong>
        {textParts()[1]}
      </h1>
      <LoadingStatus>{t("app.server.retrying")}</LoadingStatus>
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

/**
 * Limits a whole run: with pauses of 250 ms, a sidecar is asked about 40 times at most.
 */
const CHECK_TIMEOUT_MS = 10_000
/** Health checks are cached, so without a delay the loop would block the page. */
const PAUSE_MS = 250

type Outcome = "reached" | "unreachable" | "refused"

/** Checks whether the current server has responded once, so that the interface can be shown. */
function createReachabilityCheck() {
  const server = useServer()
  const check = useCheckServerHealth()
  const [state, setState] = createSignal<"checking" | Outcome>("checking")
  let runningCheck: AbortController | undefined
  onCleanup(() => runningCheck?.abort())

  /** With `keepTrying`, a sidecar is asked again and again, because it may still be starting. */
  async function reach(keepTrying: boolean, signal: AbortSignal): Promise<Outcome> {
    // Read once, so a run asks the same server until it ends.
    const current = untrack(server.current)
    if (!current) return "reached"
    while (!signal.aborted) {
      const { healthy, isRefused } = await check(current.http)
      if (healthy) return "reached"
      // One answer is enough here, even with `keepTrying`. The timer of the error page repeats the
      // check.
      if (current.type === "http") return isRefused ? "refused" : "unreachable"
      if (!keepTrying) break
      await sleep(PAUSE_MS, signal)
    }
    return "unreachable"
  }

  async function run(keepTrying: boolean) {
    runningCheck?.abort()
    const controller = (runningCheck = new AbortController())
    const timeout = sleep(CHECK_TIMEOUT_MS, controller.signal).then((): Outcome => "unreachable")
    const outcome = await Promise.race([reach(keepTrying, controller.signal), timeout])
    // A newer run or the cleanup has taken over, so this one must touch neither the state nor
    // `runningCheck`.
    if (controller.signal.aborted) return
    // Stops whichever side has lost the race, the loop or the timeout.
    controller.abort()
    runningCheck = undefined
    setState(outcome)
  }

  void run(true)
  return {
    state,
    // A tick during a run does nothing. If it started over, a check that takes longer than a
    // second would never finish.
    retry: () => void (runningCheck ?? run(false)),
    // The server must be active before `run`, which reads it immediately. Unlike `retry`, this
    // aborts a run, since that one asks the former server.
    choose(key: ServerKey) {
      server.setActive(key)
      void run(true)
    }
  }
}
