/*
 * Drives the documents home in a browser page through the labels that a user sees, against the
 * mocked bridge and callbacks that `openHome` returns. A test usually sets the next answers of the
 * mocks, acts through menus and dialogs, and then compares the visible lists and the recorded
 * calls. The list helpers read the page each time they are called, so they can be polled until an
 * asynchronous load arrives. The labels are the Chinese interface texts, so a change of those
 * translations has to be repeated here.
 */
import { describe, expect, test } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { WritingDocument } from "#common/bridge/writing.ts"
import type { DocumentImportResult } from "#common/cloud/import.ts"
import { latexProject, ok, openHome, REFUSED } from "#renderer/test/documents.tsx"

/**
 * Without `exact` a name would also match as part of a longer label.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true })
/**
 * A locator searches again on each use, so this constant serves every dialog that has a name
 * field.
 */
const field = page.getByRole("textbox", { name: "名称" })
const alert = page.getByRole("alert")
/**
 * Returns a function instead of the texts, because `expect.poll` has to read the page anew on each
 * attempt.
 */
const texts = (selector: string) => () => [...document.querySelectorAll(selector)].map((found) => found.textContent)
const rows = texts('[data-component="documents-list"] [data-slot="name"]')
const cards = texts('[data-component="documents-recents"] b')
const trashRows = texts('[data-component="documents-trash"] b')

/**
 * The item is looked up only after the click, since the trigger opens the menu that holds it.
 */
async function choose(trigger: string, item: string) {
  await button(trigger).click()
  await page.getByRole("menuitem", { name: item, exact: true }).click()
}

/**
 * The title doubles as the ID, so visits, requests and expected rows can all be written with the
 * same word.
 */
const writingDocument = (title: string, more?: Partial<WritingDocument>) => ({ id: title, title, ...more })
/**
 * Both parts matter: the trash test has a document with `is_archived` alone, which must not be
 * listed as deleted.
 */
const DELETED = { is_archived: true, metadata: { deleted_at: "2026-01-01" } }

describe("LaTeX projects", () => {
  // Sends the form with Enter each time, so it passes through the checks in order: first the name,
  // then the engine, then the request. The name is typed with spaces around it and must arrive
  // without them.
  test("creating a project needs a name and an engine, and a failure keeps both in the form", async () => {
    const { bridge, onOpen } = await openHome({})
    await button("新建 LaTeX 项目").click()
    // Reads the message from the focused element, which also proves that the form moved the focus
    // to the field that needs input.
    const explanation = () => (document.activeElement as HTMLInputElement).validationMessage
    await field.fill("  ")
    await userEvent.keyboard("{Enter}")
    expect(explanation()).toBe("请填写这一项。")
    await field.fill(" 绿地 ")
    await userEvent.keyboard("{Enter}")
    await expect.element(page.getByRole("radio", { name: "XeLaTeX" })).toHaveFocus()
    expect(explanation()).toBe("请选择编译引擎。")
    expect(bridge.manageProject).not.toHaveBeenCalled()
    // The space key selects the focused radio button, which sets the engine to `xelatex`.
    await userEvent.keyboard(" ")
    // The first answer is a success without an ID, which must still be shown as a failure. The
    // second Enter then sends the form again without any typing, so it succeeds only if the name
    // and engine were kept.
    bridge.manageProject.mockResolvedValueOnce(ok({})).mockResolvedValueOnce(ok({ id: "p" }))
    await field.click()
    await userEvent.keyboard("{Enter}")
    await expect.element(alert).toHaveTextContent("操作没有完成，请重试。")
    await userEvent.keyboard("{Enter}")
    await expect.poll(() => onOpen.mock.calls).toEqual([[{ kind: "latex", id: "p", title: "绿地" }]])
    expect(bridge.manageProject).toHaveBeenLastCalledWith({
      product: "latex",
      action: "create",
      title: "绿地",
      engine: "xelatex"
    })
  })

  // Both the list and the single lookup give `newer-data`. The alert must have no button, because
  // trying again can't help until the app is updated.
  test("projects of a newer version ask for an update, which a refresh can't replace", async () => {
    const newer = { ok: false, code: "newer-data" } as const
    const { bridge } = await openHome({ visits: [{ kind: "latex", id: "绿地", opened: 1 }] })
    bridge.latex.projects.mockResolvedValue(newer)
    bridge.latex.project.mockResolvedValue(newer)
    await choose("更多操作", "刷新")
    await expect
      .element(alert)
      .toHaveTextContent("这些内容是用较新版本的 Quorvel 保存的，都没有丢失。更新 Quorvel 后即可打开。")
    expect(alert.getByRole("button").query()).toBeNull()
  })

  test("a project with unsaved text can't be deleted; a deleted one disappears at once, and can be restored or purged", async () => {
    const { bridge, remove, forgetVisit } = await openHome({
      latex: [latexProject("绿地"), latexProject("合著", { myRole: "editor", updatedAt: "2020-01-01" })],
      visits: [{ kind: "latex", id: "绿地", opened: 1 }]
    })
    await expect.poll(cards).toEqual(["绿地"])
    // The first attempt is refused as locked. The visit must not be forgotten, and the dialog
    // stays open for the second click.
    remove.mockResolvedValueOnce({ ok: false, code: "locked" })
    await choose("项目选项", "删除")
    await button("移到回收站").click()
    await expect.poll(() => alert.query()?.textContent).toContain("项目没有删除")
    expect(forgetVisit).not.toHaveBeenCalled()

    // The list can't be reloaded after the deletion, so the project's disappearance must come from
    // the local state and not from a fresh answer.
    bridge.latex.projects.mockResolvedValueOnce(REFUSED)
    await button("移到回收站").click()
    await expect.element(page.getByText("无法加载 LaTeX 项目。")).toBeVisible()
    expect([rows(), cards(), forgetVisit.mock.calls]).toEqual([["合著"], [], [["latex", "绿地"]]])

    await choose("更多操作", "回收站")
    await button("恢复项目").click()
    await expect.poll(rows).toEqual(["绿地", "合著"])
    await button("关闭").click()
    await choose("项目选项", "删除")
    await button("移到回收站").click()
    await choose("更多操作", "回收站")
    await button("永久删除").click()
    // The first click only opens the confirmation; nothing may be purged before the second dialog
    // is answered.
    expect(bridge.latex.purgeProject).not.toHaveBeenCalled()
    const confirm = page.getByRole("dialog", { name: "永久删除这个项目？" }).getByRole("button", { name: "永久删除" })
    bridge.latex.purgeProject.mockResolvedValueOnce(REFUSED)
    // The second project's name begins with the first one's. Removing drafts by a prefix without
    // the closing slash would take both, but only the draft of 绿地 may go.
    const drafts = ["绿地", "绿地2"].map((project) => `quorvel.latex.draft.user-1/${project}/main.tex`)
    for (const key of drafts) localStorage.setItem(key, "{}")
    await confirm.click()
    await expect.element(alert).toHaveTextContent("操作没有完成，请重试。")
    // A refused purge must leave the drafts alone, since the project still exists.
    expect(drafts.map((key) => localStorage.getItem(key))).toEqual(["{}", "{}"])
    await confirm.click()
    await expect.element(page.getByText("已永久删除“绿地”")).toBeVisible()
    expect(drafts.map((key) => localStorage.getItem(key))).toEqual([null, "{}"])
    expect(trashRows()).toEqual([])
  })

  test("a recent project that was deleted elsewhere causes no error, and returning to the tab or the window reloads the list", async () => {
    // The mocked list answers from this same array, so pushing and popping entries below changes
    // what the next load finds.
    const latex = [latexProject("绿地")]
    const { bridge, set } = await openHome({ latex, visits: [{ kind: "latex", id: "gone", opened: 1 }] })
    await expect.poll(rows).toEqual(["绿地"])
    set({ active: false })
    // Added while the home is inactive, so it can appear only through the reload on activation.
    // Its older date places it second.
    latex.push(latexProject("助手的", { updatedAt: "2020-01-01" }))
    set({ active: true })
    await expect.poll(rows).toEqual(["绿地", "助手的"])
    latex.pop()
    // Simulates the return to the window, while `active` stays true throughout.
    dispatchEvent(new FocusEvent("focus"))
    await expect.poll(rows).toEqual(["绿地"])
    // The visited ID `gone` is missing from a list that loaded, so it isn't asked for on its own.
    expect(bridge.latex.project).not.toHaveBeenCalled()
  })
})

describe("import", () => {
  const thesis = { kind: "latex" as const, id: "p", title: "论文", path: "main.tex" }
  const complete = { status: "complete" as const, documents: [thesis], issues: [], notSubmitted: [] }
  // `textContent` joins the notices without separators, which is why the expected texts run the
  // heading straight into the name of the file.
  const notices = texts('[data-slot="home-notices"]')

  // Each row holds a title, the answer of the bridge, the expected notice and the documents that
  // must be opened. Only the import without issues or leftovers opens its document, and it is also
  // the one completed import that says nothing.
  test.each<[string, DocumentImportResult, string, object[]]>([
    ["a complete import opens its project and shows no message", complete, "", [thesis]],
    [
      "an import with an issue shows the issue and opens nothing",
      { ...complete, issues: [{ name: "a.zip", detail: "缺少图。" }] },
      "已导入 1 份文档a.zip 缺少图。",
      []
    ],
    [
      "files that were not submitted are listed",
      { ...complete, documents: [], notSubmitted: ["b"] },
      "导入未完成b 没有提交。",
      []
    ],
    [
      "an unconfirmed import is explained without the instructions that are meant for the agent",
      { ...complete, documents: [], issues: [{ name: "a.zip", detail: "核对", isUnconfirmed: true }] },
      "导入未完成a.zip 没有收到导入的结果。如果列表里没有这份文档，或只有一个空项目，请重新导入。",
      []
    ],
    ["a cancelled import shows no message", { status: "cancelled" }, "", []],
    ["a failed import shows an error", { status: "unavailable" }, "操作没有完成，请重试。", []]
  ])("%s", async (_, result, said, opened) => {
    const { bridge, onOpen } = await openHome({})
    bridge.importDocuments.mockResolvedValue(result)
    await choose("导入", "导入 LaTeX 文件夹…")
    // Waits for the answer and then for the button to be enabled again. Some rows expect no
    // message and no opened document, and these would pass too early without the wait.
    await expect.poll(() => bridge.importDocuments.mock.settledResults[0]?.type).toBe("fulfilled")
    await expect.element(button("导入")).toBeEnabled()
    expect([notices(), onOpen.mock.calls.flat()]).toEqual([[said], opened])
  })

  test("a running import tells how far it is, once the user has chosen what to import", async () => {
    const { bridge } = await openHome({})
    // Stays unresolved until the test settles it, so the progress can be checked while the import
    // is still running.
    const answer = Promise.withResolvers<typeof complete>()
    bridge.importDocuments.mockReturnValue(answer.promise)
    await choose("导入", "导入 LaTeX 文件夹…")
    await expect.poll(() => bridge.subscribeDocumentImport.mock.lastCall).toBeDefined()
    // The listener that the home handed to the bridge. Calling it plays the part of the bridge
    // reporting progress.
    const tell = bridge.subscribeDocumentImport.mock.lastCall![0]
    // No status may appear before the first report, because the user may still be choosing files.
    expect(page.getByRole("status").query()).toBeNull()
    tell({ name: "博士论文" })
    await expect.element(page.getByText("正在导入“博士论文”…")).toBeVisible()
    tell({ name: "博士论文", percent: 43 })
    await expect.element(page.getByText("43%")).toBeVisible()
    answer.resolve(complete)
    await expect.element(page.getByText("43%")).not.toBeInTheDocument()
  })

  // The conversation changes while the import is being answered. The same result that opens its
  // document in the table above must now stay a notice.
  test("a finished import does not open its document after the user has switched to another conversation", async () => {
    const { bridge, onOpen, set } = await openHome({})
    bridge.importDocuments.mockImplementation(async () => {
      set({ conversation: "second" })
      return complete
    })
    await choose("导入", "导入文件…")
    await expect.poll(notices).toEqual(["已导入 1 份文档"])
    await expect.element(button("导入")).toBeEnabled()
    expect(onOpen).not.toHaveBeenCalled()
  })
})

describe("writing documents", () => {
  const projects = () => [
    { id: "own", name: "返修材料", my_role: "owner", updated_at: "2026-02-01" },
    { id: "shared", name: "组会", my_role: "viewer", updated_at: "2026-01-01" }
  ]

  test("shared projects load separately and can be retried alone; a search expands projects; a rename updates the tabs", async () => {
    let isDown = true
    const documents = [
      writingDocument("回复", { project_id: "own" }),
      writingDocument("Talk", { project_id: "shared", doc_type: "deck" })
    ]
    const { execute, onOpen, onRenamed } = await openHome({
      writing: { projects: projects(), documents },
      // Undefined lets the request through to the usual answer, so only the shared project fails,
      // and only while `isDown` is true.
      intercept: ({ projectID }) => (isDown && projectID === "shared" ? REFUSED : undefined)
    })
    await expect.element(page.getByText("无法加载部分共享项目的文档。")).toBeVisible()
    isDown = false
    // Forgets the calls of the first load, so the check below sees the retry alone: one request,
    // for the shared project.
    execute.mockClear()
    await button("重试").click()
    await page.getByRole("searchbox").fill("talk")
    // The search ignores case and shows the matching document below its project, without a click
    // to expand it.
    await expect.poll(rows).toEqual(["组会", "Talk"])
    expect(execute.mock.calls).toEqual([[{ op: "documents", projectID: "shared" }]])
    // The user is only a viewer of the remaining project, so it offers neither options nor a
    // button for new documents.
    expect(page.getByRole("button", { name: /选项|新建 Word/ }).elements()).toEqual([])

    await page.getByRole("searchbox").clear()
    await page.getByRole("tab", { name: "Word" }).click()
    await page.getByText("返修材料").click()
    await expect.poll(rows).toEqual(["返修材料", "回复"])
    await choose("文档选项", "重命名")
    await field.fill("逐条回复")
    await button("保存").click()
    await button("新建 Word 文档").click()
    expect(onRenamed).toHaveBeenCalledWith({ kind: "word", id: "回复", title: "逐条回复" })
    await field.fill("附录")
    await button("创建").click()
    await expect.poll(() => onOpen.mock.calls).toEqual([[{ kind: "word", id: "new", title: "附录" }]])
    // The button belongs to the row of the expanded project, so the new document must carry that
    // project's ID.
    expect(execute).toHaveBeenCalledWith({ op: "createDocument", title: "附录", projectID: "own" })
  })

  test("recent documents are listed once, by their last visit, and a missing one is not reported as an error", async () => {
    const visit = (id: string, opened: number) => ({ kind: "word", id, opened }) as const
    const documents = [
      writingDocument("旧访问", { updated_at: "2026-03-01", project_id: "own" }),
      writingDocument("无时间", { updated_at: "2026-02-01" }),
      writingDocument("已删除", DELETED)
    ]
    // Answers for single documents, by ID. A missing permission and a missing document are passed
    // over in silence; only `出错` may raise the alert. IDs that aren't listed here get the usual
    // answer.
    const fetched: Record<string, DesktopResult<unknown>> = {
      未列出: ok({ document: writingDocument("未列出") }),
      无权限: { ok: false, code: "permission" },
      彻底删除: { ok: false, code: "missing" },
      出错: REFUSED
    }
    await openHome({
      writing: { projects: projects(), documents },
      visits: [
        visit("未列出", 9),
        visit("已删除", 8),
        visit("无权限", 7),
        visit("彻底删除", 7),
        visit("出错", 6),
        visit("旧访问", 5),
        visit("旧访问", 0),
        visit("无时间", 0)
      ],
      intercept: ({ documentID = "" }) => fetched[documentID]
    })
    await expect.element(alert).toBeVisible()
    // `无时间` was visited at 0, which counts as no time, so its update date ranks it first. `旧访问`
    // has a newer update date but a real visit at 5, which puts it behind the visit at 9. Its
    // second visit adds no card.
    expect(cards()).toEqual(["无时间", "未列出", "旧访问"])
    await page.getByRole("tab", { name: "LaTeX" }).click()
    // Another filter hides the error together with the cards that it belongs to.
    expect([cards(), alert.query()]).toEqual([[], null])

    await page.getByRole("tab", { name: "全部" }).click()
    // The retry finds the document, but as a deleted one, so the alert goes and no card takes its
    // place.
    fetched["出错"] = ok({ document: writingDocument("出错", DELETED) })
    await button("重试").click()
    await expect.element(alert).not.toBeInTheDocument()
    await page.getByRole("searchbox").fill("返修")
    // The search term is part of the project's name, not of the document's title.
    expect(cards()).toEqual(["旧访问"])
  })

  test("the trash lists deleted documents, and after a project is restored also the ones deleted from it before", async () => {
    const documents = [
      writingDocument("只是归档", { is_archived: true }),
      writingDocument("别人的", { ...DELETED, project_id: "shared" }),
      writingDocument("表", { project_id: "old", doc_type: "spreadsheet" }),
      writingDocument("更早删的", { ...DELETED, project_id: "old" })
    ]
    const trashed = [{ id: "old", name: "旧项目", deleted_at: "2026-02-01" }]
    const { execute } = await openHome({ writing: { projects: projects(), documents, trashed } })
    await choose("更多操作", "回收站")
    await expect.element(button("恢复项目")).toBeEnabled()
    // `更早删的` is left out while its project is in the trash itself, and the archived document was
    // never deleted.
    expect(trashRows()).toEqual(["旧项目", "别人的"])
    // The document belongs to a project in which the user is only a viewer.
    await expect.element(button("恢复文档")).toBeDisabled()
    await page.getByRole("dialog").getByRole("tab", { name: "Excel" }).click()
    // The project stays under this filter because it contains a spreadsheet.
    expect(trashRows()).toEqual(["旧项目"])

    await button("恢复项目").click()
    await page.getByRole("dialog").getByRole("tab", { name: "全部" }).click()
    // Several rows can have a button with the same label, so the row is found by its text first.
    await page.getByRole("listitem").filter({ hasText: "更早删的" }).getByRole("button").click()
    await expect.poll(trashRows).toEqual(["别人的"])
    expect(execute).toHaveBeenCalledWith({ op: "restoreDocument", documentID: "更早删的" })
  })
})
