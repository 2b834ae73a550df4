// A panel that slides in from the window's side. It brings a library of its own: load it with `import()`.

import Base, { type ContentProps } from "@corvu/drawer"
import { type ComponentProps, createComputed, createSignal } from "solid-js"
import "./drawer.css"

export function Drawer(props: ComponentProps<typeof Base> & { open: boolean }) {
  // Closed before it has begun to slide in, it would come all the same and stay for good.
  const [isStarting, setStarting] = createSignal(false)
  createComputed(() => {
    if (!props.open) return
    setStarting(true)
    afterFrames(START_FRAMES, () => setStarting(false))
  })
  // The overlay takes what is pressed beside it. Switched off for the page, the pointer could stay off for good.
  return <Base noOutsidePointerEvents={false} {...props} open={props.open || isStarting()} />
}

/** The library slides it in after two frames, and a third one shows it on its way. */
const START_FRAMES = 4

function afterFrames(count: number, work: () => void) {
  requestAnimationFrame(() => (count > 1 ? afterFrames(count - 1, work) : work()))
}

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
