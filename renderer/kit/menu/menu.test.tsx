/*
 * Runs menus and selects in a real browser page, where timing, focus and pointer paths matter as
 * much as the result. Spies and a log record which choices were reported and in what order. Many
 * steps wait for a focus change or for a popup to disappear before going on, because opening and
 * closing take time. The submenu test moves the pointer in measured steps, since the direction and
 * the number of events decide what stays open.
 */
import { createSignal, For } from "solid-js"
import { describe, expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import { mount } from "#renderer/test/platform.tsx"
import { mouse } from "#renderer/test/pointer.ts"

describe("a menu with action keys", () => {
  // Opens a context menu beside a nav that has the menu role and never leaves the page. Two items
  // share the letter P, and the disabled one comes first, so a search that ignored the disabled
  // state would pick the wrong one.
  async function openMenu() {
    const ran = vi.fn()
    // Records how many menus exist at the moment of the action: 2 means that the context menu is
    // still there, 1 that only the nav is left.
    const act = (name: string) => () => ran(name, document.querySelectorAll('[role="menu"]').length)
    await mount(() => (
      <>
        <nav role="menu" />
        <Menu.Context>
          <Menu.Context.Trigger>英文摘要润色</Menu.Context.Trigger>
          <Menu.Context.Portal>
            <Menu.Context.Content actionKeys aria-label="对话">
              <Menu.Item shortcut="P" disabled onSelect={act("取消置顶")}>
                取消置顶
              </Menu.Item>
              <Menu.Item shortcut="P" onSelect={act("置顶")}>
                置顶
              </Menu.Item>
              <Menu.Item shortcut="R" deferSelect onSelect={act("重命名")}>
                重命名
              </Menu.Item>
            </Menu.Context.Content>
          </Menu.Context.Portal>
        </Menu.Context>
      </>
    ))
    await page.getByText("英文摘要润色").click({ button: "right" })
    // Keys are handled inside the menu, so they may be sent only once the focus has arrived there.
    await expect.poll(() => document.activeElement?.closest("[role=menu]")?.ariaLabel).toBe("对话")
    return ran
  }

  test("a deferred action waits until its own menu has closed, but not for a menu that is always in the page", async () => {
    const ran = await openMenu()
    await userEvent.keyboard("r")
    // The count of 1 proves that the menu was gone first. Had the action waited for the nav as
    // well, it would never have run.
    await expect.poll(() => ran.mock.calls).toEqual([["重命名", 1]])
  })

  test("the context menu key opens no second menu above it", async () => {
    await openMenu()
    // Listens before the key is pressed, or the event would be missed. The menu's own handler lies
    // deeper in the page and has run by the time the event bubbles up to the document.
    const pressed = new Promise<Event>((resolve) => document.addEventListener("contextmenu", resolve, { once: true }))
    await userEvent.keyboard("{ContextMenu}")
    expect((await pressed).defaultPrevented).toBe(true)
  })

  // The letter typed decides, in either case. For the Cyrillic з the physical key stands in, but a
  // Latin l on the same key remains an l. Control, a held key and a composition rule the choice
  // out.
  test.each<[KeyboardEventInit, boolean]>([
    [{ key: "P", shiftKey: true }, true],
    [{ key: "з", code: "KeyP" }, true],
    [{ key: "l", code: "KeyP" }, false],
    [{ key: "p", ctrlKey: true }, false],
    [{ key: "p", repeat: true }, false],
    [{ key: "p", isComposing: true }, false]
  ])("%o chooses the enabled item: %s", async (init, chosen) => {
    const ran = await openMenu()
    // A made-up event can carry a foreign layout, a repeat or a composition. It has to bubble,
    // because the handler sits on the menu and not on the focused element.
    document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { ...init, bubbles: true, cancelable: true }))
    // Dispatching is synchronous, so there is nothing to wait for. The count is 2 because this
    // item doesn't defer its action and runs with the menu still open.
    expect(ran.mock.calls).toEqual(chosen ? [["置顶", 2]] : [])
  })
})

test("a double click on an item chooses it once", async () => {
  const chosen = vi.fn()
  await mount(() => (
    <Menu>
      <Menu.Trigger>更多</Menu.Trigger>
      <Menu.Portal>
        <Menu.Content>
          <Menu.Item onSelect={chosen}>置顶</Menu.Item>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  ))
  await page.getByText("更多").click()
  await mouse.move(page.getByText("置顶").element())
  // The number is the click count, so the second round makes it a double click, on a menu that the
  // first one has begun to close.
  for (const count of [1, 2]) {
    await mouse.down(count)
    await mouse.up(count)
  }
  // Waits for the end of the closing, so that a second choice during it would be counted.
  await expect.element(page.getByRole("menu")).not.toBeInTheDocument()
  expect(chosen).toHaveBeenCalledOnce()
})

describe("a select", () => {
  const option = (name: string) => page.getByRole("option", { name })

  test("groups its options, reports only choices by the user, and ends each highlight once", async () => {
    // Keeps picks, plays and stops in one sequence, so that their order can be compared too.
    const log: string[] = []
    const [options, setOptions] = createSignal(["钟声 1", "木鱼 1", "钟声 2"])
    const [current, setCurrent] = createSignal<string>()
    await mount(() => (
      <Select
        placeholder="选择声音"
        options={options()}
        current={current()}
        groupBy={(sound) => sound.slice(0, 2)}
        onSelect={(sound) => log.push(`pick ${setCurrent(sound)}`)}
        onHighlight={(sound) => {
          log.push(`play ${sound}`)
          // The returned function ends the highlight.
          return () => void log.push(`stop ${sound}`)
        }}
      />
    ))
    await page.getByText("选择声音").click()
    // 钟声 2 comes third in the options but moves up to the first group, whose name is the first two
    // characters of its options.
    await expect.element(page.getByRole("listbox")).toHaveTextContent("钟声钟声 1钟声 2木鱼木鱼 1")
    await option("钟声 2").hover()
    // A further move over the same option must not play it again.
    await mouse.move(option("钟声 2").element())
    await option("钟声 2").click()
    await expect.element(page.getByRole("listbox")).not.toBeInTheDocument()
    // Other options may be highlighted on the way, so only the lines about this one are compared.
    expect(log.filter((line) => line.endsWith("钟声 2"))).toEqual(["play 钟声 2", "pick 钟声 2", "stop 钟声 2"])

    await page.getByRole("button").click()
    // The options change while the list is open, and then the current one is chosen again. Neither
    // counts as a new pick.
    setOptions((all) => [...all, "雨声 1"])
    await option("钟声 2").click()
    await expect.element(page.getByRole("listbox")).not.toBeInTheDocument()
    // Removing the current option from the list must not be reported as a choice either.
    setOptions(["雨声 1"])
    expect(log.filter((line) => line.startsWith("pick"))).toHaveLength(1)
  })

  test("can be used by keyboard, and accepts 0 and the empty text as options", async () => {
    // Both 0 and the empty text are falsy, so a plain truth test would take them for no choice.
    // The brackets make the empty one visible as [].
    const [current, setCurrent] = createSignal<number | string>(0)
    await mount(() => (
      <Select options={[0, "", 2]} current={current()} label={(each) => `[${each}]`} onSelect={setCurrent} />
    ))
    await userEvent.keyboard("{Tab}{Enter}")
    await expect.element(option("[0]")).toHaveFocus()
    await userEvent.keyboard("{ArrowDown}{Enter}")
    await expect.element(page.getByRole("button")).toHaveTextContent("[]")
  })
})

test("a submenu closes when the pointer moves to another row, but not when it crosses one on its way into the submenu", async () => {
  const Sub = (props: { name: string; items: string[] }) => (
    <Menu.Sub>
      <Menu.SubTrigger>{props.name}</Menu.SubTrigger>
      <Menu.Portal>
        <Menu.SubContent>
          <For each={props.items}>{(name) => <Menu.Item>{name}</Menu.Item>}</For>
        </Menu.SubContent>
      </Menu.Portal>
    </Menu.Sub>
  )
  await mount(() => (
    <Menu>
      <Menu.Trigger>应用菜单</Menu.Trigger>
      <Menu.Portal>
        <Menu.Content>
          <Sub name="文件" items={["新建", "打开", "保存", "关闭"]} />
          <Sub name="编辑" items={["撤销"]} />
          <Sub name="帮助" items={["关于"]} />
          <Menu.Item>退出</Menu.Item>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  ))
  const row = (name: string) => page.getByRole("menuitem", { name, exact: true })
  // The first item of a submenu stands for the whole, so the result lists the submenus that are
  // open.
  const submenus = () => ["新建", "撤销", "关于"].filter((name) => row(name).elements().length > 0)
  await page.getByText("应用菜单").click()
  for (const [name, shown] of [
    ["文件", "新建"],
    ["帮助", "关于"],
    ["文件", "新建"]
  ] as const) {
    await mouse.move(row(name).element())
    // A small step to the left, away from the submenu, shows that the pointer isn't on its way
    // into it.
    await mouse.moveBy(-5, 0)
    await expect.poll(submenus).toEqual([shown])
  }

  // Undoes the last step to the left, because the path below is measured from the middle of the
  // row.
  await mouse.moveBy(5, 0)
  const [from, to] = [row("文件"), row("关闭")].map((one) => one.element().getBoundingClientRect())
  // Ends 10 pixels inside the left edge of 关闭. If 文件 starts at 20 and is 100 wide, its middle is
  // 70. With 关闭 starting at 130, x is 130 + 10 - 20 - 50 = 70, which leads to 140.
  const way = { x: to!.left + 10 - from!.left - from!.width / 2, y: to!.top - from!.top }
  // Several steps make the pointer cross the rows below 文件 on its slanted way.
  for (let step = 0; step < 4; step++) await mouse.moveBy(way.x / 4, way.y / 4)
  await expect.poll(() => document.activeElement?.textContent).toBe("关闭")
  // On a busy computer, the pointer arrives in a single event.
  await mouse.move(row("文件").element())
  await mouse.moveBy(-5, 0)
  // Jumps straight from the trigger into the submenu, with no event in between to show the
  // direction.
  await mouse.move(row("打开").element())
  await expect.poll(() => document.activeElement?.textContent).toBe("打开")
  // The focus passes through the parent menu for a moment, which must not close the submenu.
  await expect.poll(submenus).toEqual(["新建"])
})
