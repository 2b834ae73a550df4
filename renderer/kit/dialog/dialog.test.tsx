import {
  type Component,
  createContext,
  createResource,
  createSignal,
  For,
  onCleanup,
  type ParentProps,
  Show,
  startTransition,
  Suspense,
  useContext
} from "solid-js"
import { describe, expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { ConfirmationDialog, ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { Dialog } from "#renderer/kit/dialog/dialog-frame.tsx"
import { Drawer, DrawerContent, DrawerTitle } from "#renderer/kit/dialog/drawer.tsx"
import { DialogProvider, useDialog } from "#renderer/kit/dialog/stack.tsx"
import { createFreshness } from "#renderer/kit/freshness.ts"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { Select } from "#renderer/kit/menu/select.tsx"
import { PanelTabs } from "#renderer/kit/panel/tabs.tsx"
import { Popover } from "#renderer/kit/popup/popover.tsx"
import { mount, mountValue } from "#renderer/test/platform.tsx"
import { inputMethod, mouse } from "#renderer/test/pointer.ts"

const layers = () =>
  [...document.querySelectorAll<HTMLElement>("[data-dialog-layer]")].map(
    (layer) =>
      `${layer.dataset["dialogLayer"]} ${getComputedStyle(layer).zIndex} ${layer.querySelector("h2")?.textContent}`
  )
const titled = (title: string) => () => <Dialog title={title} />
const button = (name: string) => page.getByRole("button", { name })
const openStack = async (wrapper: Component<ParentProps> = DialogProvider) =>
  (await mountValue(useDialog, { wrapper })).value

/** Renders a page that can turn to a next one, which suspends until its text has loaded. */
async function openPage() {
  const loaded = Promise.withResolvers<string>()
  const [turned, turn] = createSignal(false)
  const NextPage = () => {
    const [text] = createResource(() => loaded.promise)
    return <p>{text()}</p>
  }
  const dialog = await openStack((props) => (
    <Suspense>
      <Show when={turned()}>
        <NextPage />
      </Show>
      <DialogProvider>{props.children}</DialogProvider>
    </Suspense>
  ))
  return { dialog, loaded, turn: () => void startTransition(() => turn(true)) }
}

describe("the stack", () => {
  test("code that runs after a dialog's cleanup finds the focus on the opener, even if the fade-out has finished first", async () => {
    const dialog = await openStack()
    const opener = document.body.appendChild(document.createElement("button"))
    opener.focus()
    const focused = Promise.withResolvers<Element | null>()
    await dialog.show(() => {
      onCleanup(() => setTimeout(() => focused.resolve(document.activeElement)))
      return <Dialog title="打开文件" />
    })
    await userEvent.keyboard("{Escape}")
    for (const animation of document.getAnimations()) animation.finish()
    expect(await focused.promise).toBe(opener)
    opener.remove()
  })

  test("a double Escape closes only the top dialog, and the one below takes over", async () => {
    const dialog = await openStack()
    const closed = vi.fn()
    await dialog.push(titled("模型"), () => closed("模型"))
    await dialog.push(titled("服务商"), () => closed("服务商"))
    expect(layers()).toEqual(["0 50 模型", "1 60 服务商"])
    for (const _ of [1, 2]) document.body.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", bubbles: true }))
    await expect.poll(layers).toEqual(["0 50 模型"])
    await expect.element(page.getByRole("dialog", { name: "模型" })).toBeVisible()
    await mouse.click({ x: 10, y: 10 })
    await expect.poll(() => dialog.active).toBeUndefined()
    expect(closed.mock.calls.flat()).toEqual(["服务商", "模型"])
    expect(getComputedStyle(document.body).pointerEvents).toBe("auto")
  })

  test("a dialog that opens while the next page loads, and another closes, can be closed itself", async () => {
    const { dialog, turn, loaded } = await openPage()
    await dialog.push(titled("模型"))
    turn()
    await userEvent.keyboard("{Escape}")
    const opened = dialog.push(titled("设置"))
    await new Promise((resolve) => setTimeout(resolve, 200))
    loaded.resolve("下一页")
    await opened
    await expect.element(page.getByRole("dialog", { name: "设置" })).toBeVisible()
    await userEvent.keyboard("{Escape}")
    await expect.poll(layers).toEqual([])
  })

  test("a dialog that is cleared while the next page loads doesn't appear with that page", async () => {
    const { dialog, turn, loaded } = await openPage()
    turn()
    const opened = dialog.push(titled("设置"))
    await new Promise((resolve) => setTimeout(resolve))
    dialog.clear()
    loaded.resolve("下一页")
    await opened
    await expect.element(page.getByText("下一页")).toBeVisible()
    expect(layers()).toEqual([])
    expect(getComputedStyle(document.body).pointerEvents).toBe("auto")
  })

  test("the first Escape closes an open select, and the second its dialog", async () => {
    const dialog = await openStack()
    await dialog.show(() => (
      <Dialog title="导出">
        <Select aria-label="格式" options={["PDF", "Word"]} current="PDF" />
      </Dialog>
    ))
    await page.getByText("PDF").click()
    await expect.poll(() => document.activeElement?.role).toBe("option")
    await userEvent.keyboard("{Escape}")
    await expect.element(page.getByText("Word")).not.toBeInTheDocument()
    expect(dialog.active?.closing()).toBe(false)
    await userEvent.keyboard("{Escape}")
    await expect.poll(() => dialog.active).toBeUndefined()
  })

  test("the second click of a double click doesn't close the dialog that the first has opened", async () => {
    const dialog = await openStack()
    await dialog.show(titled("预览"))
    await mouse.move({ x: 10, y: 10 })
    await mouse.down(2)
    await mouse.up(2)
    expect(dialog.active?.closing()).toBe(false)
  })

  test("a push during a close leaves no dead entry, and show replaces all dialogs without calling their close callbacks", async () => {
    const dialog = await openStack()
    await dialog.show(titled("一"))
    dialog.close()
    await dialog.push(titled("二"))
    dialog.close()
    await expect.poll(() => dialog.active).toBeUndefined()

    const closed = vi.fn()
    await dialog.push(titled("三"), closed)
    await dialog.push(titled("四"), closed)
    await dialog.show(titled("五"))
    expect(layers()).toEqual(["0 50 五"])
    expect(closed).not.toHaveBeenCalled()
  })

  test("a dialog sees the contexts of the component that opens it, also above or in place of a dialog from elsewhere", async () => {
    const Folder = createContext("")
    let dialog!: ReturnType<typeof useDialog>
    const Titled = () => {
      dialog = useDialog()
      return <Dialog title={useContext(Folder)} />
    }
    const Page = () => {
      dialog = useDialog()
      return undefined
    }
    const outside = await openStack((props) => (
      <DialogProvider>
        {props.children}
        <Folder.Provider value="论文">
          <Page />
        </Folder.Provider>
      </DialogProvider>
    ))
    await outside.show(titled("设置"))
    await dialog.push(Titled)
    expect(layers()).toEqual(["0 50 设置", "1 60 论文"])
    await dialog.show(Titled)
    expect(layers()).toEqual(["0 50 论文"])
  })

  test("the autofocus field gets the focus, Escape during composition closes nothing, and the opener gets the focus back", async () => {
    const Opener = () => {
      const dialog = useDialog()
      const rename = () => (
        <Dialog title="重命名">
          <input autofocus />
        </Dialog>
      )
      return <button onClick={() => dialog.show(rename)}>打开</button>
    }
    await mount(Opener, { wrapper: DialogProvider })
    await button("打开").click()
    await expect.element(page.getByRole("textbox")).toHaveFocus()
    await inputMethod.compose("lunwen")
    await userEvent.keyboard("{Escape}")
    await inputMethod.commit("论文")
    await expect.element(page.getByRole("dialog")).toHaveAttribute("data-expanded")
    await userEvent.keyboard("{Escape}")
    await expect.element(button("打开")).toHaveFocus()
  })

  describe("while a dialog is loading", () => {
    async function openLoading() {
      const dialog = await openStack()
      const module = Promise.withResolvers<string>()
      const press = vi.fn()
      const opener = document.body.appendChild(document.createElement("textarea"))
      onTestFinished(() => opener.remove())
      opener.focus()
      const search = (title: string) => (
        <Dialog title={title}>
          <input autofocus onKeyDown={({ key, currentTarget }) => press(key, currentTarget.value)} />
        </Dialog>
      )
      return { dialog, module, press, opener, search, opened: dialog.load(module.promise, search) }
    }

    test("what is typed goes into its field, also a word that is being composed", async () => {
      const { module, opener, opened } = await openLoading()
      await userEvent.keyboard("ab{Backspace}")
      await inputMethod.compose("zhaiyao")
      module.resolve("搜索")
      await new Promise((resolve) => setTimeout(resolve, 50))
      expect(layers()).toEqual([])
      await inputMethod.commit("摘要")
      await opened
      await userEvent.keyboard("2")
      await expect.element(page.getByRole("dialog").getByRole("textbox")).toHaveValue("a摘要2")
      await userEvent.keyboard("{Escape}")
      await expect.element(opener).toHaveFocus()
      expect(opener.value).toBe("")
    })

    test("arrows and Enter apply to the text before them, but not an Enter that is still held down", async () => {
      const { module, press, opened } = await openLoading()
      await userEvent.keyboard("abc{Tab}{ArrowDown}{Enter}")
      const held = new KeyboardEvent("keydown", { key: "Enter", repeat: true, bubbles: true })
      document.activeElement!.dispatchEvent(held)
      module.resolve("搜索")
      await opened
      await expect.poll(() => press.mock.calls.map(String)).toEqual(["ArrowDown,abc", "Enter,abc"])
    })

    test("the next dialog doesn't get what was typed for the first one", async () => {
      const { dialog, module, search, opened } = await openLoading()
      await userEvent.keyboard("abc")
      const next = dialog.load(Promise.resolve("模型"), search)
      await userEvent.keyboard("de")
      await next
      module.resolve("搜索")
      await opened
      await expect.element(page.getByRole("dialog", { name: "模型" }).getByRole("textbox")).toHaveValue("de")
    })

    test("after a click elsewhere it doesn't appear", async () => {
      const { module, opener, opened } = await openLoading()
      await userEvent.keyboard("ab")
      await mouse.click(opener)
      await userEvent.keyboard("正文")
      module.resolve("搜索")
      await opened
      expect([layers(), opener.value]).toEqual([[], "正文"])
    })

    test("a popover that opens it stays until it appears", async () => {
      const module = Promise.withResolvers<string>()
      const Opener = () => {
        const dialog = useDialog()
        const isWanted = createFreshness().capture()
        const open = () => void dialog.load(module.promise, (title) => <Dialog title={title} />, { isWanted })
        return <button onClick={open}>管理服务器</button>
      }
      await mount(() => (
        <DialogProvider>
          <Popover trigger="状态" triggerAs="button">
            <Opener />
          </Popover>
        </DialogProvider>
      ))
      await button("状态").click()
      await button("管理服务器").click()
      module.resolve("服务器")
      await expect.element(page.getByRole("dialog", { name: "服务器" })).toBeVisible()
    })

    test("Escape or a failure gives the focus back", async () => {
      const first = await openLoading()
      await userEvent.keyboard("ab{Escape}")
      expect(document.activeElement).toBe(first.opener)
      first.module.resolve("搜索")
      await first.opened
      expect(layers()).toEqual([])

      const second = await openLoading()
      second.module.reject(new Error("offline"))
      await expect(second.opened).rejects.toThrow("offline")
      expect(document.activeElement).toBe(second.opener)
    })
  })

  test.each([
    ["Escape", () => userEvent.keyboard("{Escape}")],
    ["a press outside", () => mouse.click({ x: 10, y: 10 })]
  ])("%s doesn't close a dialog whose form was filled in until it is repeated", async (_, leave) => {
    const dialog = await openStack()
    await dialog.show(() => (
      <Dialog title="自定义服务商">
        <form>
          <input aria-label="地址" />
        </form>
      </Dialog>
    ))
    await page.getByRole("textbox").fill("https://模型.example")
    await leave()
    await expect.element(button("关闭")).toHaveFocus()
    expect(dialog.active?.closing()).toBe(false)
    await leave()
    await expect.poll(() => dialog.active).toBeUndefined()
  })

  test("an editable text that gets the focus back keeps its caret", async () => {
    const Text = () => {
      const dialog = useDialog()
      const rename = () => (
        <Dialog title="重命名">
          <input autofocus aria-label="名称" />
        </Dialog>
      )
      return <div contentEditable role="textbox" aria-label="正文" onKeyDown={() => dialog.show(rename)} />
    }
    await mount(Text, { wrapper: DialogProvider })
    const text = page.getByRole("textbox", { name: "正文" })
    await text.click()
    await inputMethod.commit("压缩摘要")
    await userEvent.keyboard("{F2}")
    await userEvent.fill(page.getByRole("textbox", { name: "名称" }), "论文")
    await userEvent.keyboard("{Escape}")
    await expect.element(text).toHaveFocus()
    await inputMethod.commit("，谢谢")
    await expect.element(text).toHaveTextContent("压缩摘要，谢谢")
  })

  test("Escape in a controlled dialog above the stack doesn't close the stack's dialog", async () => {
    const dialog = await openStack()
    const [open, setOpen] = createSignal(false)
    const closed = vi.fn()
    const settings = () => (
      <Dialog title="设置">
        <button onClick={() => setOpen(true)}>断开</button>
        <ControlledDialog title="断开连接？" open={open()} onOpenChange={setOpen} />
      </Dialog>
    )
    await dialog.show(settings, closed)
    await button("断开").click()
    await expect.poll(layers).toHaveLength(2)
    await userEvent.keyboard("{Escape}")
    await expect.element(button("断开")).toHaveFocus()
    expect(closed).not.toHaveBeenCalled()
  })
})

describe("a controlled dialog", () => {
  test("opened from a submenu, returns the focus to the outermost trigger", async () => {
    const [open, setOpen] = createSignal(false)
    await mount(() => (
      <>
        <Menu>
          <Menu.Trigger>更多</Menu.Trigger>
          <Menu.Portal>
            <Menu.Content>
              <Menu.Sub>
                <Menu.SubTrigger>移到分组</Menu.SubTrigger>
                <Menu.Portal>
                  <Menu.SubContent>
                    <Menu.Item onSelect={() => setOpen(true)}>新建分组</Menu.Item>
                  </Menu.SubContent>
                </Menu.Portal>
              </Menu.Sub>
            </Menu.Content>
          </Menu.Portal>
        </Menu>
        <ControlledDialog title="分组" open={open()} onOpenChange={setOpen}>
          <input autofocus />
        </ControlledDialog>
      </>
    ))
    await button("更多").click()
    await page.getByText("移到分组").click()
    await page.getByText("新建分组").click()
    await expect.poll(() => document.querySelector('[role="menu"]')).toBeNull()
    await expect.element(page.getByRole("textbox")).toHaveFocus()
    await userEvent.keyboard("{Escape}")
    await expect.element(button("更多")).toHaveFocus()
  })

  test("shows a select above itself, recovers lost focus, closes from a tab, and returns the focus to a redrawn link", async () => {
    const [open, setOpen] = createSignal(false)
    const [picked, setPicked] = createSignal("中文")
    const [removable, setRemovable] = createSignal(true)
    await mount(() => (
      <>
        <a href='#文档"1'>标签页</a>
        <nav>
          <Show when={picked()} keyed>
            {(_) => (
              <a href='#文档"1' onClick={(event) => (event.preventDefault(), setOpen(true))}>
                文档
              </a>
            )}
          </Show>
        </nav>
        <ControlledDialog title="导出" open={open()} onOpenChange={setOpen}>
          <Select aria-label="语言" options={["中文", "English"]} current={picked()} onSelect={setPicked} />
          <Show when={removable()}>
            <button onClick={() => setRemovable(false)}>移除</button>
          </Show>
          <PanelTabs>
            <PanelTabs.List>
              <PanelTabs.Trigger value="pdf">PDF</PanelTabs.Trigger>
            </PanelTabs.List>
          </PanelTabs>
        </ControlledDialog>
      </>
    ))
    const link = page.getByRole("link", { name: "文档" })
    await link.click()
    const language = page.getByRole("button", { name: /^语言/ })
    await language.click()
    await page.getByText("English").click()
    await expect.element(language).toHaveFocus()
    await expect.element(language).toHaveTextContent("English")
    await button("移除").click()
    await expect.element(page.getByRole("dialog")).toHaveFocus()
    await page.getByRole("tab").click()
    await userEvent.keyboard("{Escape}")
    await expect.element(link).toHaveFocus()
  })

  test("when a row is removed by keyboard, the focus moves to the next one", async () => {
    const [rows, setRows] = createSignal(["一", "二", "三"])
    const dialog = await openStack()
    await dialog.push(() => (
      <Dialog title="模型">
        <ul>
          <For each={rows()}>
            {(row) => (
              <li>
                <button onClick={() => setRows((rows) => rows.filter((other) => other !== row))}>{`移除${row}`}</button>
              </li>
            )}
          </For>
        </ul>
      </Dialog>
    ))
    await expect.element(button("关闭")).toHaveFocus()
    await userEvent.keyboard("{Tab}{Tab}{Enter}")
    await expect.element(button("移除三")).toHaveFocus()
    await userEvent.keyboard("{Enter}")
    await expect.element(button("移除一")).toHaveFocus()
  })

  test("a button that is disabled while its action runs gets the focus back afterwards", async () => {
    const [isBusy, setBusy] = createSignal(false)
    await mount(() => (
      <ControlledDialog title="模型" open onOpenChange={() => undefined}>
        <input aria-label="地址" />
        <button disabled={isBusy()} onClick={() => setBusy(true)}>
          获取
        </button>
      </ControlledDialog>
    ))
    await button("获取").click()
    await expect.element(page.getByRole("dialog")).toHaveFocus()
    setBusy(false)
    await expect.element(button("获取")).toHaveFocus()
  })

  test("a select gets the focus back from its options, even if a frame comes first, and from a dialog that a choice opened", async () => {
    const frame = vi.spyOn(window, "requestAnimationFrame")
    frame.mockImplementation((act) => (queueMicrotask(() => act(0)), 0))
    const [picked, setPicked] = createSignal("中文")
    const isAsking = () => picked() === "English"
    await mount(() => (
      <>
        <ControlledDialog title="设置" open onOpenChange={() => undefined}>
          <Select aria-label="语言" options={["中文", "繁體", "English"]} current={picked()} onSelect={setPicked} />
          {picked()}
        </ControlledDialog>
        <ControlledDialog title="现在更改？" open={isAsking()} onOpenChange={() => setPicked("中文")} />
      </>
    ))
    const language = page.getByRole("button", { name: /^语言/ })
    await language.click()
    await page.getByRole("option", { name: "繁體" }).click()
    await expect.poll(() => document.querySelector('[role="listbox"]')).toBeNull()
    await expect.element(language).toHaveFocus()
    frame.mockRestore()
    await language.click()
    await page.getByRole("option", { name: "English" }).click()
    await expect.element(page.getByRole("dialog", { name: "现在更改？" })).toBeVisible()
    await userEvent.keyboard("{Escape}")
    await expect.element(language).toHaveFocus()
  })

  test("a confirmation can't be dismissed while its action runs, and shows an error", async () => {
    const [state, setState] = createSignal<{ busy?: boolean; error?: string }>({})
    const confirm = vi.fn(() => void setState({ busy: true }))
    const cancel = vi.fn()
    await mount(() => (
      <ConfirmationDialog
        open
        title="删除这个对话？"
        description="无法恢复。"
        confirmLabel="删除对话"
        cancelLabel="取消"
        {...state()}
        onConfirm={confirm}
        onCancel={cancel}
      />
    ))
    await mouse.move(button("删除对话").element())
    await mouse.down(2)
    await mouse.up(2)
    expect(confirm).not.toHaveBeenCalled()
    await button("删除对话").click()
    await userEvent.keyboard("{Escape}{Enter}")
    await expect.element(button("删除对话")).toHaveFocus()
    await mouse.click({ x: 10, y: 10 })
    await expect.element(button("取消")).toBeDisabled()
    expect([confirm.mock.calls.length, cancel.mock.calls.length]).toEqual([1, 0])
    setState({ error: "无法删除对话。" })
    await expect.element(page.getByRole("alert")).toHaveTextContent("无法删除对话。")
    await userEvent.keyboard("{Escape}")
    expect(cancel).toHaveBeenCalledOnce()
  })
})

test("a drawer slides in, its overlay fades with a drag, and a long drag closes it", async () => {
  const [open, setOpen] = createSignal(false)
  await mount(() => (
    <Drawer side="right" open={open()} onOpenChange={setOpen}>
      <DrawerContent style={{ height: "400px" }}>
        <DrawerTitle>标签页</DrawerTitle>
      </DrawerContent>
    </Drawer>
  ))
  setOpen(true)
  const opacity = () => Number(document.querySelector<HTMLElement>('[data-component="drawer-overlay"]')?.style.opacity)
  await expect.poll(opacity).toBe(1)
  await expect.poll(() => page.getByRole("dialog").element().getBoundingClientRect().right).toBe(innerWidth - 6)
  await mouse.move({ x: innerWidth - 540, y: 200 })
  await mouse.down()
  for (const step of [1, 280]) await mouse.moveBy(step, 0)
  expect(opacity()).toBeCloseTo(0.5, 1)
  await mouse.moveBy(200, 0)
  await mouse.up()
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
})

test("a drawer that is closed while it opens disappears", async () => {
  const [open, setOpen] = createSignal(false)
  await mount(() => (
    <Drawer side="right" open={open()} onOpenChange={setOpen}>
      <DrawerContent>
        <DrawerTitle>标签页</DrawerTitle>
      </DrawerContent>
    </Drawer>
  ))
  for (const frames of [0, 1, 2, 3]) {
    setOpen(true)
    for (let frame = 0; frame < frames; frame++) await new Promise(requestAnimationFrame)
    setOpen(false)
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
  }
})

test("a drawer that is closed before its slide has moved it disappears", async () => {
  const [open, setOpen] = createSignal(false)
  await mount(() => (
    <Drawer side="right" open={open()} onOpenChange={setOpen}>
      <DrawerContent>
        <style>{`[data-opening] { transition-duration: 2s !important }`}</style>
        <DrawerTitle>标签页</DrawerTitle>
      </DrawerContent>
    </Drawer>
  ))
  setOpen(true)
  for (let frame = 0; frame < 8; frame++) await new Promise(requestAnimationFrame)
  // As in a busy browser, which shows the first picture of a slide for some frames.
  for (const slide of page.getByRole("dialog").element().getAnimations()) slide.currentTime = 0
  setOpen(false)
  await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
})

test("a drawer that is opened again while it closes stays open", async () => {
  const [open, setOpen] = createSignal(true)
  await mount(() => (
    <Drawer side="right" open={open()} onOpenChange={setOpen}>
      <DrawerContent>
        <style>{`[data-closing] { transition-duration: 1s !important }`}</style>
        <DrawerTitle>标签页</DrawerTitle>
      </DrawerContent>
    </Drawer>
  ))
  const closing = () => document.querySelector("[role=dialog][data-closing]")
  await expect.poll(() => document.querySelector("[role=dialog]:not([data-transitioning])")).toBeTruthy()
  setOpen(false)
  await expect.poll(closing).toBeTruthy()
  setOpen(true)
  await expect.poll(closing).toBeNull()
  await expect.element(page.getByRole("dialog")).toBeVisible()
})

test("the page takes clicks again after a dialog that was opened while a drawer closed", async () => {
  const dialog = await openStack((props) => {
    const [open, setOpen] = createSignal(true)
    return (
      <DialogProvider>
        {props.children}
        <Drawer side="right" open={open()} onOpenChange={setOpen}>
          <DrawerContent>
            <DrawerTitle>标签页</DrawerTitle>
            <button onClick={() => setOpen(false)}>设置</button>
          </DrawerContent>
        </Drawer>
      </DialogProvider>
    )
  })
  await button("设置").click()
  await dialog.show(titled("设置"))
  await expect.element(page.getByText("标签页")).not.toBeInTheDocument()
  dialog.close()
  await expect.poll(() => dialog.active).toBeUndefined()
  expect(getComputedStyle(document.body).pointerEvents).toBe("auto")
})
