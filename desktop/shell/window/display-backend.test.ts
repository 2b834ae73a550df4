import { expect, onTestFinished, test, vi } from "vitest"
import { withDisplayBackend } from "#desktop/shell/window/display-backend.ts"

const [wayland, x11] = ["--ozone-platform=wayland", "--ozone-platform=x11"]

test.each([
  { desktop: "Wayland with X11", chosen: undefined, display: ":0", socket: "wayland-0", expected: x11 },
  { desktop: "Wayland with X11", chosen: "wayland", display: ":0", socket: "wayland-0", expected: wayland },
  { desktop: "Wayland alone", chosen: undefined, display: undefined, socket: "wayland-0", expected: undefined },
  { desktop: "X11", chosen: "wayland", display: ":0", socket: undefined, expected: x11 }
])("on $desktop with the choice $chosen, the next start gets $expected", ({ chosen, display, socket, expected }) => {
  vi.stubEnv("DISPLAY", display).stubEnv("WAYLAND_DISPLAY", socket)
  onTestFinished(() => void vi.unstubAllEnvs())
  const earlier = ["论文", wayland, x11]
  expect(withDisplayBackend(earlier, chosen)).toEqual(["论文", expected].filter(Boolean))
})
