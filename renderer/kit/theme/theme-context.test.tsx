/*
 * Runs the theme provider in a real page and checks what users and the next start get from it: the
 * attributes and tokens of the root element, and the contents of `localStorage`. `start` mounts
 * the provider in this page, and `openPage` adds a frame that shares its storage but runs only the
 * preload script. Themes other than the default may arrive later, so many checks poll.
 */
import { render } from "solid-js/web"
import { beforeEach, expect, onTestFinished, test, vi } from "vitest"
import { ThemeProvider, useTheme } from "#renderer/kit/theme/theme-context.tsx"

const [ID, SCHEME] = ["kestrune-theme-id", "kestrune-color-scheme"]
const [LIGHT, DARK] = ["kestrune-theme-css-light", "kestrune-theme-css-dark"]
const root = document.documentElement
const shown = (element = root) => `${element.dataset["theme"]} ${element.dataset["colorScheme"]}`
const token = (name: string, element = root) => getComputedStyle(element).getPropertyValue(`--${name}`)

beforeEach(() => localStorage.clear())

test("the default theme follows the system until a scheme is chosen", () => {
  // This one object answers each media query, so setting `matches` and sending `change` acts like
  // a system that turns dark.
  const system = Object.assign(new EventTarget(), { matches: false })
  vi.stubGlobal("matchMedia", () => system)
  onTestFinished(() => void vi.unstubAllGlobals())
  const { theme, applied } = start()
  expect(shown()).toBe("mq-2 light")
  system.matches = true
  system.dispatchEvent(new Event("change"))
  expect(shown()).toBe("mq-2 dark")
  // Following the system stores nothing; only a choice does.
  expect({ ...localStorage }).toEqual({})
  theme.setColorScheme("light")
  expect(applied).toEqual(["mq-2 light system", "mq-2 dark system", "mq-2 light light"])
})

test("a chosen theme colours the next start before the app runs, and the app then takes over", async () => {
  const first = start()
  first.theme.setColorScheme("dark")
  first.theme.setTheme("celadon")
  // The theme is still loading, and its ID is stored only once it has arrived.
  expect(localStorage.getItem(ID)).toBeNull()
  await expect.poll(() => localStorage.getItem(ID)).toBe("celadon")
  first.stop()

  const next = (await openPage()).document.documentElement
  expect(shown(next)).toBe("celadon dark")
  expect(next.style.backgroundColor).toBe("rgb(8, 8, 8)")
  expect(token("v2-avatar-bg-orange", next)).toBe("#723d22ff")
  expect(token("background-base", next)).toBe(token("background-base"))

  // Moves the frame's preloaded style into this page, so that the app starts as it would after the
  // preload script.
  const preload = document.head.appendChild(next.querySelector("#mq-theme-preload")!)
  const { applied } = start()
  // The preloaded colours must stay until the app has its own, or the page would flash.
  expect(preload.isConnected).toBe(true)
  await expect.poll(() => preload.isConnected).toBe(false)
  // A single entry shows that the default theme wasn't applied in between.
  expect(applied).toEqual(["celadon dark dark"])
})

test.for([
  ["the script before the app", async () => (await openPage()).document.documentElement],
  ["the app", async () => start() && root]
] as const)("%s replaces the former default theme", async ([, run]) => {
  localStorage.setItem(ID, "mq-1")
  // Colours cached for the former default must go too, as the last check shows.
  localStorage.setItem(DARK, "x")
  const page = await run()
  expect(shown(page)).toBe("mq-2 light")
  expect(page.querySelector("#mq-theme-preload")).toBeNull()
  expect({ ...localStorage }).toEqual({ [ID]: "mq-2" })
})

test("a preview changes nothing in storage until it is committed", async () => {
  const { theme } = start()
  // With the themes loaded, `setTheme` applies at once, and `stored` below already holds celadon.
  await theme.loadThemes()
  theme.setTheme("celadon")
  const stored = { ...localStorage }
  const preview = () => [theme.previewTheme("dusk"), theme.previewColorScheme("dark")]

  preview()
  // A preview changes the page, while `themeId` and `mode` still give the committed choice.
  expect([shown(), theme.themeId(), theme.mode()]).toEqual(["dusk dark", "celadon", "light"])
  theme.cancelPreview()
  expect(shown()).toBe("celadon light")
  expect({ ...localStorage }).toEqual(stored)

  preview()
  theme.commitPreview()
  expect(shown()).toBe("dusk dark")
  expect({ ...localStorage }).toMatchObject({ [ID]: "dusk", [SCHEME]: "dark" })
  // The light colours are replaced although dark was chosen, because both modes are cached.
  expect(localStorage.getItem(LIGHT)).not.toBe(stored[LIGHT])
})

test("the last choice wins over an earlier one that was still loading", async () => {
  const { theme } = start()
  theme.setTheme("celadon")
  theme.setTheme("mq-2")
  await theme.loadThemes()
  // Gives a late celadon the time to appear, which would fail the check below.
  await new Promise((resolve) => setTimeout(resolve))
  expect(shown()).toBe("mq-2 light")
  expect({ ...localStorage }).toEqual({ [ID]: "mq-2" })
})

test("a window follows the choices made in another one", async () => {
  localStorage.setItem(SCHEME, "dark")
  start()
  const other = await openPage()
  // Browsers send `storage` events only to the other windows, so the frame has to do the writing.
  other.localStorage.setItem(ID, "pine")
  other.localStorage.setItem(SCHEME, "light")
  await expect.poll(() => shown()).toBe("pine light")
  expect(token("v2-avatar-bg-orange")).toBe("#ee7330ff")
})

test("an unknown theme is refused, and a stored one falls back to the default until it is registered", () => {
  localStorage.setItem(ID, "mine")
  const { theme } = start()
  // Each plain object inherits this name, so a lookup that isn't limited to own keys would find
  // it.
  theme.setTheme("constructor")
  expect([shown(), theme.themeId()]).toEqual(["mq-2 light", "mine"])
  theme.registerTheme({ ...theme.themes()["mq-2"]!, id: "mine", name: "我的" })
  // The catalogue has 37 themes, and the registered one comes last.
  expect([shown(), theme.ids().length, theme.name(theme.ids().at(-1)!)]).toEqual(["mine light", 38, "我的"])
})

test("a choice applies to its window even if storage is full", async () => {
  // The method is inherited from the prototype; assigning to `localStorage` itself would store an
  // item.
  const full = vi.spyOn(Storage.prototype, "setItem").mockImplementation(() => {
    throw new DOMException("full", "QuotaExceededError")
  })
  onTestFinished(() => full.mockRestore())
  const { theme } = start()
  theme.setColorScheme("dark")
  theme.setTheme("pine")
  await expect.poll(() => shown()).toBe("pine dark")
})

function start() {
  const applied: string[] = []
  let theme!: ReturnType<typeof useTheme>
  // `useTheme` needs the provider around it, so a child reads it during the first render, before
  // `start` returns.
  const Reader = () => void (theme = useTheme())
  const stop = render(
    () => (
      <ThemeProvider onThemeApplied={({ id }, mode, scheme) => applied.push(`${id} ${mode} ${scheme}`)}>
        <Reader />
      </ThemeProvider>
    ),
    document.createElement("div")
  )
  onTestFinished(stop)
  return { theme, applied, stop }
}

/** Opens another window with the same storage, in which only the preload script has run. */
async function openPage() {
  // A `srcdoc` frame has the origin of this page, and so the same storage.
  const frame = Object.assign(document.createElement("iframe"), { srcdoc: '<script src="/theme-preload.js"></script>' })
  onTestFinished(() => frame.remove())
  // The load event waits for the script, so the preload has finished by then.
  await new Promise((resolve) => document.body.appendChild(frame).addEventListener("load", resolve))
  return frame.contentWindow!
}
