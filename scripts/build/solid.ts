// Mends how Solid 1.9.21 changes from one page to the next. Versions without the first fault lack other fixes.

import type { Plugin } from "vite"

const FORGETS = "if (!recompute && (!obs || !obs.length) && Transition) releaseTransitionSource(source);"
const DISPOSED = "if (Transition && Transition.running) node.tState = 0;else node.state = 0;"

const MENDED = {
  // When the last reader of a signal went during the change, the signal lost its new value: a page went on with the
  // conversation before it.
  [FORGETS]: "",
  // An effect of what had closed before the next page was there ran all the same, and was never cleaned up: a menu that
  // nobody could see took every Escape.
  [DISPOSED]: `${DISPOSED} if (!recompute && !node.pure && "tState" in node) node.tState = 0;`
}

export const mendedTransitions: Plugin = {
  name: "mended-transitions",
  transform: {
    filter: { id: /\/solid-js\/dist\/(dev|solid)\.js/ },
    handler(code) {
      for (const [fault, mended] of Object.entries(MENDED)) {
        if (code.split(fault).length !== 2)
          this.error("Solid has changed. Does kit/transition.test.ts pass without this plugin?")
        code = code.replace(fault, mended)
      }
      return { code, map: null }
    }
  }
}
