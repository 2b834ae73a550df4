/*
 * Tests the workspace as a user meets it: panels beside the conversation, tabs, the menu for new
 * documents, and pages that the desktop app draws itself. `openWorkspace` mounts the shell, and
 * tests act on it by clicks and keys, through the returned `shell` and `sidebar`, or by events.
 * `createDesktop` supplies a replacement for the desktop side, whose mocks record calls and whose
 * event sources send messages back. Several tests hold on to a DOM element and compare it later,
 * because an equal-looking new element would have lost its text, scroll position or focus.
 */
import { describe, expect, test, vi } from "vitest"
import { type Locator, page, userEvent } from "vitest/browser"
import { createState } from "#renderer/kit/state.ts"
import type { Preparation } from "#renderer/platform/event/session.ts"
import { answerRequests, sendEvent, sendRequest } from "#renderer/platform/event/window.ts"
import type { Platform } from "#renderer/platform/platform.ts"
import { registerHandoffs } from "#renderer/prompt/handoff/receivers.ts"
import { createPromptStateValue, promptStore } from "#renderer/prompt/state/prompt-state.ts"
import { SessionDocumentRegistry as registry } from "#renderer/session/documents/registry.ts"
import { mouse, waitForFrames } from "#renderer/test/pointer.ts"
import { createDesktop, openWorkspace, STAND_INS } from "#renderer/test/workspace.tsx"
import type { LatexCanvasProps } from "#renderer/workbench/bodies.ts"
import FilesBody from "#renderer/workbench/files/body.tsx"

const button = (name: string) => page.getByRole("button", { name, exact: true })
const item = (name: string) => page.getByRole("menuitem", { name, exact: true })
/**
 * Not exact, so part of a tab's name is enough to find it.
 */
const tab = (name: string) => page.getByRole("tab", { name, exact: false })
const field = (name: string) => page.getByRole("textbox", { name, exact: true })
const widthOf = (locator: Locator) => locator.element().getBoundingClientRect().width
/**
 * Locators search the page at each use, so these constants can be shared by all tests and survive
 * a new render.
 */
const conversation = page.getByRole("main")
const region = page.getByRole("region")
const handle = page.getByRole("separator", { name: "对话栏" })

/**
 * The close button is looked up in the tab's parent element, because it isn't found by the tab's
 * own name. The parent must hold a single button, as a click needs one match.
 */
async function closeTab(name: string) {
  await tab(name).hover()
  await page.elementLocator(tab(name).element().parentElement!).getByRole("button").click()
}

/**
 * `x` and `y` are distances from the grip, not positions on the page.
 */
async function drag(grip: Locator, x: number, y: number) {
  await waitForFrames(2)
  await mouse.move(grip.element())
  await mouse.down()
  await mouse.moveBy(x, y)
  await mouse.up()
}

describe("layout", () => {
  test("the conversation's elements are kept when panels open, cover it and close", async () => {
    const { shell } = await openWorkspace()
    // Keeps the element itself. The `toBe` at the end fails if the message box was created again
    // in between, even if it looks the same.
    const message = field("消息").element()
    await button("对话中的文件").click()
    await field("筛选文件").fill("图")
    expect(widthOf(conversation)).toBe(360)

    // Asks for far more than there is room for. The panel stops at 472 pixels, and a double click
    // brings the conversation back to 360.
    await drag(handle, 600, 0)
    expect(widthOf(region)).toBe(480 - 8)
    await handle.dblClick()
    expect(widthOf(conversation)).toBe(360)

    // Hides the conversation while the panel is open. Closing the panel must bring it back, or the
    // window would be left without either.
    await button("对话栏").click()
    await expect.element(message).not.toBeVisible()
    await button("收起面板").click()
    await expect.element(message).toBeVisible()

    shell.openDocuments()
    await expect.element(page.getByText("文档首页")).toBeVisible()
    await expect.element(message).not.toBeVisible()
    await tab("对话中的文件").click()
    // The filter was typed before the documents covered the panel, so its value shows that the
    // panel was kept and not built again.
    await expect.element(field("筛选文件")).toHaveValue("图")
    expect(field("消息").element()).toBe(message)
  })

  test("documents that replace the conversation take the focus from its menu", async () => {
    await openWorkspace()
    await button("新建").click()
    // Chooses the entry by keyboard, so the focus is inside the menu at the moment when the
    // documents open.
    await userEvent.keyboard("{ArrowDown}{Enter}")
    await expect.element(field("搜索文档")).toHaveFocus()
  })

  test("a panel that the user opens gets the keyboard, but one that the agent opens leaves it in the message box", async () => {
    const { shell, showSession } = await openWorkspace()
    await showSession("ses_1")
    await field("消息").click()
    // `showPanel` is the agent's way to open a panel and leaves the focus alone. The button and
    // `openPanel` are the user's way and move it to the region.
    shell.showPanel("browser")
    await expect.element(page.getByText("网页 ses_1")).toBeVisible()
    await expect.element(field("消息")).toHaveFocus()
    shell.hidePanel()
    await button("浏览器").click()
    await expect.element(region).toHaveFocus()
    shell.openPanel("files")
    await field("筛选文件").click()
    // The panel is already open and its filter has the focus. Opening it again must still move the
    // focus to the region.
    shell.openPanel("files")
    await expect.element(region).toHaveFocus()
  })

  test("the knowledge panel keeps its width when the window is resized, and a narrow window has no resize handle", async () => {
    const { shell } = await openWorkspace()
    shell.openPanel("knowledge")
    await expect.element(page.getByText("文献")).toBeVisible()
    await drag(handle, -60, 0)
    // The two widths are stored apart: the drag leaves `dock` at 360, the width that the
    // conversation has in the first test.
    expect([shell.state.knowledgeWidth, shell.state.dock]).toEqual([480, 360])
    const width = widthOf(region)
    // The layout follows the new size with a delay, so the width is polled instead of read once.
    await page.viewport(1200, 800)
    await expect.poll(() => widthOf(region)).toBe(width)
    await page.viewport(760, 800)
    // The handle stays in the page when the window is narrow, but is marked as disabled.
    await expect.element(handle).toHaveAttribute("aria-disabled", "true")
  })

  test("panels without content are not offered, and an error in one panel doesn't affect the rest", async () => {
    const files = vi.fn(STAND_INS.files).mockImplementationOnce(() => JSON.parse("{"))
    const { shell, sidebar } = await openWorkspace({ bodies: { files } })
    expect(conversation.getByRole("button").elements()).toEqual([button("对话中的文件").element()])
    // There is no content for this panel yet, so the call must have no visible effect.
    shell.openPanel("browser")
    await expect.element(region).not.toBeInTheDocument()

    await button("对话中的文件").click()
    await button("刷新").click()
    await expect.element(field("筛选文件")).toBeVisible()
    expect(page.getByRole("tab").elements()).toHaveLength(1)

    const toggleChanges = vi.fn()
    // `hostTool` returns the function that the button runs. The click must call it once and leave
    // no panel open, although the files panel was open before.
    sidebar?.setActions({ showChanges: () => true, hostTool: () => toggleChanges })
    await button("更改").click()
    expect([shell.state.panel, toggleChanges.mock.calls.length]).toEqual([null, 1])
  })

  test("the terminal button explains when it is available, and opening the terminal closes the panel", async () => {
    const { shell, sidebar } = await openWorkspace()
    let isOpen = false
    // The outer function is the lookup and the inner one is the action, which flips the variable
    // that `isTerminalOpen` reads.
    const hostTool = () => () => void (isOpen = !isOpen)
    sidebar?.setActions({ showTerminal: () => true })
    // No `hostTool` is given yet, so the button can't act. `force` skips the checks that would
    // make the pointer wait for an enabled button.
    await button("终端").hover({ force: true })
    await expect.element(page.getByText("终端：对话开始后可用")).toBeVisible()
    sidebar?.setActions({ showTerminal: () => true, isTerminalOpen: () => isOpen, hostTool })
    shell.openPanel("files")
    await button("终端").click()
    expect([isOpen, shell.state.panel]).toEqual([true, null])
    shell.openPanel("files")
    await button("终端").click()
    // Closing the terminal leaves the files panel open, whereas opening it has closed the panel
    // above.
    expect([isOpen, shell.state.panel]).toEqual([false, "files"])
  })

  test("while signed out, only the entry screen is shown", async () => {
    // With null instead of a user, the desktop starts signed out. `startLogin` then changes the
    // state without a new mount.
    const { shell } = await openWorkspace({ bridge: createDesktop(null).bridge })
    await expect.element(page.getByText("欢迎")).toBeVisible()
    await expect.element(conversation).not.toBeInTheDocument()
    await shell.startLogin()
    await expect.element(conversation).toBeVisible()
    await expect.element(page.getByText("欢迎")).not.toBeInTheDocument()
  })

  test("the conversation floats over the editor, can be collapsed, and returns to its place", async () => {
    const { shell, sidebar, showSession } = await openWorkspace()
    await showSession("ses_1")
    const message = field("消息").element()
    registry.recordSessionDocument("ses_1", "latex", "正文")
    shell.immersive.enter()
    const grip = page.getByRole("separator", { name: "对话高度" })
    await expect.element(grip).toBeVisible()
    await drag(grip, 0, 200)
    // The separator reports the result of the drag as its value, so the conversation needn't be
    // measured.
    await expect.element(grip).toHaveAttribute("aria-valuenow", "240")

    await button("收起对话").click()
    // The button that was clicked disappears with the conversation. The focus must move to its
    // counterpart, and the Enter key below depends on that.
    await expect.element(button("展开对话")).toHaveFocus()
    await expect.element(message).not.toBeVisible()
    await userEvent.keyboard("{Enter}")
    await expect.element(message).toBeVisible()
    await button("退出沉浸").click()
    // The size set by the grip applies to the floating conversation alone: back in its place, it
    // is 360 pixels wide again and has the same message box.
    expect([widthOf(conversation), field("消息").element()]).toEqual([360, message])

    // A request to the assistant opens the collapsed conversation.
    shell.immersive.enter()
    await button("收起对话").click()
    // The prompt's `ready` is both a function and the holder of a promise, so the replacement
    // needs both.
    const ready = Object.assign(() => true, { promise: Promise.resolve() })
    // Registers a receiver for requests to the assistant. `stop` has to be called afterwards, or
    // it would go on answering requests.
    const stop = registerHandoffs({
      prompt: { ...createPromptStateValue(createState(promptStore())), ready },
      editor: () => ({ element: message as HTMLElement, focus() {}, caret: () => 0, setCaret() {} }),
      session: () => "ses_1",
      // The link under test: the receiver reveals the conversation through the sidebar, which has
      // to expand it.
      reveal: () => sidebar?.reveal(),
      beforeSubmit: () => true,
      send: async () => true
    })
    // The session is the one that the receiver reports, and `isCurrent` says that the request
    // still applies.
    const failure = { sessionID: "ses_1", action: "修复", projectID: "正文", isCurrent: () => true }
    expect(await sendRequest("quorvel:latex-compile-fix", failure)).toBe(true)
    await expect.element(message).toBeVisible()
    stop()
    await button("退出沉浸").click()

    // If the editor is too low for both, the conversation replaces it.
    shell.immersive.enter()
    await page.viewport(1280, 420)
    await expect.element(message).not.toBeVisible()
    await button("展开对话").click()
    await expect.element(message).toBeVisible()
    await expect.element(region).not.toBeInTheDocument()
  })
})

describe("tabs", () => {
  test("unsaved text survives a change of conversation, and is discarded only on request", async () => {
    const { shell, showSession } = await openWorkspace()
    await showSession("ses_1")
    shell.workspace.open({ module: "latex", targetID: "正文", title: "降温效应" })
    // Typing makes the document unsaved, which is why closing its tab later opens a dialog.
    await field("正文").fill("冲突")
    await showSession("ses_2")
    await expect.element(region).not.toBeInTheDocument()
    await showSession("ses_1")

    await closeTab("降温效应")
    await button("取消").click()
    // Cancelling must keep the tab and its text, so the same steps can be repeated below.
    await expect.element(field("正文")).toHaveValue("冲突")
    await closeTab("降温效应")
    await button("保存并关闭").click()
    // Saving fails here. The dialog stays open with the reason, so the text isn't lost until the
    // user discards it.
    await expect.element(page.getByRole("dialog").getByText(/^无法保存更改/)).toBeVisible()
    await button("放弃更改").click()
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
    expect(shell.workspace.state.tabs).toEqual([])
  })

  test("a long text keeps its scroll position while another tab or panel is shown", async () => {
    // The element that scrolls is the parent, not the text field. With 3000 pixels of text in a
    // box of 300, it can scroll to 2700, so 1500 is within reach.
    const Canvas = (props: LatexCanvasProps) => (
      <div style={{ height: "300px", overflow: "auto" }}>
        <div
          role="textbox"
          aria-label={props.projectID}
          contentEditable
          data-main-field=""
          style={{ height: "3000px" }}
        />
      </div>
    )
    const { shell, showSession } = await openWorkspace({
      bodies: { ...STAND_INS, latex: { ...STAND_INS.latex, Canvas } }
    })
    await showSession("ses_1")
    shell.workspace.open({ module: "latex", targetID: "附录", title: "附录" })
    shell.workspace.open({ module: "latex", targetID: "正文", title: "降温效应" })
    await expect.element(field("正文")).toBeVisible()
    // Holds the element and not a locator. If the canvas were created again, this one would be
    // detached and report 0.
    const scroller = field("正文").element().parentElement!
    scroller.scrollTop = 1500
    // Waits for the focus before reading the position, because focusing a field can itself scroll
    // it into view.
    async function showAgain() {
      await tab("降温效应").click()
      await expect.element(field("正文")).toHaveFocus()
      return scroller.scrollTop
    }
    await tab("附录").click()
    expect(await showAgain()).toBe(1500)
    shell.openPanel("browser")
    await expect.element(page.getByText("网页 ses_1")).toBeVisible()
    expect(await showAgain()).toBe(1500)
  })

  test("texts and panels keep their scroll position while another conversation is shown", async () => {
    const { shell, showSession } = await openWorkspace()
    await showSession("ses_1")
    shell.workspace.open({ module: "latex", targetID: "正文", title: "降温效应" })
    // Eighty lines make the text higher than its box. Without that overflow, a position of 300
    // would be cut down.
    await field("正文").fill("一行\n".repeat(80))
    const text = field("正文").element()
    text.scrollTop = 300
    await showSession("ses_2")
    shell.openPanel("knowledge")
    await expect.element(page.getByText("文献")).toBeVisible()
    const paper = page.getByText("文献").element()
    await showSession("ses_1")
    await expect.element(field("正文")).toBeVisible()
    expect(text.scrollTop).toBe(300)
    await showSession("ses_2")
    // Takes the element found earlier, so a newly created panel with the same text would not pass.
    await expect.element(paper).toBeVisible()

    await closeTab("知识库")
    // Keeping hidden panels ends with their tab: closing it removes the element from the page.
    expect(paper.isConnected).toBe(false)
  })

  test("an open file is restored after another conversation was shown", async () => {
    // Supplies one file to the real files panel. Its content "a,b" in base64 is a table row with
    // the cells a and b.
    const managedWorkspace = {
      files: async () => [{ path: "廊道.csv", name: "廊道.csv", size: 9, modified: 0 }],
      inspect: async () => ({ managed: false }),
      read: async () => ({ type: "text", content: btoa("a,b"), encoding: "base64" })
    }
    const { shell, showSession } = await openWorkspace({
      bodies: { ...STAND_INS, files: FilesBody },
      platform: { quorvel: { managedWorkspace } as unknown as NonNullable<Platform["quorvel"]> }
    })
    await showSession("ses_1")
    shell.openPanel("files")
    await page.getByRole("button", { name: /^全部/ }).click()
    await page.getByRole("button", { name: /廊道\.csv/ }).click()
    const cell = page.getByRole("cell", { name: "b", exact: true })
    await expect.element(cell).toBeVisible()
    await showSession("ses_2")
    await expect.element(cell).not.toBeInTheDocument()
    // Puts the focus in the message box before going back. Restoring the file must not take it
    // away, as the last expectation of this part checks.
    await field("消息").click()
    await showSession("ses_1")
    await expect.element(cell).toBeVisible()
    await expect.element(field("消息")).toHaveFocus()

    await closeTab("对话中的文件")
    shell.openPanel("files")
    // After its tab was closed, the panel starts with the list again, not with the file that was
    // open.
    await expect.element(page.getByRole("button", { name: /廊道\.csv/ })).toBeVisible()
  })

  test("closing a tab can be cancelled while its page is still saving", async () => {
    const { bridge, workspaceTabs } = createDesktop()
    // Stays pending until `keep` is called, so the test can cancel in the middle of the save.
    const saving = Promise.withResolvers<boolean>()
    const close = () => saving.promise
    // Cancelling must reach the page through `keep`. It settles the pending close with false,
    // which means that the tab stays.
    const keep = vi.fn(async (_: string) => saving.resolve(false))
    const { shell } = await openWorkspace({ bridge: { ...bridge, workspaceTabs: { ...workspaceTabs, close, keep } } })
    const id = shell.workspace.open({ module: "writing", targetID: "引言", title: "引言" })
    // Without unsaved changes, closing would not have to ask, and there would be no dialog to
    // cancel.
    shell.workspace.patch(id, { dirty: true })
    await closeTab("引言")
    await button("保存并关闭").click()
    await button("取消").click()
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
    expect([keep.mock.calls, shell.workspace.activeTab()?.id]).toEqual([[[id]], id])
  })

  test("closing a tab activates the last one, not the neighbour that the tab list would select", async () => {
    const { shell } = await openWorkspace()
    // Each call opens a tab and the last becomes active, so the order is 引言, 方法, 结论, followed by
    // the files panel.
    for (const title of ["引言", "方法", "结论"]) shell.workspace.open({ module: "latex", targetID: title, title })
    await button("对话中的文件").click()
    await expect.element(tab("对话中的文件")).toHaveAttribute("aria-selected", "true")
    await closeTab("对话中的文件")
    await expect.element(field("结论")).toBeVisible()
    await closeTab("结论")
    await expect.element(field("方法")).toBeVisible()
    await tab("方法").click()
    // Inside the tab list, arrow keys do select the neighbour. This differs from the choice made
    // after closing a tab.
    await userEvent.keyboard("{ArrowLeft}")
    await expect.element(field("引言")).toBeVisible()
  })

  test("only the tab whose content has the keyboard can be closed by the conversation's shortcut", async () => {
    const { shell, sidebar } = await openWorkspace()
    for (const title of ["引言", "方法"]) shell.workspace.open({ module: "latex", targetID: title, title })
    await field("消息").click()
    // The focus is in the message box, so the call must report false and close nothing, which
    // leaves the shortcut to the conversation.
    expect(sidebar!.closeFocusedTab()).toBe(false)
    for (const title of ["方法", "引言"]) {
      await field(title).click()
      expect(sidebar!.closeFocusedTab()).toBe(true)
      await expect.element(tab(title)).not.toBeInTheDocument()
    }
    // Without a main field, the panel itself has the focus.
    await button("对话中的文件").click()
    await expect.element(page.getByRole("region", { name: "对话中的文件" })).toHaveFocus()
    expect(sidebar!.closeFocusedTab()).toBe(true)
  })
})

describe("the new menu", () => {
  test("removing a document takes two clicks without closing the menu, and the open document can be linked again", async () => {
    const { shell, showSession } = await openWorkspace()
    await showSession("ses_1")
    // The title matters here, because the names of the menu entries below contain it.
    registry.recordSessionDocument("ses_1", "latex", "正文", { title: "降温效应" })
    shell.openSessionDocument({ module: "latex", id: "正文" })
    await button("新建").click()
    await item("从对话中移除“降温效应”").click()
    // Leaves after the first of the two clicks. The reopened menu must offer the first step again,
    // not the confirmation.
    await userEvent.keyboard("{Escape}")
    await expect.element(page.getByRole("menu")).not.toBeInTheDocument()
    await button("新建").click()
    await item("从对话中移除“降温效应”").click()
    await item("确认移除“降温效应”").click()
    await expect.element(page.getByRole("menu")).not.toBeInTheDocument()
    expect(registry.sessionDocuments("ses_1")).toEqual([])
    await button("新建").click()
    // The document is no longer linked but is still open in the panel, which is the case this
    // entry is for.
    await item("关联当前文档").click()
    await expect.poll(() => registry.sessionDocuments("ses_1")).toMatchObject([{ id: "正文" }])
  })

  test("a blank document is linked to the conversation that requested it, and opens only there", async () => {
    const { bridge, workspaceTabs } = createDesktop()
    const { shell, showSession } = await openWorkspace({ bridge: { ...bridge, workspaceTabs } })
    const answer = Promise.withResolvers<object>()
    // The first request stays unanswered until the test resolves it. The second gets the normal
    // answer of the replacement, a document with the id "new".
    bridge.word.execute.mockReturnValueOnce(answer.promise)
    async function createSheet() {
      await button("新建").click()
      await item("Excel 表格").click()
      await expect.element(page.getByRole("menu")).not.toBeInTheDocument()
    }
    await showSession("ses_1")
    await createSheet()
    await showSession("ses_2")
    // The answer to the first conversation arrives while the second is shown. The document "late"
    // must be recorded for ses_1 and must not open a tab.
    answer.resolve({ ok: true, value: { document: { id: "late" } } })
    await createSheet()
    await expect.poll(() => shell.workspace.state.tabs).toMatchObject([{ targetID: "new" }])
    expect(registry.sessionDocuments("ses_1")).toMatchObject([{ id: "late", docType: "spreadsheet" }])
  })
})

describe("native views", () => {
  test("a tab's page is shown, retried after a refusal, reported to the agent, and hidden with the panel", async () => {
    const { bridge, workspaceTabs: views, tabEvents } = createDesktop()
    const { shell, showSession } = await openWorkspace({ bridge: { ...bridge, workspaceTabs: views } })
    await showSession("ses_1")
    // The first attempt to open the page is refused, so the refresh button has to cause the second
    // call.
    views.open.mockRejectedValueOnce(new Error("Invalid target"))
    const tabID = shell.workspace.open({ module: "writing", targetID: "回复" })
    await button("刷新").click()
    await expect.poll(() => views.open.mock.calls.length).toBe(2)
    const box = document.querySelector("[data-native-viewport]")!.getBoundingClientRect()
    // Copying fails for values that can't be cloned, such as functions, so this also checks that
    // the arguments are plain data. The position must be that of the element reserved for the
    // page.
    expect(structuredClone(views.open.mock.lastCall)).toMatchObject([{ id: tabID }, { x: box.x, width: box.width }, {}])
    await button("对话栏").click()
    // Without the conversation, the page begins further to the left. It is moved with `resize`,
    // not opened again.
    await expect.poll(() => views.resize.mock.lastCall).toMatchObject([tabID, { x: 248 }])

    // Forgets earlier calls, so that the next expectation can be met by closing the panel alone.
    views.hide.mockClear()
    await button("收起面板").click()
    expect(views.hide).toHaveBeenCalled()
    // The document is selected for the agent when it is shown, and null withdraws it when the
    // panel closes.
    expect(bridge.word.select.mock.calls.map(([id]) => id)).toEqual(["回复", null])

    await showSession("ses_2")
    // The sender belongs to the conversation that is no longer shown. Its request to open a
    // document adds no tab, but its new title is still applied.
    tabEvents.send({ tabID, open: { module: "writing", targetID: "别处" } })
    tabEvents.send({ tabID, patch: { title: "逐条回复" } })
    expect(shell.workspace.state.tabs).toMatchObject([{ title: "逐条回复" }])
  })

  test("a draft's document is selected for its new session, and only prompts with a document fail if that is refused", async () => {
    const { bridge, workspaceTabs } = createDesktop()
    const { shell } = await openWorkspace({ bridge: { ...bridge, workspaceTabs } })
    // A draft has no session id yet, so its tabs are tied to the draft's own id.
    sendEvent("quorvel:session-changed", { id: undefined, directory: "/论文", draftID: "d1" })
    await expect.poll(() => shell.state.conversationDraftID).toBe("d1")
    shell.workspace.open({ module: "writing", targetID: "回复" })
    await expect.element(tab("Lambrek")).toBeVisible()
    // Plays the part of the prompt when it creates a session. Listeners register their steps while
    // the event is being sent, and these then run with the new id. One rejected step rejects the
    // whole preparation.
    function prepare(draftID: string) {
      const steps: Preparation[] = []
      sendEvent("quorvel:session-prepare", {
        directory: "/论文",
        serverURL: "",
        draftID,
        register: (step) => steps.push(step)
      })
      return Promise.all(steps.map((step) => step(`ses_${draftID}`, "/论文")))
    }
    // Another draft's session must not select this draft's document, so no call is expected from
    // this line.
    await prepare("other")
    bridge.word.select.mockResolvedValueOnce({ ok: false })
    await expect(prepare("d1")).rejects.toThrow("无法把当前文档交给助手")
    await prepare("d1")
    await prepare("d1")
    // Two calls in all: the refused one and its repetition. The third preparation adds none,
    // because the document has already been selected for that session.
    expect(bridge.word.select.mock.calls).toEqual(Array(2).fill(["回复", "ses_d1", "user-1"]))

    // From here on every selection is refused. With the panel hidden, the prompt has no document,
    // so the preparation must still succeed.
    bridge.word.select.mockResolvedValue({ ok: false })
    shell.hidePanel()
    await prepare("d1")
  })

  test("if documents can't be tabs, a changed document is reloaded, unless the page shows another one", async () => {
    const { bridge, shownDocuments, viewStates } = createDesktop()
    // The bridge is passed without `workspaceTabs`, which makes the shell show documents in a
    // single view through `show`.
    const { shell } = await openWorkspace({ bridge })
    // Lists the path of each call to `show`, decoded so that the Chinese ids can be compared as
    // text.
    const shownPaths = () => bridge.show.mock.calls.map(([location]) => decodeURI(Object(location).path))
    shell.openPanel("writing", { writingProjectID: "项目" })
    await expect.poll(shownPaths).toEqual(["/?doc=首篇&embed=1"])
    shell.setState({ writingDocumentID: "回复", writingRevision: 1 })
    await expect.poll(() => shownPaths()[1]).toBe("/?doc=回复&embed=1")

    shownDocuments.send({ documentID: "回复" })
    shell.setState({ writingRevision: 2 })
    // Gives an unwanted third `show` time to happen, so that the count of 2 means something.
    await waitForFrames(2)
    expect([bridge.writing.refresh.mock.calls, shownPaths().length]).toEqual([[["回复"]], 2])
    // The page now reports another document. Refreshing would reload the wrong one, so the next
    // revision has to show the wanted path again.
    shownDocuments.send({ documentID: "别处" })
    shell.setState({ writingRevision: 3 })
    await expect.poll(() => shownPaths()[2]).toBe("/?doc=回复&embed=1")

    // The view can ask to be closed by its state, and the panel must follow.
    viewStates.send({ id: "lambrek", loading: false, failed: false, canGoBack: false, closeRequested: true })
    expect(shell.state.panel).toBeNull()
  })

  test("a product's page can be left for the previous page, if there is one, and for the product's home", async () => {
    const { bridge, viewStates } = createDesktop()
    const navigate = vi.fn(async () => {})
    const { shell } = await openWorkspace({ bridge: { ...bridge, navigate } })
    shell.openPanel("question", { scholarPath: "/scholar" })
    await expect.element(button("返回")).toBeDisabled()
    // Whether there is a previous page is known from the view's state alone, so the button becomes
    // usable after this message.
    viewStates.send({ id: "chat", loading: false, failed: false, canGoBack: true })
    await button("返回").click()
    await button("主页").click()
    expect(navigate.mock.calls).toEqual([["back"], ["home"]])
  })

  test("a message to the roundtable stays in its field until it is sent", async ({ onTestFinished }) => {
    const { shell } = await openWorkspace({ bridge: createDesktop().bridge })
    shell.openPanel("question", { scholarPath: "/c/1", scholarRunning: true })
    // The first message is refused and the second accepted, so one text can be sent twice without
    // typing it again.
    const take = vi.fn(async () => true).mockRejectedValueOnce(new Error("圆桌已结束"))
    // `answerRequests` returns the function that removes the answer, and it runs when the test
    // ends, even after a failure.
    onTestFinished(answerRequests("quorvel:scholar-interject", take))
    // Blanks alone don't count as a message.
    await field("参与圆桌讨论").fill("  ")
    await expect.element(button("发送插话")).toBeDisabled()
    await field("参与圆桌讨论").fill("请谈谈样本量")
    await button("发送插话").click()
    await expect.element(region.getByText("圆桌已结束")).toBeVisible()
    await button("发送插话").click()
    await expect.element(field("参与圆桌讨论")).toHaveValue("")

    await field("参与圆桌讨论").fill("还有一点")
    // The roundtable ends while there is unsent text. The field must stay with a notice, and
    // disappears once the user has emptied it.
    shell.setState({ scholarRunning: false })
    await expect.element(region.getByText(/这段话没有发送/)).toBeVisible()
    await expect.element(field("参与圆桌讨论")).toHaveValue("还有一点")
    await field("参与圆桌讨论").fill("")
    await expect.element(field("参与圆桌讨论")).not.toBeInTheDocument()
  })
})
