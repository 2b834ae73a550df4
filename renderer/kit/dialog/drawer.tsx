// A panel that slides in from the side of the window. Load it with `import()`, because it needs a library of its own.

import Base, { type ContentProps } from "@corvu/drawer"
import { type ComponentProps, createComputed, createMemo, createSignal } from "solid-js"
import "./drawer.css"

export function Drawer(props: ComponentProps<typeof Base> & { open: boolean }) {
  // The library ignores that it is closed before it starts to slide in, and that it is opened before it has slid out.
  const [isStarting, setStarting] = createSignal(false)
  const [isPresent, setPresent] = createSignal(false)
  const isOpen = createMemo<boolean>((wasOpen) => isStarting() || (props.open && (wasOpen || !isPresent())), false)
  createComputed(() => {
    if (!isOpen()) return
    setStarting(true)
    afterFrames(START_FRAMES, () => setStarting(false))
  })
  // The overlay receives presses outside. If the library disabled the page's pointer events, they could stay off.
  return <Base noOutsidePointerEvents={false} {...props} open={isOpen()} onContentPresentChange={setPresent} />
}

/** The library starts the slide after two frames, and the third shows the drawer on its way. */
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
    <Base.Content data-component="drawer" onTransitionCancel={endTransition} {...props} />
  </Base.Portal>
)

/** The library waits for the slide's end. The browser reports none if the drawer turns back before it has moved. */
function endTransition({ target, currentTarget }: TransitionEvent & { currentTarget: HTMLElement }) {
  if (target !== currentTarget || currentTarget.getAnimations().length > 0) return
  currentTarget.dispatchEvent(new TransitionEvent("transitionend", { bubbles: true }))
}

/** Fades while the drawer is dragged. The style sheet animates opening and closing. */
function DrawerOverlay() {
  const drawer = Base.useContext()
  const dragStyle = () =>
    drawer.transitionState() === "opening" || drawer.transitionState() === "closing"
      ? {}
      : { opacity: drawer.openPercentage(), "backdrop-filter": `blur(${4 * drawer.openPercentage()}px)` }
  return <Base.Overlay data-component="drawer-overlay" style={dragStyle()} />
}
