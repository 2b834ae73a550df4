/*
 * Checks which platform switch the arguments for a start contain, given stubbed display variables
 * and the user's choice.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import { withDefaultBackend, withDisplayBackend } from "#desktop/shell/window/display-backend.ts"

const [wayland, x11] = ["--ozone-platform=wayland", "--ozone-platform=x11"]

test.each([
  { desktop: "Wayland with X11", chosen: undefined, display: ":0", socket: "wayland-0", expected: x11 },
  { desktop: "Wayland with X11", chosen: "wayland", display: ":0", socket: "wayland-0", expected: wayland },
  { desktop: "Wayland alone", chosen: undefined, display: undefined, socket: "wayland-0", expected: undefined },
  { desktop: "X11", chosen: "wayland", display: ":0", socket: undefined, expected: x11 }
])("on $desktop with the choice $chosen, the next start gets $expected", ({ chosen, display, socket, expected }) => {
  // An undefined value removes the variable, so the result doesn't depend on the session in which
  // the tests run.
  vi.stubEnv("DISPLAY", display).stubEnv("WAYLAND_DISPLAY", socket)
  onTestFinished(() => void vi.unstubAllEnvs())
  // Both switches from an earlier start must go before at most one is added.
  const earlier = ["论文", wayland, x11]
  expect(withDisplayBackend(earlier, chosen)).toEqual(["论文", expected].filter(Boolean))
})

// The hint counts as well, because only the prefix --ozone-platform is compared.
test.each(["--ozone-platform=wayland", "--ozone-platform-hint=auto"])("the user's own %s stays", (typed) => {
  vi.stubEnv("DISPLAY", ":0")
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(withDefaultBackend(["论文", typed], undefined)).toEqual(["论文", typed])
  expect(withDefaultBackend(["论文"], undefined)).toEqual(["论文", x11])
})
