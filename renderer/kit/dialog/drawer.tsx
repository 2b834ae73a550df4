// A panel that slides in from the window's side. It brings a library of its own: load it with `import()`.

import Base, { type ContentProps } from "@corvu/drawer"
import type { ComponentProps } from "solid-js"
import "./drawer.css"

/** The overlay takes what is pressed beside it. Switched off for the page, the pointer could stay off for good. */
export const Drawer = (props: ComponentProps<typeof Base>) => <Base noOutsidePointerEvents={false} {...props} />
export const DrawerClose = Base.Close
/** Names the drawer for assistive technology. */
export const DrawerTitle = Base.Label

export const DrawerContent = (props: ContentProps & Omit<ComponentProps<"div">, keyof ContentProps>) => (
  <Base.Portal>
    <DrawerOverlay />
    <Base.Content data-component="drawer" {...props} />
  </Base.Portal>
)

/** Fades with a dragged drawer; opening and closing are the style sheet's. */
function DrawerOverlay() {
  const drawer = Base.useContext()
  const dragged = () =>
    drawer.transitionState() === "opening" || drawer.transitionState() === "closing"
      ? {}
      : { opacity: drawer.openPercentage(), "backdrop-filter": `blur(${4 * drawer.openPercentage()}px)` }
  return <Base.Overlay data-component="drawer-overlay" style={dragged()} />
}
