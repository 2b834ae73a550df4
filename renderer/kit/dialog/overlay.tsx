import { Dialog as Base } from "@kobalte/core/dialog"
import type { JSX } from "solid-js"
import "./stack.css"

/** What covers the page behind a dialog. The rest of the double click that opened the dialog does not dismiss it. */
export const DialogOverlay = (props: { style?: JSX.CSSProperties; onDismiss: () => void }) => (
  <Base.Overlay
    data-component="dialog-overlay"
    style={props.style ?? {}}
    onClick={(event: MouseEvent) => event.detail <= 1 && props.onDismiss()}
  />
)

/** For a content's `onPointerDownOutside`: a pointer event carries no click count, so it can't tell the two apart. */
export const leaveToOverlay = (event: Event) => event.preventDefault()
