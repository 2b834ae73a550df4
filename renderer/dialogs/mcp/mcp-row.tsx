/*
 * Draws one MCP server as a switch with its status dot, name, status and an optional note. What
 * the server last reported comes from describe, and what the user has just asked for comes from
 * mcpToggle, which takes precedence while a connection is being made.
 */
import { Show } from "solid-js"
import type { useMcpServers } from "#renderer/dialogs/mcp/servers.ts"
import type { useMcpToggle } from "#renderer/dialogs/mcp/toggle.ts"
import { StatusDot } from "#renderer/dialogs/status/dot.tsx"
import { Switch } from "#renderer/kit/control/switch.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./mcp-row.css"

/** The whole row is the switch's label, so that a click anywhere toggles it once. */
export function McpRow(props: {
  name: string
  servers: ReturnType<typeof useMcpServers>
  mcpToggle: ReturnType<typeof useMcpToggle>
}) {
  const { t } = useLanguage()
  const server = () => props.servers.describe(props.name)
  const isSwitching = () => props.mcpToggle.isBusy(props.name)
  // The reported status lags behind a click: a "failed" server that is switched on again still
  // says "failed", but shows as connecting. "needs_auth" is excepted, so that the sign-in hint
  // stays during the sign-in.
  const isConnecting = () =>
    props.mcpToggle.isConnecting(props.name) && !["connected", "needs_auth"].includes(server().status ?? "")
  // An error from the previous attempt is hidden while a new one runs.
  function note() {
    if (isConnecting()) return undefined
    return server().status === "needs_auth" ? t("mcp.auth.clickToAuthenticate") : server().error
  }
  return (
    <Switch
      class="qv-mcp-row"
      checked={["connected", "pending"].includes(server().status ?? "")}
      disabled={!server().canSwitch || isSwitching()}
      onChange={() => void props.mcpToggle.toggle(props.name)}
    >
      <StatusDot tone={isConnecting() ? "neutral" : server().tone} />
      <span data-slot="mcp-name">{props.name}</span>
      <span data-slot="mcp-status">{isConnecting() ? t("mcp.status.pending") : server().label}</span>
      <Show when={note()}>
        <span data-slot="mcp-note" title={note()}>
          {note()}
        </span>
      </Show>
    </Switch>
  )
}
