// Which requests this server answers itself although their session lives on another one: it has a copy of every
// conversation, and knows where each of them lives.

interface Rule {
  readonly method?: string
  /** As the route is declared. */
  readonly path: string
  /** Not what lies below it. */
  readonly exact?: boolean
  /** "copy": from this server's copy when the other one can't be reached. */
  readonly action: "local" | "copy" | "forward"
}

/** The first that fits decides; what none fits is forwarded. */
const rules: readonly Rule[] = [
  { path: "/experimental/workspace", action: "local" },
  { path: "/sync", action: "local" },
  { method: "GET", path: "/session/status", action: "forward" },
  // These are no part of the conversation's events.
  { method: "GET", path: "/session/:sessionID/todo", action: "forward" },
  { method: "GET", path: "/session/:sessionID/diff", action: "forward" },
  // A text that still grows is only known where it is written.
  { method: "GET", path: "/session/:sessionID/message", action: "copy" },
  { method: "GET", path: "/api/session/:sessionID/message", action: "copy" },
  { method: "GET", path: "/session", action: "local" },
  { method: "GET", path: "/api/session/:sessionID", exact: true, action: "local" },
  { method: "GET", path: "/api/session", exact: true, action: "local" },
  { path: "/api/session/active", action: "local" }
]

export function workspaceRule(method: string, path: string): Rule["action"] {
  const rule = rules.find(
    (rule) =>
      (rule.method === undefined || rule.method === method) &&
      (path === rule.path || (!rule.exact && path.startsWith(`${rule.path}/`)))
  )
  return rule?.action ?? "forward"
}
