import "./session-progress.css"

/** A bright spot that circles in a grid of dots, in the colour of the text. */
export const SessionProgressIndicator = (props: { size?: number; class?: string }) => (
  <span
    data-component="session-progress-indicator-v2"
    class={props.class}
    style={{ "--size": `${props.size ?? 16}px` }}
    aria-hidden="true"
  />
)
