/*
 * Holds back its children until the WSL server with the given key runs. Where the platform offers
 * no WSL operations, the children render at once. Otherwise the server's runtime state decides
 * between a loading view, an alert with a retry, and the children. Leaving the ready state removes
 * the children, and they are created anew when it returns.
 */
import { createMemo, type ParentProps, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { useWslServers } from "#renderer/platform/wsl.ts"
import { SessionLoading, SessionPanelFrame } from "#renderer/session/page/session-frame.tsx"
import "./boundary.css"

/** Waits for the agent server inside a Linux distribution (WSL). Any other server would not know the conversation. */
export function DistributionStart(props: ParentProps<{ serverKey: string }>) {
  const { wslServers } = usePlatform()
  return (
    <Show when={wslServers} fallback={props.children}>
      {(operations) => <WhenStarted {...props} start={operations().startServer} />}
    </Show>
  )
}

function WhenStarted(props: ParentProps<{ serverKey: string; start: (id: string) => Promise<void> }>) {
  const wsl = useWslServers()
  const { t } = useLanguage()
  const server = createMemo(() => wsl.data?.servers.find(({ config }) => config.id === props.serverKey))
  // A key that isn't in the list counts as ready, and so does a list without data yet. Servers
  // outside WSL therefore pass straight through instead of waiting for a state that never comes.
  const kind = createMemo(() => server()?.runtime.kind ?? "ready")
  // The message exists only on the failed state, so the kind is checked first.
  const failure = () => {
    const runtime = server()?.runtime
    return runtime?.kind === "failed" ? runtime.message : ""
  }
  return (
    <Show
      when={kind() === "ready"}
      fallback={
        <SessionPanelFrame>
          <Show when={kind() === "failed"} fallback={<SessionLoading />}>
            <div data-component="session-not-found" role="alert">
              <Icon name="server" size="large" />
              <h1>{t("session.distribution.failed", { distro: server()?.config.distro ?? "" })}</h1>
              <small>{failure()}</small>
              <Button onClick={() => props.start(props.serverKey).catch(logFailure("start the agent server"))}>
                {t("common.retry")}
              </Button>
            </div>
          </Show>
        </SessionPanelFrame>
      }
    >
      {props.children}
    </Show>
  )
}
