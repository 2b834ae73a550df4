// Mends faults of Solid 1.9.21. Versions without them lack other fixes.

import { createHash } from "node:crypto"
import type { Plugin } from "vite"

const FORGETS = "if (!recompute && (!obs || !obs.length) && Transition) releaseTransitionSource(source);"
const DISPOSED = "if (Transition && Transition.running) node.tState = 0;else node.state = 0;"
const OWNED = "const [s] = createResource(() => load().then(mod => mod.default));"
const REUSES = "if (prev && prev.nodeType === 3 && prev.data === value)"

const REACTIVITY = {
  // When the last reader of a signal went while the next page was loading, the signal lost its new value: a page went on
  // with the conversation before it.
  [FORGETS]: "",
  // An effect of what had closed before the next page was there ran all the same, and was never cleaned up: a menu that
  // nobody could see took every Escape.
  [DISPOSED]: `${DISPOSED} if (!recompute && !node.pure && "tState" in node) node.tState = 0;`,
  // All that ask for a lazy component while it loads wait for the first one's request, which ended with that one: the diff
  // in a conversation stayed empty.
  [OWNED]: "const [s] = runWithOwner(null, () => createResource(() => load().then(mod => mod.default)));"
}

const DOCUMENT = {
  // What is still being loaded counts as an empty text, and took the empty text that marks a portal for its own. When one
  // of the two went, so did the other's place, and the page ended in an error.
  [REUSES]: "if (value && prev && prev.nodeType === 3 && prev.data === value)"
}

const version = createHash("sha256")
  .update(JSON.stringify([REACTIVITY, DOCUMENT]))
  .digest("hex")
  .slice(0, 8)

export const mendedSolid: Plugin = {
  // Vite keeps the Solid that it has prepared for tests and the dev server until a plugin's name changes.
  name: `mended-solid-${version}`,
  transform: {
    filter: { id: /\/solid-js\/(web\/)?dist\/(dev|solid|web)\.js/ },
    handler(code, id) {
      for (const [fault, mended] of Object.entries(id.includes("/web/") ? DOCUMENT : REACTIVITY)) {
        if (code.split(fault).length !== 2)
          this.error("Solid has changed. Does kit/solid.test.ts pass without this plugin?")
        code = code.replace(fault, mended)
      }
      return { code, map: null }
    }
  }
}

/**
 * Kobalte has the date formats say whether the browser's own language is a valid one. They first load their tables, which
 * took a twentieth of the page's start.
 */
export const quickKobalte: Plugin = {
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
