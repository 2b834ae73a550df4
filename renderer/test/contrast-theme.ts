import { onTestFinished } from "vitest"
import { cdp } from "vitest/browser"

/** Shows the page in the colours of a contrast theme until the test ends. */
export async function useContrastTheme() {
  const showColors = (value: "active" | "none") =>
    cdp().send("Emulation.setEmulatedMedia", { features: [{ name: "forced-colors", value }] })
  onTestFinished(async () => void (await showColors("none")))
  await showColors("active")
}
