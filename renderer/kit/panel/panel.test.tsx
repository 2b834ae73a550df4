/*
 * Browser tests of closable tabs, the sticky accordion header and the disclosure. Each test mounts
 * its own small tree, works it with pointer and keyboard as a user would, and then checks the
 * outcome in the page: selection, focus, position or field values.
 */
import { For } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { Accordion, StickyAccordionHeader } from "#renderer/kit/panel/accordion.tsx"
import { Disclosure } from "#renderer/kit/panel/collapsible.tsx"
import { PanelTabs } from "#renderer/kit/panel/tabs.tsx"
import { mount } from "#renderer/test/platform.tsx"

test("closing a tab by its button or a middle click doesn't select it, and Tab reaches no hidden button", async () => {
  const closed = vi.fn()
  await mount(() => (
    <PanelTabs defaultValue="正文">
      <PanelTabs.List>
        <For each={["正文", "附录"]}>
          {(name) => (
            <PanelTabs.Trigger
              value={name}
              hideCloseButton={name === "附录"}
              onMiddleClick={() => closed("middle")}
              closeButton={<PanelTabs.CloseButton onClick={() => closed("button")} />}
            >
              {name}
            </PanelTabs.Trigger>
          )}
        </For>
      </PanelTabs.List>
    </PanelTabs>
  ))
  const close = page.getByRole("button", { name: "关闭标签页 附录" })
  await page.getByRole("tab", { name: "附录" }).hover()
  await close.click()
  // The press on the close button must move the focus neither to the button nor to its tab.
  expect(document.activeElement).toBe(document.body)
  await page.getByRole("tab", { name: "附录" }).click({ button: "middle" })
  // Both attempts to close aimed at the second tab, so the default one must still be selected.
  await expect.element(page.getByRole("tab", { selected: true })).toHaveTextContent("正文")
  await page.getByRole("tab", { name: "正文" }).click()
  // From the selected tab, Tab leads to its own close button, where Enter and the space each count
  // as a click. With the earlier click and middle click, that gives button, middle, button,
  // button.
  await userEvent.keyboard("{Tab}{Enter} ")
  expect(closed.mock.calls.flat()).toEqual(["button", "middle", "button", "button"])
  // The next stop would be the second tab's close button if hiding it left it in the tab order.
  await userEvent.keyboard("{Tab}")
  await expect.element(close).not.toHaveFocus()
})

test("a middle click that closes a tab doesn't paste the selected text into the focused field", async () => {
  const close = vi.fn()
  await mount(() => (
    <>
      <input value="选中" />
      <textarea />
      <PanelTabs defaultValue="正文">
        <PanelTabs.List>
          <PanelTabs.Trigger value="正文" onMiddleClick={close}>
            正文
          </PanelTabs.Trigger>
        </PanelTabs.List>
      </PanelTabs>
    </>
  ))
  // Selects the input's text and then focuses the textarea. On Linux a middle click pastes the
  // selected text, which would end up in the textarea.
  await page.getByRole("textbox").first().click()
  await userEvent.keyboard("{Control>}a{/Control}")
  await page.getByRole("textbox").last().click()
  await page.getByRole("tab").click({ button: "middle" })
  expect(close).toHaveBeenCalledOnce()
  await expect.element(page.getByRole("textbox").last()).toHaveValue("")
})

test("the header of an expanded item stays at its offset while the item scrolls", async () => {
  const { container } = await mount(() => (
    <Accordion multiple style={{ "--sticky-accordion-offset": "44px" }}>
      <Accordion.Item value="方法">
        <StickyAccordionHeader>
          <Accordion.Trigger>方法.tex</Accordion.Trigger>
        </StickyAccordionHeader>
        <Accordion.Content style={{ height: "2000px" }} />
      </Accordion.Item>
    </Accordion>
  ))
  // The container becomes the scrolling area only here. The content of 2000 pixels leaves enough
  // room to scroll by 500.
  container.style.cssText = "height: 300px; overflow: auto"
  await page.getByRole("button").click()
  container.scrollTop = 500
  // Without sticking, the header would have moved up with its item; 44 is the offset set on the
  // accordion.
  expect(page.getByRole("button").element().getBoundingClientRect().top).toBe(44)
})

test("a disclosure replaces its preview by the content, which keeps its state", async () => {
  await mount(() => (
    <Disclosure preview="节选" summary={(expanded) => (expanded ? "收起" : "展开")}>
      <input />
    </Disclosure>
  ))
  await page.getByText("展开").click()
  expect(page.getByText("节选").query()).toBeNull()
  await page.getByRole("textbox").fill("批注")
  await page.getByText("收起").click()
  // A query by role skips hidden elements, so null means hidden here, not unmounted. The text
  // found after expanding again shows that the input was kept.
  expect(page.getByRole("textbox").query()).toBeNull()
  await page.getByText("展开").click()
  await expect.element(page.getByRole("textbox")).toHaveValue("批注")
})
