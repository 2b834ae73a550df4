// The one colour that sums up a server and the services that it runs for a directory.

export type StatusTone = "critical" | "neutral" | "accent" | "warning" | "success"

export interface StatusFacts {
  /** Absent until the server has answered a health check. */
  serverHealth: boolean | undefined
  /** Both lists have been loaded. */
  ready: boolean
  mcp: readonly string[]
  lsp: readonly string[]
}

export function serverStatusTone(facts: StatusFacts): StatusTone {
  if (facts.serverHealth === false) return "critical"
  if (!facts.ready || facts.serverHealth === undefined) return "neutral"
  if (hasServiceNeedingAttention(facts)) return "accent"
  return hasNonBlockingServiceIssue(facts) ? "warning" : "success"
}

const hasServiceNeedingAttention = ({ mcp }: StatusFacts) =>
  mcp.includes("needs_auth") || mcp.includes("needs_client_registration")

const hasNonBlockingServiceIssue = ({ mcp, lsp }: StatusFacts) =>
  mcp.some((status) => !["connected", "pending", "disabled"].includes(status)) || lsp.includes("error")
