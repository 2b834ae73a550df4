// The only code that sets the scroll offset of a followed list. It remembers each target to recognise its own scroll
// events, and has one order of precedence: the user's gesture, a running correction, navigation, following.

/** Keeps the reading position while rows are added above it. */
interface Correction {
  /** Scrolls by one step. Returns false once the user, or a newer correction, has taken over. */
  scrollBy: (drift: number) => boolean
  end: () => void
}

const targetValidMs = 1500
const targetTolerance = 2

export function createScrollOffset(element: () => HTMLElement | undefined, onCorrected: () => void) {
  let target: { top: number; at: number } | undefined
  let correction: { stepped: boolean } | undefined
  let waitingNavigation: (() => void) | undefined

  function setOffset(top: number, behavior: ScrollBehavior = "instant") {
    const scroller = element()
    if (!scroller) return
    target = { top: Math.max(0, Math.min(top, scroller.scrollHeight - scroller.clientHeight)), at: performance.now() }
    if (Math.abs(target.top - scroller.scrollTop) >= 0.5) scroller.scrollTo({ top, behavior })
  }

  function beginCorrection(): Correction {
    const thisCorrection = { stepped: false }
    correction = thisCorrection
    return {
      scrollBy(drift) {
        if (correction !== thisCorrection) return false
        thisCorrection.stepped = true
        setOffset((element()?.scrollTop ?? 0) + drift)
        return true
      },
      end() {
        if (correction !== thisCorrection) return
        const navigation = waitingNavigation
        correction = waitingNavigation = undefined
        navigation?.()
        onCorrected()
      }
    }
  }

  /** `top` is called when the navigation starts, because rows move while a correction runs. */
  function navigate(top: () => number | undefined, behavior: ScrollBehavior) {
    const startNavigation = () => {
      const offset = top()
      if (offset !== undefined) setOffset(offset, behavior)
    }
    if (correction) waitingNavigation = startNavigation
    else startNavigation()
  }

  return {
    beginCorrection,
    navigate,
    follow: () => correction || setOffset(element()?.scrollHeight ?? 0),
    /** Call this when the user scrolls. A correction still makes its first step, or the text would jump by a page. */
    yieldToGesture() {
      waitingNavigation = undefined
      if (correction?.stepped) correction = undefined
    },
    /** Scrolls at the user's request, which overrides everything else. */
    force(top: number) {
      correction = waitingNavigation = undefined
      setOffset(top)
    },
    isOwnScroll: (top: number) =>
      target !== undefined &&
      performance.now() - target.at <= targetValidMs &&
      Math.abs(top - target.top) < targetTolerance
  }
}
