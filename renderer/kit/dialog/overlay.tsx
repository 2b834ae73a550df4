import { Dialog as Base } from "@kobalte/core/dialog"
import type { JSX } from "solid-js"
import "./stack.css"

/** The backdrop of a dialog. The second click of the double click that opened the dialog doesn't dismiss it. */
export const DialogOverlay = (props: { style?: JSX.CSSProperties; onDismiss: () => void }) => (
  <Base.Overlay
    data-component="dialog-overlay"
    style={props.style ?? {}}
    onClick={(event: MouseEvent) => event.detail <= 1 && props.onDismiss()}
  />
)

/** For a content's `onPointerDownOutside`: pointer events have no click count, so the overlay decides instead. */
export const leaveToOverlay = (event: Event) => event.preventDefault()
