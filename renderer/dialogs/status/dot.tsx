import "./dot.css"

export type DotTone = "success" | "critical" | "warning" | "muted" | "neutral"

/** `label` describes the color in words, if there is no text beside the dot. */
export const StatusDot = (props: { tone: DotTone; label?: string }) => (
  <span
    data-component="status-dot"
    data-tone={props.tone}
    role={props.label ? "img" : undefined}
    aria-label={props.label}
    title={props.label}
  />
)
