import { afterAll, beforeAll } from "vitest"
import { cdp } from "vitest/browser"

const prefer = (value: "reduce" | "no-preference") => () =>
  cdp().send("Emulation.setEmulatedMedia", { features: [{ name: "prefers-reduced-motion", value }] })

/** Has this file's pages move, which those of other tests don't: it would take much of the browser's time. */
export function showMotion() {
  beforeAll(prefer("no-preference"))
  afterAll(prefer("reduce"))
}
