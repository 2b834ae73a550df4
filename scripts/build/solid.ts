// Fixes faults of Solid 1.9.21. Versions without these faults lack other fixes.

import { createHash } from "node:crypto"
import type { Plugin } from "vite"

const RELEASE_SOURCE = "if (!recompute && (!obs || !obs.length) && Transition) releaseTransitionSource(source);"
const RESET_STATE = "if (Transition && Transition.running) node.tState = 0;else node.state = 0;"
const CREATE_RESOURCE = "const [s] = createResource(() => load().then(mod => mod.default));"
const REUSE_TEXT = "if (prev && prev.nodeType === 3 && prev.data === value)"

const CORE_FIXES = {
  // A signal whose last reader was disposed during a transition lost its new value: a page continued to show the
  // previous conversation.
  [RELEASE_SOURCE]: "",
  // An effect that was disposed during a transition still ran, and was never cleaned up: an invisible menu caught every
  // Escape.
  [RESET_STATE]: `${RESET_STATE} if (!recompute && !node.pure && "tState" in node) node.tState = 0;`,
  // Several users of a lazy component share the request of the first one, which ended when that one was disposed: the
  // diff in a conversation stayed empty.
  [CREATE_RESOURCE]: "const [s] = runWithOwner(null, () => createResource(() => load().then(mod => mod.default)));"
}

const WEB_FIXES = {
  // Content that is still loading counts as an empty text, and reused the empty text node that marks a portal. When one
  // of them was removed, the other lost its position, and the page crashed.
  [REUSE_TEXT]: "if (value && prev && prev.nodeType === 3 && prev.data === value)"
}

const version = createHash("sha256")
  .update(JSON.stringify([CORE_FIXES, WEB_FIXES]))
  .digest("hex")
  .slice(0, 8)

export const patchedSolid: Plugin = {
  // Vite caches the prepared Solid for tests and the development server until the name of a plugin changes.
  name: `mended-solid-${version}`,
  transform: {
    filter: { id: /\/solid-js\/(web\/)?dist\/(dev|solid|web)\.js/ },
    handler(code, id) {
      for (const [fault, replacement] of Object.entries(id.includes("/solid-js/web/") ? WEB_FIXES : CORE_FIXES)) {
        if (code.split(fault).length !== 2)
          this.error("Solid has changed. Does kit/solid.test.ts pass without this plugin?")
        code = code.replace(fault, replacement)
      }
      return { code, map: null }
    }
  }
}

/**
 * Kobalte uses the date formats to check whether the browser's own language is valid. Loading their tables took a
 * twentieth of the page's start.
 */
export const patchedKobalte: Plugin = {
  name: "quick-kobalte",
  apply: "build",
  transform: {
    filter: { id: /\/@kobalte\/core\//, code: "Intl.DateTimeFormat.supportedLocalesOf" },
    handler: (code) => ({
      code: code.replace("Intl.DateTimeFormat.supportedLocalesOf", "Intl.getCanonicalLocales"),
      map: null
    })
  }
}
