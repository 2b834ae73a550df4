import { createMemo } from "solid-js"
import { compareNames } from "#common/file-name/name-order.ts"
import type { McpStatus } from "#common/records/mcp.ts"
import type { DotTone } from "#renderer/dialogs/status/dot.tsx"
import { sameItems } from "#renderer/kit/same-items.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSync } from "#renderer/sync/sync.ts"

const TONES: Record<McpStatus["status"], DotTone> = {
  connected: "success",
  pending: "neutral",
  failed: "critical",
  disabled: "muted",
  needs_auth: "warning",
  needs_client_registration: "warning"
}

/** Returns the directory's MCP servers as their rows show them. */
export function useMcpServers() {
  const sync = useSync()
  const { t } = useLanguage()
  const names = createMemo(() => Object.keys(sync().data.mcp).sort(compareNames), [], {
    equals: sameItems
  })

  function describe(name: string) {
    const server = sync().data.mcp[name]
    // Another version of the server may have further states, in which nothing can be switched.
    if (!server || !(server.status in TONES)) return { tone: "neutral" as const, label: "", canSwitch: false }
    const { status } = server
    if ("waitsForTrust" in server) {
      const label = t("mcp.notStarted")
      const error = t("mcp.waitsForTrust")
      return { status, error, tone: "warning" as const, label, canSwitch: true }
    }
    const outside = "isOutsideFolder" in server ? t("mcp.isOutsideFolder") : undefined
    const message = "error" in server ? server.error : undefined
    // The message of a program may be long, and only its beginning is shown.
    const error = [outside, message].filter(Boolean).join(" · ") || undefined
    return { status, error, tone: TONES[status], label: t(`mcp.status.${status}`), canSwitch: true }
  }

  return {
    names,
    describe,
    /** Says why the list is empty. Servers that the folder brings are left out until the user trusts it. */
    emptyText() {
      if (!sync().data.mcp_ready) return t("mcp.status.pending")
      const areHeld = sync().data.trust.held.some(({ kind }) => kind === "mcp")
      return t(areHeld ? "dialog.mcp.held" : "dialog.mcp.empty")
    },
    connected: () => names().filter((name) => describe(name).status === "connected").length,
    /** False until the agent server has answered. The list is empty until then. */
    areKnown: () => sync().data.mcp_ready
  }
}
