// Tests the toolbar and the file list of a whole tab, on the real local services.

import { expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { keepKeyboardFocus } from "#renderer/kit/keyboard-focus.ts"
import { LatexCanvasContent } from "#renderer/latex/canvas/canvas.tsx"
import {
  LatexReviewCoordinatorProvider,
  type ProjectTab,
  useLatexReviewCoordinator
} from "#renderer/latex/review/coordinator.ts"
import { answerRequests, sendEvent } from "#renderer/platform/event/window.ts"
import { chinesePdf } from "#renderer/test/files/make.ts"
import { type LatexService, REFUSED, startLatexProject } from "#renderer/test/latex/service.ts"
import { mount } from "#renderer/test/platform.tsx"

/**
 * The project has a file at the root, one in a folder and an empty one. 正文 is two characters long,
 * and the suggestion test replaces exactly the range 0 to 2, so a change of this text must go
 * along with that range.
 */
const FILES = { "main.tex": "正文", "ch/一.tex": "第一章", "refs.bib": "" }
const button = (name: string) => page.getByRole("button", { name, exact: true })
const item = (name: string) => page.getByRole("menuitem", { name, exact: true })
/**
 * The match is by substring, since a row can carry a mark behind the name, as 绪论.tex主文件 does. A
 * name given here must not be part of the name of another visible row.
 */
const row = (name: string) => page.getByRole("treeitem", { name, exact: false })
const field = (name: string) => page.getByRole("textbox", { name, exact: true })

/**
 * Mounts a tab and returns once main.tex shows the given text and the toolbar is ready. The text
 * is expected, not written: a test that starts with other content must pass that content. The
 * container is returned for tests that change the height, and unmount for the one that closes and
 * reopens the tab.
 */
async function openCanvas(service: LatexService, text = "正文") {
  // At this width the list stands beside the text, as the tab is wider than 520 pixels. It is
  // still below the 1040 that list, source and PDF need together, so a split view makes the list
  // give way.
  await page.viewport(1000, 700)
  // A choice that one test leaves in localStorage would otherwise be the starting state of the
  // next.
  onTestFinished(() => localStorage.clear())
  // The coordinator gets this same object from tabsOf, so the editor that the canvas registers
  // below reaches it through a plain assignment.
  const tab: ProjectTab = { id: "tab", loading: false, dirty: false, failed: false, editor: undefined }
  // The hook is called in a component of its own because it has to run below the provider, which
  // is mounted around it.
  function Tab() {
    const reviews = useLatexReviewCoordinator()
    return (
      <LatexCanvasContent
        bridge={{ latex: service.latex }}
        accountID="user-1"
        backend="local"
        projectID={service.id}
        sessionID="ses_1"
        active
        deleting={false}
        reviewing={reviews.locked(service.id)}
        selectionScope="conversation"
        selectionActive
        onSelectFile={() => undefined}
        onWorkspaceState={() => undefined}
        registerEditor={(editor) => {
          // The returned cleanup does nothing, so the tab object keeps the last editor it was
          // given, even after unmounting.
          tab.editor = editor
          return () => undefined
        }}
      />
    )
  }
  const { container, unmount } = await mount(() => (
    <LatexReviewCoordinatorProvider account="user-1" tabsOf={() => [tab]}>
      <Tab />
    </LatexReviewCoordinatorProvider>
  ))
  container.style.cssText = "display: grid; height: 700px"
  await expect.element(field("main.tex")).toHaveTextContent(text)
  await expect.element(button("定位到 PDF")).toBeEnabled()
  return { container, unmount }
}

/**
 * Returns the labels of a row's buttons in document order, or an empty list if it has none. The
 * search starts at the parent because the buttons stand beside the element with the treeitem role.
 * The hover moves the pointer, so calls must run one after the other.
 */
async function actionsOf(name: string) {
  await row(name).hover()
  const buttons = row(name).element().parentElement?.querySelectorAll("button") ?? []
  return [...buttons].map(({ ariaLabel }) => ariaLabel)
}

/**
 * Simulates a drop from the desktop with one event that carries the files in the given order. It
 * returns before any upload has ended, so the caller must wait for a visible result.
 */
function drop(target: Element, ...names: string[]) {
  const dataTransfer = new DataTransfer()
  for (const name of names) dataTransfer.items.add(new File(["内容"], name))
  // The event bubbles, so a handler on an ancestor of the row receives it too and can tell the
  // folder from the target.
  target.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }))
}

test("a file can be found, renamed by keyboard, made the main file, deleted and restored", async () => {
  const service = await startLatexProject(FILES)
  const { container } = await openCanvas(service)
  keepKeyboardFocus(container)
  // The capitals show that the filter ignores case: 一.TEX finds 一.tex.
  await field("筛选文件").fill("一.TEX")
  await expect.element(row("refs.bib")).not.toBeInTheDocument()
  // Escape empties the filter. Without it, the rows of main.tex and refs.bib could not be hovered
  // next.
  await userEvent.keyboard("{Escape}")
  // The main file can't be deleted, and a file that isn't a .tex file can't become the main file,
  // so the three rows differ in their actions.
  expect([await actionsOf("main.tex"), await actionsOf("refs.bib"), await actionsOf("一.tex")]).toEqual([
    ["重命名"],
    ["重命名", "删除文件"],
    ["重命名", "删除文件", "更多操作"]
  ])

  await field("筛选文件").click()
  // Tab enters the tree at the open file, main.tex, and ArrowUp goes to 一.tex above it. The second
  // Tab reaches the first button of that row, which renames.
  await userEvent.keyboard("{Tab}{ArrowUp}{Tab}{Enter}")
  await expect.element(field("新路径")).toHaveValue("ch/一.tex")
  // Typing replaces just the selected part of the path: 一 becomes 二, while the folder and the
  // extension stay.
  await userEvent.keyboard("二")
  await expect.element(field("新路径")).toHaveValue("ch/二.tex")
  // This path is taken, so the form has to stay open with an alert. The single call counted below
  // shows that the clash is found without asking the service to rename.
  await field("新路径").fill("main.tex")
  await userEvent.keyboard("{Enter}")
  await expect.element(page.getByRole("alert")).toBeVisible()
  // While an input method is composing, Escape belongs to that input method. The form must ignore
  // it, or the next fill would find no field. The event is built by hand because the flag can't be
  // set through simulated keys.
  field("新路径")
    .element()
    .dispatchEvent(new KeyboardEvent("keydown", { key: "Escape", isComposing: true, bubbles: true }))
  await field("新路径").fill("绪论.tex")
  // The second Enter arrives while the rename may still be running and must not send it again.
  await userEvent.keyboard("{Enter}{Enter}")
  await expect.element(row("绪论.tex")).toHaveAttribute("aria-selected", "true")
  expect(service.latex.renameFile).toHaveBeenCalledOnce()
  await expect.element(row("绪论.tex")).toHaveFocus()
  // From the row, the Tabs pass 重命名 and 删除文件 and stop at 更多操作. Escape must then lead back to that
  // button, so that the keyboard user keeps her place.
  await userEvent.keyboard("{Tab}{Tab}{Tab}{Enter}")
  await expect.element(item("设为主文件")).toHaveFocus()
  await userEvent.keyboard("{Escape}")
  await expect.element(button("更多操作")).toHaveFocus()

  await row("绪论.tex").hover()
  await button("更多操作").click()
  await item("设为主文件").click()
  await expect.element(row("绪论.tex")).toHaveTextContent("绪论.tex主文件")

  // main.tex offers its deletion now because 绪论.tex has become the main file in the step before.
  await row("main.tex").hover()
  await button("删除文件").click()
  await page.getByRole("dialog").getByRole("button", { name: "删除文件" }).click()
  await expect.element(row("main.tex")).not.toBeInTheDocument()
  // The focused row is gone, so the focus moves to a remaining one instead of falling back to the
  // page.
  await expect.element(row("绪论.tex")).toHaveFocus()
  await button("更多").click()
  await item("回收站").click()
  await expect.element(button("返回项目文件")).toHaveFocus()
  await expect.element(button("恢复")).toBeEnabled()
  // Two Tabs lead from the back button to 恢复. Restoring the last file removes that button, so the
  // focus has to return to the back button, where the following Enter leaves the trash.
  await userEvent.keyboard("{Tab}{Tab}{Enter}")
  await expect.element(page.getByText("没有已删除的文件")).toBeVisible()
  await expect.element(button("返回项目文件")).toHaveFocus()
  await userEvent.keyboard("{Enter}")
  await expect.element(row("main.tex")).toBeVisible()
  await expect.element(row("绪论.tex")).toHaveFocus()
})

test("losing the focus creates a new folder with the typed name, but cancels a new file", async () => {
  const service = await startLatexProject(FILES)
  await openCanvas(service)
  // Both commands go through the same steps, so the calls checked after the loop differ only by
  // what the loss of focus does: one folder is created and no file.
  for (const [command, label] of [
    ["新建文件", "文件路径"],
    ["新建文件夹", "文件夹名称"]
  ] as const) {
    await row("ch").hover()
    await button("更多操作").click()
    await item(command).click()
    await expect.element(field(label)).toHaveFocus()
    await userEvent.keyboard("图")
    // The click takes the focus out of the name field without Enter or Escape.
    await field("筛选文件").click()
    await expect.element(field(label)).not.toBeInTheDocument()
  }
  await expect.element(row("图")).toBeVisible()
  // The typed name is joined to the folder whose menu was used: 图 in ch becomes ch/图.
  expect(service.latex.createFolder.mock.calls).toEqual([[service.id, "ch/图", "user-1"]])
  expect(service.latex.createFile).not.toHaveBeenCalled()

  await button("新建或上传").click()
  await item("新建文件").click()
  await expect.element(field("文件路径")).toHaveFocus()
  // In contrast to a loss of focus, Enter creates the file, and its new row gets the focus.
  await userEvent.keyboard("附录.tex{Enter}")
  await expect.element(row("附录.tex")).toHaveFocus()
})

test("dropped files go into the folder below the pointer, overwrite nothing, and a retry sends only those that failed", async () => {
  const service = await startLatexProject(FILES)
  await openCanvas(service)
  // The refusal counts for one call, so it hits the first file that is sent, 二.tex. Later calls
  // reach the real service.
  service.latex.uploadFile.mockResolvedValueOnce(REFUSED)
  // Of the four files, .DS_Store is passed over without being counted, 一.tex already exists in ch,
  // 二.tex is refused and 三.tex succeeds. That makes one uploaded and two not.
  drop(row("ch").element(), "二.tex", ".DS_Store", "一.tex", "三.tex")
  const panel = page.getByRole("region", { name: "上传进度" })
  await expect.element(panel.getByRole("status")).toHaveTextContent("已上传 1 个2 个未上传")
  await button("重新上传").click()
  await expect
    .element(panel)
    .toHaveTextContent("已上传 2 个1 个未上传ch/一.tex已有同名文件，未覆盖。要替换，请先删除旧文件。重新上传")
  // The retry adds 二.tex alone. 一.tex never reaches the service, neither at first nor on the
  // retry, because a file with its name exists.
  expect(service.latex.uploadFile.mock.calls.map(([, { path }]) => path)).toEqual([
    "ch/二.tex",
    "ch/三.tex",
    "ch/二.tex"
  ])
})

test("an upload and a deletion during a compile wait for its end and show a message", async () => {
  const service = await startLatexProject(FILES)
  await openCanvas(service)
  // The answer stays until it is replaced, so however often the canvas asks for the status, it
  // gets the same one.
  const report = (status: "compiling" | "success") =>
    service.latex.status.mockResolvedValue({ ok: true, value: [{ id: "j1", status, created_at: "T1" }] })
  service.latex.compile.mockResolvedValue({ ok: true, value: { job_id: "j1" } })

  // Starts a compile, runs the action and lets the compile end. The operation must be a different
  // mock in each run, since exactly one call is expected over its whole life.
  async function duringCompile(act: () => unknown, operation: unknown) {
    report("compiling")
    await button("编译").first().click()
    await act()
    // Waiting for the message first gives the next check its meaning: by then the action has been
    // taken up, and the operation is held back rather than merely late.
    await expect.element(page.getByText("编译结束后继续…").last()).toBeVisible()
    expect(operation).not.toHaveBeenCalled()
    report("success")
    await expect.poll(() => operation).toHaveBeenCalledOnce()
  }
  await duringCompile(() => drop(row("ch").element(), "二.tex"), service.latex.uploadFile)
  await duringCompile(async () => {
    await row("refs.bib").hover()
    await button("删除文件").click()
    await page.getByRole("dialog").getByRole("button", { name: "删除文件" }).click()
  }, service.latex.deleteFile)
  await expect.element(row("refs.bib")).not.toBeInTheDocument()
})

test("the save status doesn't flicker while the user types", async () => {
  await openCanvas(await startLatexProject(FILES))
  // The node is looked up once and observed from then on, so the status must change its text in
  // place. A replaced node would leave the list of changes empty.
  const status = page.getByText("已保存", { exact: true }).element()
  const shown: (string | null)[] = []
  new MutationObserver(() => shown.push(status.textContent)).observe(status, { characterData: true, subtree: true })
  await field("main.tex").click()
  // The pauses spread the typing over 1.8 seconds. A status that followed each key would add
  // several pairs to the list, but one change to 未保存 and one back to 已保存 are expected.
  for (const word of ["a", "b", "c"]) {
    await userEvent.keyboard(word)
    await new Promise((resolve) => setTimeout(resolve, 600))
  }
  await expect.poll(() => shown).toEqual(["未保存", "已保存"])
})

test("an archive is downloaded only after the text is saved, and a failed download shows an error", async () => {
  const service = await startLatexProject(FILES)
  // Without a shared text, nothing is saved automatically.
  service.latex.collaboration.mockResolvedValue(REFUSED)
  // Just the first save fails. The first download therefore stops at the alert, and the second
  // gets past the save to the export.
  service.latex.save.mockResolvedValueOnce(REFUSED)
  await openCanvas(service)
  await button("编译选项").click()
  await page.getByRole("menuitemcheckbox").click()
  await userEvent.keyboard("{Escape}")
  await field("main.tex").click()
  await userEvent.keyboard("{End}续")
  await expect.element(page.getByText("未保存", { exact: true })).toBeVisible()

  async function download() {
    await button("更多").click()
    await item("下载").click()
    // The project has no PDF yet, so that entry is shown but can't be chosen.
    await expect.element(item("PDF 文件")).toHaveAttribute("aria-disabled", "true")
    await item("项目源码（ZIP）").click()
  }
  await download()
  await expect.element(page.getByRole("alert")).toBeVisible()
  expect(service.latex.exportProject).not.toHaveBeenCalled()
  // The save succeeds this time, and the export itself fails with the general message. The third
  // attempt has an error code, disk-full, which gets a message of its own.
  await download()
  await expect.element(page.getByText("无法下载，请重试。")).toBeVisible()
  service.latex.exportProject.mockResolvedValueOnce({ ok: false, code: "disk-full" })
  await download()
  await expect.element(page.getByText("磁盘空间不足，未能下载。请清理磁盘后重试。")).toBeVisible()
  expect(await service.stored()).toBe("正文续")
})

test("the notice that the text is not saved stays while a form is opened and cancelled, until the text is saved", async () => {
  const service = await startLatexProject(FILES)
  service.latex.collaboration.mockResolvedValue(REFUSED)
  // The working save is kept here, before the failing one takes its place, so that it can be put
  // back later.
  const save = service.latex.save.getMockImplementation()!
  service.latex.save.mockResolvedValue({ ok: false, code: "disk-full" })
  await openCanvas(service)
  await field("main.tex").click()
  await userEvent.keyboard("{End}续{Control>}s{/Control}")
  const notice = page.getByText("磁盘空间不足，未能保存。请清理磁盘后重试。")
  await expect.element(notice).toBeVisible()
  await button("新建或上传").click()
  await item("新建文件").click()
  await expect.element(field("文件路径")).toHaveFocus()
  await userEvent.keyboard("{Escape}")
  await expect.element(field("文件路径")).not.toBeInTheDocument()
  await expect.element(notice).toBeVisible()
  // No key is pressed after this, so the notice can go only if the canvas repeats the save by
  // itself.
  service.latex.save.mockImplementation(save)
  await expect.element(notice).not.toBeInTheDocument()
  expect(await service.stored()).toBe("正文续")
})

test("Ctrl+S reopens the dialog of a conflict that was postponed", async () => {
  const service = await startLatexProject(FILES)
  service.latex.collaboration.mockResolvedValue(REFUSED)
  await openCanvas(service)
  await field("main.tex").click()
  await userEvent.keyboard("{End}续")
  // The file changes behind the open editor, so the next save from the tab is based on an outdated
  // version and meets a conflict.
  await service.write("main.tex", "别处")
  // The first pass finds the conflict and puts it off, and the second must open the dialog again.
  // The click at the end returns the focus to the text, where Ctrl+S is pressed.
  for (const _ of ["found", "put off"]) {
    await userEvent.keyboard("{Control>}s{/Control}")
    await button("稍后决定").click()
    await expect.element(page.getByRole("dialog")).not.toBeInTheDocument()
    await field("main.tex").click()
  }
  // Putting the decision off must not overwrite what was written elsewhere.
  expect(await service.stored()).toBe("别处")
})

test("a PDF isn't called missing while it is loading", async () => {
  const service = await startLatexProject(FILES)
  // The request for the PDF stays open until this promise is resolved, which holds the canvas in
  // its loading state.
  const answer = Promise.withResolvers<typeof REFUSED>()
  service.latex.pdf.mockReturnValue(answer.promise)
  const missing = page.getByText(/^还没有 PDF/)
  // This is not awaited yet, because the loading state has to be seen before the answer is given.
  // It is awaited further down, so a failure while opening still fails the test.
  const opening = openCanvas(service)
  await button("分屏").click()
  await expect.element(page.getByText("正在加载…")).toBeVisible()
  // The query looks once and doesn't wait, so it must come after the loading message is visible.
  expect(missing.query()).toBeNull()
  answer.resolve(REFUSED)
  await opening
  await expect.element(missing).toBeVisible()
})

test("the buttons of the toolbar stay in place when a compile starts", async () => {
  const service = await startLatexProject(FILES)
  // The compile request never ends, so the toolbar stays in its running state while it is
  // measured.
  service.latex.compile.mockReturnValue(new Promise(() => {}))
  await openCanvas(service)
  // The left edge of 更多 shifts as soon as a button before it changes its width, for instance when
  // 编译 turns into 停止编译.
  const left = () => button("更多").element().getBoundingClientRect().left
  const before = left()
  await button("编译").click()
  await expect.element(button("停止编译")).toBeVisible()
  expect(left()).toBe(before)
})

test("after a failed compile, the menu calls the PDF an earlier version", async () => {
  const service = await startLatexProject(FILES)
  service.latex.pdf.mockResolvedValue({ ok: true, value: chinesePdf(1), job: "j1" })
  // The PDF comes from job j1, while the latest job is the failed j2. This difference makes it an
  // earlier version.
  const failed = { id: "j2", status: "failed", created_at: "T2" } as const
  service.latex.status.mockResolvedValue({ ok: true, value: [failed] })
  await openCanvas(service)
  await button("更多").click()
  await item("下载").click()
  await item("PDF 文件（出错前的版本）").click()
  await expect.poll(() => service.latex.exportProject).toHaveBeenCalledWith(service.id, "pdf")
})

test("a compile failure is shown from its beginning, even in a small tab", async () => {
  const service = await startLatexProject(FILES)
  // Twenty repetitions of 28 characters give a message of 560, long enough to need scrolling in a
  // small tab.
  const errors = [{ message: "Undefined control sequence. ".repeat(20), file: "main.tex", line: 1 }]
  service.latex.status.mockResolvedValue({ ok: true, value: [{ id: "j1", status: "failed", created_at: "T1" }] })
  service.latex.log.mockResolvedValue({ ok: true, value: { errors } })
  const { container } = await openCanvas(service)
  await page.viewport(500, 500)
  await button("查看编译问题").click()
  await expect.element(button("定位错误")).toHaveFocus()
  // Focusing a button can scroll its container, so the position is checked after the focus has
  // arrived. If the report were absent, the value would be undefined and the check would fail.
  expect(document.querySelector('[data-slot="report"]')?.scrollTop).toBe(0)

  // In a low tab, the failure replaces the text.
  await button("源码").click()
  container.style.height = "380px"
  await button("查看编译问题").click()
  await expect.element(button("定位错误")).toHaveFocus()
  await expect.element(field("main.tex")).not.toBeInTheDocument()
})

test("errors are listed above the PDF, in the text, and for the assistant, also during the next compile", async () => {
  const service = await startLatexProject(FILES)
  // The second error has neither file nor line. It must still be counted and listed, though no
  // line of the text can be marked for it.
  const errors = [
    { file: "main.tex", line: 1, message: "Undefined control sequence \\foo" },
    { file: null, line: null, message: "这份文档需要 biber" }
  ]
  service.latex.pdf.mockResolvedValue({ ok: true, value: chinesePdf(1), job: "j1" })
  service.latex.status.mockResolvedValue({ ok: true, value: [{ id: "j1", status: "success", created_at: "T1" }] })
  service.latex.log.mockResolvedValue({ ok: true, value: { log_text: "the log", errors } })
  const fix = vi.fn(async () => true)
  onTestFinished(answerRequests("quorvel:latex-compile-fix", fix))
  await openCanvas(service)
  await button("查看编译问题").click()
  const list = page.getByRole("region", { name: "这份 PDF 的编译错误" })
  // The texts of the region are joined without spaces: two errors, the first of two shown, the
  // button for the assistant, then the place and the translated message.
  await expect.element(list).toHaveTextContent("2 处错误1/2让助手修复main.tex 第 1 行命令未定义 \\foo")
  await expect.element(button("main.tex 第 1 行")).toHaveFocus()
  await button("命令未定义 \\foo").click()
  await expect.element(page.getByText("检查拼写；命令后紧跟文字时，中间加一个空格。")).toBeVisible()
  await expect.element(page.getByText("Undefined control sequence \\foo")).toBeVisible()
  await expect.poll(() => document.querySelector("[data-compile-error-line]")?.textContent).toBe("正文")
  await button("让助手修复").click()
  // The assistant gets no null fields: an error without a place is passed on with its message
  // alone.
  const reported = [errors[0], { message: "这份文档需要 biber" }]
  expect(fix).toHaveBeenCalledWith(expect.objectContaining({ jobID: "j1", errors: reported }))

  // This compile never ends, so everything checked from here on must still come from the finished
  // job j1.
  service.latex.compile.mockReturnValue(new Promise(() => {}))
  await button("编译").first().click()
  await expect.element(button("停止编译")).toBeVisible()
  await button("下一个错误").click()
  await expect.element(button("这份文档需要 biber")).toBeVisible()
  await button("查看完整日志").click()
  await expect.element(page.getByText("the log")).toBeVisible()
})

test("errors and notices leave a low pane to the PDF, and the notices open on a click", async () => {
  const service = await startLatexProject(FILES)
  const errors = [{ file: "main.tex", line: 1, message: "Undefined control sequence. ".repeat(9) }]
  const log_text = "No file 二.tex.\nLaTeX Warning: Citation `li2O2O' on page 1 undefined on input line 5."
  service.latex.pdf.mockResolvedValue({ ok: true, value: chinesePdf(1), job: "j1" })
  service.latex.status.mockResolvedValue({ ok: true, value: [{ id: "j1", status: "success", created_at: "T1" }] })
  service.latex.log.mockResolvedValue({ ok: true, value: { log_text, errors } })
  const { container } = await openCanvas(service)
  await page.viewport(500, 600)
  container.style.height = "500px"
  await button("分屏").click()
  const notices = page.getByRole("button", { name: "引用未找到：li2O2O", exact: false })
  await expect.element(notices).toBeVisible()
  const heightOf = (slot: string) =>
    document.querySelector(`[data-slot="${slot}"]`)?.getBoundingClientRect().height ?? 0
  expect(heightOf("preview-pane")).toBeLessThan(250)
  expect(heightOf("pdf-notices")).toBeLessThan(40)
  // The PDF and the notices fill the pane exactly, which proves that the error list takes no
  // height from it.
  expect(heightOf("pdf-layer") + heightOf("pdf-notices")).toBe(heightOf("preview-pane"))
  // The text beside the button keeps a width while it is closed, which it wouldn't have with
  // display: none. It is clipped instead, and the click removes the clip.
  const text = notices.element().nextElementSibling!
  expect(text.getBoundingClientRect().width).toBeGreaterThan(0)
  await notices.click()
  await expect.poll(() => getComputedStyle(text).clipPath).toBe("none")
})

test("a notice lists missing chapters and lists, characters that the font lacks, and misspelt references", async () => {
  const service = await startLatexProject(FILES)
  service.latex.pdf.mockResolvedValue({ ok: true, value: chinesePdf(1), job: "j1" })
  // Builds a line as TeX logs it. The code comes in two notations, U+5433 or "5BFC with a leading
  // quote mark, and both have to be understood.
  const missing = (character: string, code: string, font: string) =>
    `Missing character: There is no ${character} (${code}) in font ${font}!`
  // 章/二.tex appears twice and must be listed once, and main.toc must not be listed at all. 吳 is
  // repeated too, and 錄 carries the same code as 吳, so the characters themselves have to be
  // compared. The invisible U+200B and the character in nullfont are left out, which leaves 吳 錄 导.
  const log_text = [
    "(./main.tex\nNo file main.toc.\nNo file 章/二.tex.\nNo file 章/二.tex.\nNo file main.nls.",
    ...["吳", "錄", "吳"].map((character) =>
      missing(character, "U+5433", "[FandolSong-Regular.otf]/OT:language=dflt;")
    ),
    missing("导", '"5BFC', "ptmr8t"),
    missing("\u200b", "U+200B", "[lmroman10-regular]:mapping=tex-text;"),
    missing(";", "U+003B", "nullfont"),
    "LaTeX Warning: Citation `li2O2O' on page 1 undefined on input line 5."
  ].join("\n")
  service.latex.status.mockResolvedValue({ ok: true, value: [{ id: "j1", status: "success", created_at: "T1" }] })
  service.latex.log.mockResolvedValue({ ok: true, value: { log_text } })
  await openCanvas(service)
  await button("分屏").click()
  await expect.element(page.getByText("引用未找到：li2O2O")).toBeVisible()
  await expect.element(page.getByText("缺少文件：章/二.tex和main.nls")).toBeVisible()
  await expect.element(page.getByText("字体缺字：吳 錄 导", { exact: true })).toBeVisible()
})

test("Ctrl+F searches the source even if the focus is on a button or only the PDF is shown", async () => {
  await openCanvas(await startLatexProject(FILES))
  await button("PDF 预览").click()
  // After the click the focus is on a button and the source is hidden. The search text follows the
  // shortcut at once, so the field must take the focus in time for the first character.
  await userEvent.keyboard("{Control>}f{/Control}正文")
  await expect.element(field("查找")).toHaveValue("正文")
})

test("the LaTeX engine can be changed, and an error appears if that fails", async () => {
  const service = await startLatexProject(FILES)
  await openCanvas(service)
  await button("编译选项").click()
  const engine = (name: string) => page.getByRole("menuitemradio", { name })
  await expect.element(engine("XeLaTeX")).toBeChecked()
  // The first change is refused, so the mark has to stay at XeLaTeX. The second one reaches the
  // service and must also clear the alert.
  service.latex.updateEngine.mockResolvedValueOnce(REFUSED)
  await engine("pdfLaTeX").click()
  await expect.element(page.getByRole("alert")).toBeVisible()
  await expect.element(engine("XeLaTeX")).toBeChecked()
  await engine("pdfLaTeX").click()
  await expect.element(engine("pdfLaTeX")).toBeChecked()
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument()
  // The project is read back from the service, because a checked menu entry alone would not prove
  // that the engine was stored.
  expect(await service.request("GET", "")).toMatchObject({ value: { engine: "pdflatex" } })
})

test("a character that the document's encoding lacks is marked until the document declares another one", async () => {
  // The name hides the global document in this test, hence window.document below. Latin-1 contains
  // é but not 正, so one of the two characters is marked.
  const document = (encoding: string) => `\\usepackage[${encoding}]{inputenc}é正`
  const service = await startLatexProject({ "main.tex": document("latin1") })
  // The project starts with XeLaTeX, which reads UTF-8 whatever inputenc declares. The encoding
  // matters with pdfLaTeX, so the engine is set before the tab opens.
  await service.request("PATCH", "", { engine: "pdflatex" })
  await openCanvas(service, document("latin1"))
  const marked = () => Array.from(window.document.querySelectorAll(".qv-tex-error"), ({ textContent }) => textContent)
  await expect.poll(marked).toEqual(["正"])
  await expect.element(page.getByTitle("这个文件的编码 ISO-8859-1 中没有这个字符：正", { exact: false })).toBeVisible()
  await field("main.tex").fill(document("utf8"))
  await expect.poll(marked).toEqual([])
})

test("a viewer can read the project, but has no commands that change it", async () => {
  const service = await startLatexProject(FILES)
  const project = { id: service.id, title: "论文", engine: "xelatex", myRole: "viewer" } as const
  service.latex.project.mockResolvedValue({ ok: true, value: project })
  await openCanvas(service)
  // The drop is tried first and its absence checked last, so a wrongly started upload has time to
  // show.
  drop(row("ch").element(), "二.tex")
  await expect.element(page.getByText("只读", { exact: true })).toBeVisible()
  await expect.element(button("编译")).toBeDisabled()
  expect([await actionsOf("ch"), await actionsOf("refs.bib")]).toEqual([[], []])
  expect(service.latex.uploadFile).not.toHaveBeenCalled()
})

test("in a narrow tab the file list covers the text until the user selects a file or returns to the text", async () => {
  await openCanvas(await startLatexProject(FILES))
  await page.viewport(500, 700)
  await expect.element(row("refs.bib")).not.toBeInTheDocument()
  await button("展开目录").click()
  await expect.element(button("收起目录")).toHaveFocus()
  // The list lies over the text here, so a click would not reach the field. The focus is set
  // directly, as a return to the text by keyboard would do.
  field("main.tex").element().focus()
  await expect.element(row("refs.bib")).not.toBeInTheDocument()
  await button("展开目录").click()
  await row("refs.bib").click()
  await expect.element(row("refs.bib")).not.toBeInTheDocument()
  await expect.element(field("refs.bib")).toHaveFocus()
  await button("展开目录").click()
  await field("筛选文件").fill("一")
  // The folder ch stays visible because it contains the match, and it is the first row below the
  // filter.
  await userEvent.keyboard("{ArrowDown}")
  await expect.element(row("ch")).toHaveFocus()
  await field("筛选文件").click()
  // Enter in the filter opens the matching file, not the folder in the first row.
  await userEvent.keyboard("{Enter}")
  await expect.element(field("ch/一.tex")).toHaveFocus()
  // Opening and closing in the narrow tab changed a separate state that is not remembered, so the
  // list stands beside the text again without a click.
  await page.viewport(1000, 700)
  await expect.element(row("一.tex")).toBeVisible()
})

test("the file list closes to make room for source and PDF side by side, unless the user opens it", async () => {
  const service = await startLatexProject(FILES)
  service.latex.pdf.mockResolvedValue({ ok: true, value: chinesePdf(1), job: "j1" })
  await openCanvas(service)
  // The split makes 1000 pixels too few, so the list gives way. Going back to the source brings it
  // back, as the remembered choice was not touched.
  await button("分屏").click()
  await expect.element(row("refs.bib")).not.toBeInTheDocument()
  await button("源码").click()
  await expect.element(row("refs.bib")).toBeVisible()
  await button("分屏").click()
  // Opening the list by hand ends its giving way, although the tab is as narrow as before.
  await button("展开目录").first().click()
  await expect.element(row("refs.bib")).toBeVisible()

  const width = () => document.querySelector('[aria-label="第 1 页"]')?.clientWidth
  // The page has no width until it is rendered, which may take long. It is measured after the list
  // has opened, because the list narrows the pane that the page is fitted to.
  const fitting = await vi.waitUntil(width, 60_000)
  await button("放大").click()
  await expect.element(page.getByText("125%")).toBeVisible()
  // The zoom is relative to the fitted width and rounded down: 401 pixels would become 501, not
  // 501.25.
  expect(width()).toBe(Math.floor(1.25 * fitting))
})

test("undo restores a deleted chapter after other files were opened and after the tab was closed", async () => {
  const service = await startLatexProject({ ...FILES, "图.png": "\0" })
  const { unmount } = await openCanvas(service)
  async function lookInto(name: string) {
    await row(name).click()
    await expect.element(row(name)).toHaveAttribute("aria-selected", "true")
  }
  const erase = async () => {
    await field("main.tex").click()
    await userEvent.keyboard("{ControlOrMeta>}a{/ControlOrMeta}{Delete}")
    await expect.poll(() => service.stored()).toBe("")
  }
  async function undo() {
    // An editor that is still read-only would ignore the shortcut, so the undo waits until the
    // text can be edited.
    await expect.element(field("main.tex")).not.toHaveAttribute("aria-readonly", "true")
    await field("main.tex").click()
    await userEvent.keyboard("{ControlOrMeta>}z{/ControlOrMeta}")
    await expect.poll(() => service.stored()).toBe("正文")
  }
  await erase()
  // Opening a text file and an image takes main.tex out of the editor. Its undo history must
  // outlast that.
  for (const name of ["refs.bib", "图.png", "main.tex"]) await lookInto(name)
  await undo()
  await erase()
  unmount()
  // main.tex is stored empty by now, so waiting for the default 正文 would never end well.
  await openCanvas(service, "")
  await undo()
})

test("the user can type while a suggestion is accepted, and neither waits for the running compile", async () => {
  const service = await startLatexProject(FILES)
  // The compile never finishes in this test, so anything that waited for it would hang.
  service.latex.status.mockResolvedValue({ ok: true, value: [{ id: "j1", status: "compiling" }] })
  const held = Promise.withResolvers<void>()
  // The acceptance is held until the test releases it and then goes to the real service. This
  // gives the typing a defined moment before, during and after it.
  service.latex.reviewEdits.mockImplementation(async (_, selection) => {
    await held.promise
    const edit_ids = "editIDs" in selection ? selection.editIDs : []
    return service.request("POST", "/pending-edits/accept", { edit_ids })
  })
  await openCanvas(service)
  const { version: expected_version } = await service.read("main.tex")
  // The range 0 to 2 covers both characters of 正文, and the version ties the edit to the text just
  // read.
  const given = { path: "main.tex", expected_version, start: 0, end: 2, old_text: "正文", new_text: "全文" }
  await service.request("POST", "/native-tools", {
    request_id: "1",
    operations: [{ operation: "replace_latex_range", arguments: given }]
  })
  // The edit was made past the open tab, and this event tells the canvas to look for it.
  sendEvent("quorvel:tool-result", { module: "latex", title: "", projectID: service.id })
  await expect.element(button("停止编译")).toBeVisible()

  await field("main.tex").click()
  await userEvent.keyboard("{ControlOrMeta>}{End}{/ControlOrMeta}")
  await button("接受").first().click()
  await userEvent.keyboard("ab")
  // From here on the acceptance is under way, so cd is typed while it is held and ef right after
  // its release.
  await expect.poll(() => service.latex.reviewEdits.mock.calls.length).toBe(1)
  await userEvent.keyboard("cd")
  held.resolve()
  await userEvent.keyboard("ef")
  // The accepted edit replaces the first two characters, and the six typed behind them must
  // survive in order, in the store as well as in the editor.
  await expect.poll(() => service.stored()).toBe("全文abcdef")
  await expect.element(field("main.tex")).toHaveTextContent("全文abcdef")
})

test("a binary file is previewed if its format is supported", async () => {
  const service = await startLatexProject({ ...FILES, "剖面.pdf": "", "问卷.sav": "" })
  // Both files get the same MIME type, and the same PDF bytes below, so nothing but the path tells
  // the supported format from the other.
  const asset = { id: "f", version: 1, storage_url: "https://example.org/f", mime_type: "application/octet-stream" }
  // The real read is taken from the service's operations because latex.read is replaced next.
  // Paths other than the two binary files still go to it.
  const { read } = service.operations
  service.latex.read.mockImplementation(async (id, path) =>
    /\.(pdf|sav)$/.test(path) ? { ok: true, value: { ...asset, path } } : read(id, path)
  )
  service.latex.asset.mockResolvedValue({ ok: true, value: chinesePdf(1) })
  await openCanvas(service)
  await row("剖面.pdf").click()
  await expect.element(page.getByRole("region", { name: "文件预览" }).getByText("中文")).toBeVisible()
  await row("问卷.sav").click()
  await expect.element(page.getByText("无法预览这个文件")).toBeVisible()
})
