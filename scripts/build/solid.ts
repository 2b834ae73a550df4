import type { Plugin } from "vite"

const disposal = "if (Transition && Transition.running) node.tState = 0;else node.state = 0;"

/**
 * Solid runs an effect once the next page has loaded, even if what it belongs to has closed in the meantime. Nothing
 * cleans up after it then: a menu's would keep the whole page from being clicked.
 */
export const withoutLateEffects: Plugin = {
  name: "without-late-effects",
  transform: {
    filter: { id: /solid-js\/dist\/(solid|dev)\.js/ },
    handler(code) {
      if (code.split(disposal).length !== 2) this.error("Solid disposes of its computations in another way now")
      return code.replace(disposal, `${disposal} if (!recompute && "tState" in node) node.tState = 0;`)
    }
  }
}
