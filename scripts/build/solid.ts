// Mends what Solid 1.9.19 has broken. Older ones lack fixes that the pages need.

import type { Plugin } from "vite"

const FORGETS = "if (!recompute && (!obs || !obs.length) && Transition) releaseTransitionSource(source);"

/**
 * When the last reader of a signal went in the middle of a transition, the signal lost its new value: a page went on with
 * the conversation before it.
 */
export const keepPendingValues: Plugin = {
  name: "keep-pending-values",
  transform: {
    filter: { id: /\/solid-js\/dist\/(dev|solid)\.js/ },
    handler(code) {
      if (!code.includes(FORGETS))
        this.error("Solid has changed. Does kit/transition.test.ts pass without this plugin?")
      return { code: code.replace(FORGETS, ""), map: null }
    }
  }
}
