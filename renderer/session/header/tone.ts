// Summarises the state of a server and its services for a directory as one colour.

export type StatusTone = "critical" | "neutral" | "accent" | "warning" | "success"

export interface StatusFacts {
  /** Undefined until the server has answered a health check. */
  serverHealth: boolean | undefined
  /** Whether the states of the MCP and language servers have been loaded. */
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
