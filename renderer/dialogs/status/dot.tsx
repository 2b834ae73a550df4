import "./dot.css"

export type DotTone = "success" | "critical" | "warning" | "muted" | "neutral"

/** `label` says in words what the colour says. */
export const StatusDot = (props: { tone: DotTone; label: string }) => (
  <span data-component="status-dot" data-tone={props.tone} role="img" aria-label={props.label} title={props.label} />
)
