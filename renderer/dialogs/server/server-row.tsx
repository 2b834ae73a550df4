// Shows a server wherever servers are listed.

import { createSignal, type JSX, type ParentProps, Show } from "solid-js"
import { StatusDot } from "#renderer/dialogs/status/dot.tsx"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { type ServerConnection, serverName } from "#renderer/sync/server/connection.ts"
import type { HealthStatus } from "#renderer/sync/server/health.ts"
import "./server-row.css"

interface ServerRowProps extends ParentProps {
  conn: ServerConnection
  /**
   * Missing while the server is unchecked. The row takes only the version from it; the dot is
   * drawn separately by `ServerHealthIndicator`.
   */
  status?: HealthStatus | undefined
  /** Shown instead of the version. */
  badge?: JSX.Element
  /**
   * Has an effect only for HTTP connections. The password is shown as a fixed number of dots, so
   * not even its length can be read.
   */
  showCredentials?: boolean
  dimmed?: boolean
}

/**
 * No result gives a neutral dot, a healthy server a success dot, and otherwise it is critical. A
 * refusal changes only the label, so a server that is unhealthy because it refused stays critical
 * but says why.
 */
export function ServerHealthIndicator(props: { health?: Omit<HealthStatus, "version"> | undefined }) {
  const { t } = useLanguage()
  const tone = () => (props.health ? (props.health.healthy ? "success" : "critical") : "neutral")
  return <StatusDot tone={tone()} label={t(`server.health.${props.health?.isRefused ? "refused" : tone()}`)} />
}

export function ServerRow(props: ServerRowProps) {
  const { t } = useLanguage()
  const [isCutOff, setCutOff] = createSignal(false)
  // Falsy while the version is unknown, which drops it from both the row and the tooltip.
  const version = () => props.status?.version && `v${props.status.version}`
  // Without the display name, `serverName` has to fall back on the connection itself. The tooltip
  // can thus tell what stands behind a name the row shows.
  const fullName = () => serverName({ ...props.conn, displayName: undefined })

  // Measured when the pointer enters, as only the tooltip needs it.
  const measure = (line: Element) => setCutOff([...line.children].some((text) => text.scrollWidth > text.clientWidth))

  // The tooltip is enabled when text is cut off or a display name hides the full one. The children
  // come after it, so pointing at them does not open it.
  return (
    <div data-component="server-row" data-dimmed={flag(props.dimmed)}>
      <Tooltip
        placement="top-start"
        disabled={!isCutOff() && !props.conn.displayName}
        value={[fullName(), version()].filter(Boolean).join(" ")}
        contentStyle={{ "max-width": "none", "white-space": "nowrap" }}
      >
        <div data-slot="server-title" on:pointerover={({ currentTarget }) => measure(currentTarget)}>
          <span data-slot="server-name">{serverName(props.conn)}</span>
          {props.badge || (version() && <span data-slot="server-version">{version()}</span>)}
        </div>
        <Show when={props.showCredentials && props.conn.type === "http"}>
          <div data-slot="server-credentials">
            <Show when={props.conn.http.username} fallback={t("server.row.noUsername")}>
              {(username) => <span data-slot="server-username">{username()}</span>}
            </Show>
            <Show when={props.conn.http.password}>
              <span>••••••••</span>
            </Show>
          </div>
        </Show>
      </Tooltip>
      {props.children}
    </div>
  )
}
