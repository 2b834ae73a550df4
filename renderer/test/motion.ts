import { afterAll, beforeAll } from "vitest"
import { cdp } from "vitest/browser"

const prefer = (value: "reduce" | "no-preference") => () =>
  cdp().send("Emulation.setEmulatedMedia", { features: [{ name: "prefers-reduced-motion", value }] })

/** Enables animations for this file. Other tests disable them, because they would take much of the browser's time. */
export function showMotion() {
  beforeAll(prefer("no-preference"))
  afterAll(prefer("reduce"))
}
