import { beforeEach, expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import { createSidebarState, SidebarProvider } from "#renderer/kit/panel/sidebar/sidebar-state.ts"
import { Sidebar, SidebarHeader, SidebarRail, SidebarTrigger } from "#renderer/kit/panel/sidebar/sidebar.tsx"
import { mount, mountValue } from "#renderer/test/platform.tsx"
import type { WorkbenchBridge } from "#renderer/workbench/shell/bridge.ts"
import { createShellController } from "#renderer/workbench/shell/shell-controller.ts"
import { createShellSidebar } from "#renderer/workbench/sidebar/shell.ts"
import { createSidebarWidth, WIDTH_KEY } from "#renderer/workbench/sidebar/width.ts"

const OPEN_KEY = "sidebar.test.open"
const show = page.getByRole("button", { name: "展开" })
const hide = page.getByRole("button", { name: "收起" })
const rail = page.getByRole("separator")

beforeEach(async () => {
  for (const key of [OPEN_KEY, WIDTH_KEY]) localStorage.removeItem(key)
  await page.viewport(1280, 600)
})

/** Waits for the resize event, which arrives with the next frame and can be late on a busy computer. */
async function resizeWindow(width: number) {
  const resized = new Promise((resolve) => addEventListener("resize", resolve, { once: true }))
  await page.viewport(width, 600)
  await resized
}

function Example() {
  const size = createSidebarWidth()
  const state = createSidebarState({ storageKey: OPEN_KEY, mobileBreakpoint: 760 })
  return (
    <SidebarProvider value={state}>
      <Sidebar
        label="对话历史"
        style={{ "--sidebar-width": `${size.width()}px`, height: "400px" }}
        edge={<SidebarTrigger label="展开" edge="left" />}
        rail={
          <SidebarRail
            label="宽度"
            size={size.width()}
            min={size.minWidth}
            max={size.maxWidth()}
            onResize={size.setWidth}
            onReset={size.resetWidth}
          />
        }
      >
        <SidebarHeader>
          <SidebarTrigger label="收起" />
        </SidebarHeader>
      </Sidebar>
    </SidebarProvider>
  )
}

test("the focus moves between the two buttons, and a closed sidebar stays closed after a reload", async () => {
  const { unmount } = await mount(Example)
  await hide.click()
  await expect.element(show).toHaveFocus()
  await show.click()
  await expect.element(hide).toHaveFocus()
  await hide.click()
  unmount()
  await mount(Example)
  await expect.element(show).toBeVisible()
})

test("in a narrow window the sidebar is a dialog, and doesn't change the state for wide windows", async () => {
  await mount(Example)
  await page.viewport(760, 600)
  await show.click()
  await expect.element(page.getByRole("dialog", { name: "对话历史" })).toBeVisible()
  await userEvent.keyboard("{Escape}")
  await expect.element(show).toHaveFocus()
  await page.viewport(761, 600)
  await expect.element(rail).toHaveAttribute("aria-valuemax", "401")
  expect(localStorage.getItem(OPEN_KEY)).toBeNull()
})

test("resizing the window doesn't move the focus", async () => {
  await mount(() => [<Example />, <input />])
  await page.viewport(760, 600)
  await expect.element(show).toBeVisible()
  await page.viewport(1280, 600)
  await expect.element(hide).toBeVisible()
  expect(document.activeElement).toBe(document.body)
  await page.getByRole("textbox").click()
  await page.viewport(760, 600)
  await expect.element(show).toBeVisible()
  await expect.element(page.getByRole("textbox")).toHaveFocus()
})

test("arrow keys and a double click resize the sidebar, and a narrow window doesn't change the stored width", async () => {
  const { unmount } = await mount(Example)
  rail.element().focus()
  await userEvent.keyboard("{ArrowLeft}{Shift>}{ArrowRight}{/Shift}")
  await expect.element(rail).toHaveAttribute("aria-valuenow", "272")
  await rail.dblClick()
  await expect.element(rail).toHaveAttribute("aria-valuenow", "248")
  rail.element().focus()
  await userEvent.keyboard("{End}")
  await page.viewport(770, 600)
  await expect.element(rail).toHaveAttribute("aria-valuenow", "410")
  unmount()
  expect(localStorage.getItem(WIDTH_KEY)).toBe("420")
})

test.each([
  ["300.6", 301],
  ["421", 248],
  ["", 248],
  ["宽", 248]
])("the stored width %j results in %i pixels", async (stored, width) => {
  localStorage.setItem(WIDTH_KEY, stored)
  expect((await mountValue(createSidebarWidth)).value.width()).toBe(width)
})

test("the workbench's sidebar starts open from 1100 px, and closes for the conversation only where it covers it", async () => {
  async function openAt(width: number) {
    await page.viewport(width, 600)
    return (await mountValue(() => createShellSidebar(createShellController<WorkbenchBridge>(undefined), () => false)))
      .value
  }
  expect((await openAt(1099)).expanded()).toBe(false)
  const wide = await openAt(1100)
  wide.reveal()
  expect([wide.expanded(), wide.modal()]).toEqual([true, false])

  const narrow = await openAt(760)
  narrow.toggle()
  expect(narrow.modal()).toBe(true)
  narrow.reveal()
  expect(narrow.expanded()).toBe(false)
})

test("the sidebar opens when the window grows after the page has loaded in the small welcome window", async () => {
  localStorage.removeItem("quorvel.sidebar.open")
  await page.viewport(400, 500)
  const { value: sidebar } = await mountValue(() =>
    createShellSidebar(createShellController<WorkbenchBridge>(undefined), () => false)
  )
  await page.viewport(1280, 600)
  await expect.poll(sidebar.expanded).toBe(true)
})

test("the sidebar closes if a second list or a panel needs its room, unless the user opens it", async () => {
  localStorage.setItem("quorvel.sidebar.open", "true")
  await resizeWindow(900)
  const { value } = await mountValue(() => {
    const shell = createShellController<WorkbenchBridge>(undefined)
    return { shell, sidebar: createShellSidebar(shell, () => false) }
  })
  const { shell, sidebar } = value
  sidebar.setSidePanelOpen(true)
  expect([sidebar.expanded(), localStorage.getItem("quorvel.sidebar.open")]).toEqual([false, "true"])
  sidebar.setSidePanelOpen(false)
  expect(sidebar.expanded()).toBe(true)

  shell.openPanel("files")
  expect(sidebar.expanded()).toBe(false)
  sidebar.toggle()
  expect(sidebar.expanded()).toBe(true)
  shell.hidePanel()

  await resizeWindow(1272)
  shell.openPanel("files")
  expect(sidebar.expanded()).toBe(true)
  shell.workspace.open({ module: "latex", targetID: "p" })
  expect(sidebar.expanded()).toBe(false)
  await resizeWindow(1480)
  expect(sidebar.expanded()).toBe(true)
  shell.hidePanel()

  await resizeWindow(1440)
  sidebar.setConversationsListed(true)
  expect(sidebar.expanded()).toBe(false)
  sidebar.setConversationsListed(false)
  expect(sidebar.expanded()).toBe(true)
})
