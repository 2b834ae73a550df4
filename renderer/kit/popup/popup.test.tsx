/*
 * Drives tooltips, menus, popovers and a floating window in a browser page with pointer and key
 * input, then checks what is visible and where the focus lies. Each test mounts its own small page
 * and acts on it in sequence, so later steps depend on the focus and pointer position that earlier
 * ones left. Checks through `expect.element` retry until they hold. To show that something does
 * not happen, a test first waits a few frames, since an immediate check would pass too early.
 */
import { createSignal } from "solid-js"
import { beforeEach, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import { Popover } from "#renderer/kit/popup/popover.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { FloatingWindow } from "#renderer/kit/popup/window.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { mouse, waitForFrames } from "#renderer/test/pointer.ts"

const button = (name: string) => page.getByRole("button", { name })
const tooltip = page.getByRole("tooltip")
const away = { x: 900, y: 700 }

// The pointer keeps its position between tests. Left over a control, it could open a tooltip in
// the next one.
beforeEach(() => mouse.move(away))

test("a tooltip hides when its control's menu opens, until pointer and focus have left the control", async () => {
  await mount(() => (
    <>
      <Tooltip value="更多选项" openDelay={0}>
        <Menu>
          <Menu.Trigger>菜单</Menu.Trigger>
          <Menu.Portal>
            <Menu.Content>
              <Menu.Item>重命名</Menu.Item>
            </Menu.Content>
          </Menu.Portal>
        </Menu>
      </Tooltip>
      <input />
    </>
  ))
  await button("菜单").hover()
  await expect.element(tooltip).toHaveTextContent("更多选项")
  await button("菜单").click()
  await expect.element(page.getByRole("menu")).toBeVisible()
  await expect.element(tooltip).not.toBeInTheDocument()
  await userEvent.keyboard("{Escape}")
  await expect.element(button("菜单")).toHaveFocus()
  // Escape gave the focus back to the button, so moving the pointer away and back isn't enough to
  // allow the tooltip again. With a delay of 0, five frames would be enough for it to appear.
  await mouse.move(away)
  await button("菜单").hover()
  await waitForFrames(5)
  expect(tooltip.query()).toBeNull()

  // This click takes both pointer and focus off the control. The tooltip state is updated in the
  // frame after the focus has left, hence the wait before hovering again.
  await page.getByRole("textbox").click()
  await waitForFrames(2)
  await button("菜单").hover()
  await expect.element(tooltip).toBeVisible()
})

test("a tooltip also appears for the keyboard focus, and Escape hides it", async () => {
  await mount(() => (
    <Tooltip value="对话中的文件">
      <button>文件</button>
    </Tooltip>
  ))
  // The focus lands on the inner button, not on the tooltip's wrapper. No `openDelay` is given, so
  // the check retries through the default delay.
  await userEvent.keyboard("{Tab}")
  await expect.element(tooltip).toBeVisible()
  await userEvent.keyboard("{Escape}")
  await expect.element(tooltip).not.toBeInTheDocument()
})

test("a popover stays open while its select is used, and returns the focus after Escape, but not after a press outside", async () => {
  // Records keys that reach the parent of the popover. Escape is the only key pressed before the
  // check, so a call would mean that the popover let it through.
  const heard = vi.fn()
  await mount(() => (
    <div onKeyDown={heard}>
      <Popover trigger="状态" title="服务器" placement="bottom-start">
        <Select aria-label="选择" options={["本机", "远程"]} />
      </Popover>
      <input style={{ position: "fixed", right: 0 }} />
    </div>
  ))
  await button("状态").click()
  await button("选择").click()
  await page.getByText("远程").click()
  // The select's button is inside the popover, so its focus also shows that choosing an option did
  // not close the popover.
  await expect.element(button("选择")).toHaveFocus()
  await userEvent.keyboard("{Escape}")
  await expect.element(button("状态")).toHaveFocus()
  expect(heard).not.toHaveBeenCalled()

  await button("状态").click()
  await page.getByRole("textbox").click()
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  // A late return of the focus to the trigger would come after the dialog is gone. The frames give
  // it time to show up.
  await waitForFrames(3)
  await expect.element(page.getByRole("textbox")).toHaveFocus()
})

test("Tab leads from a popover to the control after its trigger, and Shift+Tab to the trigger", async () => {
  await mount(() => (
    <>
      <input />
      <Popover trigger="状态">
        <button>刷新</button>
        <button>重启</button>
      </Popover>
      <button>侧栏</button>
      <input />
    </>
  ))
  await button("状态").click()
  await expect.element(button("刷新")).toHaveFocus()
  await userEvent.keyboard("{Tab}")
  await expect.element(button("重启")).toHaveFocus()
  // From the last control in the popover, Tab continues at the button that follows the trigger,
  // and the popover closes as the focus leaves it.
  await userEvent.keyboard("{Tab}")
  await expect.element(button("侧栏")).toHaveFocus()
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()

  await button("状态").click()
  await userEvent.keyboard("{Shift>}{Tab}{/Shift}")
  await expect.element(button("状态")).toHaveFocus()
})

test("Tab doesn't lead back into the popover of the page's last button, and belongs to an input method while it composes", async () => {
  await mount(() => (
    <Popover trigger="用量">
      <input />
    </Popover>
  ))
  await button("用量").click()
  const field = page.getByRole("textbox")
  await expect.element(field).toHaveFocus()
  // A scripted event doesn't make the browser move the focus, so only a handler of the popover
  // could do so here. It bubbles to reach handlers on ancestors.
  const composing = new KeyboardEvent("keydown", { key: "Tab", isComposing: true, bubbles: true })
  field.element().dispatchEvent(composing)
  await expect.element(field).toHaveFocus()
  await userEvent.keyboard("{Tab}")
  await expect.element(field).not.toHaveFocus()
})

test("a floating window moves by pointer and keys, but never out of the page", async () => {
  const [open, setOpen] = createSignal(true)
  await mount(() => (
    <FloatingWindow open={open()} onOpenChange={setOpen} title="审稿" closeLabel="关闭" moveLabel="移动" />
  ))
  // Measures anew on each call, because the window moves between the checks.
  const box = () => page.getByRole("dialog").element().getBoundingClientRect()
  const { left } = box()
  await mouse.move(page.getByLabelText("移动").element())
  await mouse.down()
  await mouse.moveBy(-200, -110)
  await mouse.up()
  // The press has focused the handle, so the arrow key reaches it without another click.
  await userEvent.keyboard("{ArrowLeft}")
  // The drag gives -200 and the key another -16, so left changes by -216. Upwards, -110 would pass
  // the edge, and the top stops at the margin of 8.
  expect([box().left, box().top]).toEqual([left - 216, 8])
  await userEvent.keyboard("{Escape}")
  expect(page.getByRole("dialog").query()).toBeNull()
})
