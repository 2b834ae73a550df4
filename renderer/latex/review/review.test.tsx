/*
 * Tests the review of proposed LaTeX edits in a browser, from the service's raw list to the
 * decision, the lock, the compile and the focus. The larger tests mount a real editor and review
 * bar through `openReview`, over a scripted service whose batches shrink as edits are decided; the
 * smaller ones call the coordinator, the compile plan and the parsers directly. Special answers
 * and failures are often queued with one-time mocks, so their order relative to the calls matters.
 * Buttons and messages are found by their Simplified Chinese texts.
 */
import { EditorView } from "@codemirror/view"
import { mergeProps } from "solid-js"
import { describe, expect, onTestFinished, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { DesktopResult } from "#common/bridge/result.ts"
import type { EditSelection, PendingAction, PendingBatch, ReviewAction } from "#common/latex/records.ts"
import { keepKeyboardFocus } from "#renderer/kit/keyboard-focus.ts"
import { createState } from "#renderer/kit/state.ts"
import { LatexEditor } from "#renderer/latex/editor/host.tsx"
import type { LatexEditorCommands } from "#renderer/latex/editor/props.ts"
import { LatexReviewBar } from "#renderer/latex/review/bar.tsx"
import { createCompilePlan } from "#renderer/latex/review/compile-plan.ts"
import {
  createLatexReviewCoordinator,
  LatexReviewCoordinatorProvider,
  type ProjectTab,
  useLatexReviewCoordinator
} from "#renderer/latex/review/coordinator.ts"
import { createLatexReview, type LatexReview } from "#renderer/latex/review/latex-review-controller.ts"
import { latexPendingBatches, latexReviewResult, RELOCATE_AFTER_MS } from "#renderer/latex/review/records.ts"
import type { LatexBridge } from "#renderer/latex/source/props.ts"
import { createLatexStore } from "#renderer/latex/source/source-state.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { mount, mountValue } from "#renderer/test/platform.tsx"

/**
 * The first letter is one code point but takes two UTF-16 units. The positions in the proposals
 * below count code points, so the first 甲 is 1 to 2 there and 2 to 3 in the editor; the second is
 * 3 to 4 and 4 to 5.
 */
const FILES: Record<string, string> = { "main.tex": "𝑥甲 甲\n乙\n丙 丙", "two.tex": "丁" }

/**
 * Without `start` and `end` in `more`, a proposal can be placed only by its text, so a text that
 * occurs twice gives a conflict.
 */
const edit = (id: string, old_text: string, more: Partial<PendingAction> = {}): PendingAction => ({
  id,
  kind: "replace_latex_range",
  latex_file_path: "main.tex",
  old_text,
  new_text: "新",
  ...more
})
const creation = edit("new", "", { kind: "create_latex_file", latex_file_path: "附录.tex", content: "附录" })
const answer = <Value,>(value: Value) => ({ ok: true, value }) as const

/** Fakes a service that follows each decision and asks for a compile after every accepted edit. */
function scriptService(batches: PendingBatch[]) {
  // Each listing is a copy, so a later decision can't change a list that was already handed out,
  // and the review receives new objects on each load.
  const pending = vi.fn(async (): Promise<DesktopResult<unknown>> => answer({ batches: structuredClone(batches) }))
  const reviewEdits = vi.fn(
    async (_: string, selection: EditSelection, decision: ReviewAction): Promise<DesktopResult<unknown>> => {
      const ids = "editIDs" in selection ? selection.editIDs : []
      for (const batch of batches) batch.actions = batch.actions.filter(({ id = "" }) => !ids.includes(id))
      const compile = { compile_after_apply: true, compile_main_file: "thesis.tex" }
      return answer(decision === "accept" ? { accepted: ids, ...compile } : { rejected: ids })
    }
  )
  return { pending, reviewEdits }
}

async function openReview(batches: PendingBatch[]) {
  const service = scriptService(batches)
  const [given, update] = createState({ accountID: "user-1", active: true, deleting: false })
  const store = createLatexStore()
  const open = (path: string) => store.setState({ path, content: FILES[path] ?? "" })
  store.setState({ projectID: "P", project: { id: "P", title: "论文", engine: "xelatex" } })
  open("main.tex")
  // Replaced once `Tab` has the coordinator. `compileReviewed` calls it late, so each compile
  // records the lock at the moment it starts.
  let isLocked = () => false
  const compiles: { mainFile: string | undefined; whileLocked: boolean }[] = []
  const tab = {
    ...store,
    dirty: () => false,
    save: vi.fn(async () => true),
    applyReview: vi.fn(async () => true),
    openFile: async (path: string) => open(path),
    refreshFiles: async () => [],
    collaboration: () => undefined,
    compilation: { compileReviewed: async (mainFile?: string) => compiles.push({ mainFile, whileLocked: isLocked() }) }
  }
  let review!: LatexReview
  let editor: LatexEditorCommands | undefined

  function Tab() {
    const coordinator = useLatexReviewCoordinator()
    isLocked = () => coordinator.locked("P")
    const bridge = { latex: service } as unknown as LatexBridge
    // The function form keeps `reviewing` reactive; a plain object would fix the lock at its value
    // when the tab is created.
    const tabProps = mergeProps(given, () => ({ bridge, reviewing: isLocked() }))
    review = createLatexReview(tabProps, tab)
    return (
      <>
        <LatexEditor
          path={tab.state.path}
          label={tab.state.path}
          value={tab.state.content}
          reviewActions={review.currentActions()}
          reviewBusy={review.locked()}
          onInput={(content) => store.setState({ content })}
          onReview={(id, decision) => void review.review({ editIDs: [id] }, decision)}
          registerCommands={(commands) => (editor = commands)}
        />
        <LatexReviewBar review={review} onNoButtonLeft={() => editor?.focus()} />
      </>
    )
  }
  const tabs = [{ id: "tab", loading: false, dirty: false, failed: false, editor: tab }]
  await mount(() => (
    <LatexReviewCoordinatorProvider account={given.accountID} tabsOf={() => tabs}>
      <Tab />
    </LatexReviewCoordinatorProvider>
  ))
  // Without this wait, the first listing could use up an answer that a test queues for a later
  // one.
  await expect.poll(() => service.pending.mock.settledResults[0]?.type).toBe("fulfilled")
  const set = (change: Partial<typeof given>) => update((draft) => Object.assign(draft, change))
  return { review, service, tab, compiles, set, ids: () => review.actions().map(({ id }) => id) }
}

const button = (name: string) => page.getByRole("button", { name, exact: true })

test("a native batch that is decided in the editor compiles once, after its last decision", async () => {
  // 甲 and 丙 each occur twice. The position settles which 甲 is meant, while "c" has none and stays
  // in conflict, so it can only be rejected.
  const actions = [edit("a", "甲", { start: 1, end: 2 }), edit("b", "乙"), edit("c", "丙")]
  const { review, service, compiles, ids } = await openReview([{ batch_id: "native-1", actions }])
  const inWidget = (id: string, name: string) =>
    page.elementLocator(document.querySelector(`[data-review-id=${id}]`)!).getByRole("button", { name })
  await expect.poll(() => document.querySelectorAll("[data-review-id]").length).toBe(3)
  await expect.element(inWidget("c", "接受")).toBeDisabled()
  // Position 1 lies after the whole first letter. Read as a UTF-16 offset, it would fall between
  // the letter's two halves.
  expect(document.querySelector(".cm-line del")?.previousSibling?.textContent).toBe("𝑥")

  // One conflict refuses the whole set, so the service isn't asked at all.
  await button("全部接受").click()
  expect(page.getByRole("alert").element().textContent).toContain("无法定位原文")
  expect(service.reviewEdits).not.toHaveBeenCalled()

  // Each round first checks that the decisions so far have started no compile. The last decision
  // is a rejection, whose answer asks for none, so the compile at the end comes from the earlier
  // accepts.
  for (const [id, name] of Object.entries({ a: "接受", b: "接受", c: "拒绝" })) {
    expect(compiles).toEqual([])
    await inWidget(id, name).click()
    await expect.poll(() => ids().includes(id) || review.state.busy).toBe(false)
  }
  // `whileLocked` is false because the compile must start only after the coordinator has released
  // the project.
  expect(compiles).toEqual([{ mainFile: "thesis.tex", whileLocked: false }])
  await expect.element(page.getByRole("region", { name: "修改建议" })).not.toBeInTheDocument()
})

test("a proposal survives typing beside it, and one whose text was deleted doesn't move to another occurrence", async () => {
  // An insertion has no old text to look for, so its position and anchors must place it: code
  // point 5, before 乙, which is offset 6 in the editor.
  const insertion = { new_text: "新句。\n", start: 5, end: 5, anchor_before: "𝑥甲 甲\n", anchor_after: "乙\n丙 丙" }
  const twin = { start: 3, end: 4, anchor_before: "𝑥甲 ", anchor_after: "\n乙\n丙 丙" }
  const actions = [edit("line", "", insertion), edit("twin", "甲", twin)]
  const { review, service, tab } = await openReview([{ batch_id: "one", actions }])
  const conflicts = () =>
    review
      .actions()
      .filter(review.conflict)
      .map(({ id }) => id)
  const inText = (id: string) => document.querySelector(`[data-review-id=${id}]`)!
  await expect.poll(() => document.querySelectorAll("[data-review-id]").length).toBe(2)
  const view = EditorView.findFromDOM(document.querySelector<HTMLElement>(".cm-editor")!)!
  async function press(cursor: number, keys: string) {
    view.dispatch({ selection: { anchor: cursor } })
    view.focus()
    await userEvent.keyboard(keys)
    // Twice the time after which the proposals are located again.
    await new Promise((resolve) => setTimeout(resolve, 2 * RELOCATE_AFTER_MS))
  }

  // From offset 5, Backspace removes the second 甲 and Delete the line break. The first 甲 remains,
  // but "twin" must not move there; "line" is still found although the line break in its anchor is
  // gone.
  await press(5, "{Backspace}{Delete}")
  expect([tab.state.content, conflicts()]).toEqual(["𝑥甲 乙\n丙 丙", ["twin"]])
  expect(inText("twin").hasAttribute("data-conflict")).toBe(true)
  // One undo restores both deletions, and "twin" is located again.
  await userEvent.keyboard("{ControlOrMeta>}z{/ControlOrMeta}")
  await expect.poll(conflicts).toEqual([])

  // Offset 6 is exactly where "line" inserts. Its widget must stay in front of the typed letters,
  // so the new sentence would come before "ab乙".
  await press(6, "ab")
  expect(tab.state.content).toBe("𝑥甲 甲\nab乙\n丙 丙")
  expect([conflicts(), document.querySelectorAll("[data-conflict]").length]).toEqual([[], 0])
  expect(inText("line").nextSibling?.textContent).toContain("ab乙")
  await button("全部接受").click()
  await expect.poll(() => service.reviewEdits.mock.calls.length).toBe(1)
})

test.each(["修改建议", "main.tex"])(
  "by keyboard in %s, the focus moves from decision to decision, and finally into the text",
  async (place) => {
    const actions = ["甲 甲", "乙", "丙 丙"].map((text) => edit(text, text))
    const { service, ids } = await openReview([{ batch_id: "one", actions }])
    const decide = service.reviewEdits.getMockImplementation()!
    // The browser takes the focus from a disabled button only with the next frame.
    service.reviewEdits.mockImplementation(async (...decision) => {
      await expect.poll(() => document.activeElement).toBe(document.body)
      return decide(...decision)
    })
    button("3 条修改建议").element().focus()
    await userEvent.keyboard("{Enter}")
    // A locator is looked up again at each use, so after a decision `first` is the button of the
    // next proposal.
    const first = page.getByLabelText(place, { exact: true }).getByRole("button", { name: "接受", exact: true }).first()
    first.element().focus()
    for (const left of [["乙", "丙 丙"], ["丙 丙"]]) {
      await userEvent.keyboard("{Enter}")
      await expect.poll(ids).toEqual(left)
      await expect.element(first).toHaveFocus()
    }
    await userEvent.keyboard("{Enter}")
    await expect.element(page.getByRole("textbox", { name: "main.tex" })).toHaveFocus()
  }
)

test("the focus returns to the next decision, even if it was elsewhere while the new list was loading", async () => {
  const { service, ids } = await openReview([{ batch_id: "one", actions: [edit("甲", "甲 甲"), edit("乙", "乙")] }])
  await button("2 条修改建议").click()
  keepKeyboardFocus(document.body)
  const list = service.pending.getMockImplementation()!
  // Holds back the new list until the focus is on a proposal itself and not on its button, so the
  // later return to a button is really tested.
  service.pending.mockImplementation(async () => {
    await expect.poll(() => document.activeElement?.matches('[data-slot="review-proposal"]')).toBe(true)
    return list()
  })
  const last = page.getByRole("listitem").getByRole("button", { name: "接受", exact: true }).last()
  last.element().focus()
  await userEvent.keyboard("{Enter}")
  await expect.poll(ids).toEqual(["甲"])
  await expect.element(last).toHaveFocus()
})

test("stepping opens each proposal's file, previews a new file and wraps around; accepting it opens the file", async () => {
  const actions = [edit("a", "乙"), edit("b", "丁", { latex_file_path: "two.tex" }), creation]
  const { review, tab } = await openReview([{ batch_id: "one", actions }])
  const stops = []
  for (const direction of [-1, 1, 1, 1] as const) {
    await review.move(direction)
    stops.push([review.state.focusID, tab.state.path, review.preview()?.newText])
  }
  // A new file has nothing to open yet, so the tab keeps the file it had: main.tex the first time,
  // two.tex the second.
  expect(stops).toEqual([
    ["new", "main.tex", "附录"],
    ["a", "main.tex", undefined],
    ["b", "two.tex", undefined],
    ["new", "two.tex", "附录"]
  ])
  await page.getByRole("region", { name: "修改建议" }).getByRole("button", { name: "接受", exact: true }).click()
  await expect.poll(() => [tab.state.path, review.preview()]).toEqual(["附录.tex", undefined])
})

test("each way in which a decision can fail shows its own error", async () => {
  // Only the last two cases let the scripted service carry out the decision and remove an edit.
  // With three edits, at least one is left at the end.
  const actions = ["a", "b", "c"].map((id) => edit(id, "乙"))
  const { review, service, tab } = await openReview([{ batch_id: "one", actions }])
  // Returns a function, so that an answer is queued only when its case begins. Queued while the
  // table is built, the answers would come before the rejection in the fourth case.
  const answers = (value: DesktopResult<unknown>) => () => service.reviewEdits.mockResolvedValueOnce(value)
  // A full disk is a known failure, while a timeout or a lost call leaves open whether the
  // decision was recorded, and the user is told so. Stale reasons are joined, skipping an entry
  // without one; for the service's error "x" a general text is expected.
  const cases: [spoil: () => unknown, told: string][] = [
    [() => tab.save.mockResolvedValueOnce(false), "有内容未能保存"],
    [answers({ ok: false, code: "disk-full" }), "磁盘空间不足"],
    [answers({ ok: false, code: "timeout" }), "无法确认"],
    [() => service.reviewEdits.mockRejectedValueOnce(new Error("gone")), "无法确认"],
    [answers(answer({ stale: [{ reason: "重叠" }, {}, { reason: "已删除" }] })), "未能处理：重叠；已删除"],
    [answers(answer({ errors: ["x"] })), "已在别处处理"],
    [answers(answer({})), "还没有显示最新结果"],
    [() => tab.applyReview.mockRejectedValueOnce(new Error("no list")), "还没有显示最新结果"],
    [() => service.pending.mockResolvedValueOnce({ ok: false, code: "network" }), "还没有显示最新结果"]
  ]
  for (const [spoil, told] of cases) {
    spoil()
    await review.review({ editIDs: [review.actions()[0]?.id ?? ""] }, "accept")
    expect(review.state.error).toContain(told)
    expect(review.locked()).toBe(false)
  }
  await button("重新加载").click()
  await expect.element(page.getByRole("alert")).not.toBeInTheDocument()
})

test("a decision wins over a list that is still loading, and hiding the tab causes no error", async () => {
  const { review, service, set, ids } = await openReview([{ batch_id: "one", actions: [edit("a", "乙")] }])
  const old = await service.pending()
  const late = Promise.withResolvers<DesktopResult<unknown>>()
  service.pending.mockReturnValueOnce(late.promise)
  const listed = review.refresh()
  const decided = review.reviewAll("reject")
  set({ active: false })
  await decided
  // The old list arrives after the decision. If it were taken over, "a" would come back.
  late.resolve(old)
  await listed
  expect([ids(), review.state.error]).toEqual([[], ""])
})

test("the answer to a decision is ignored after a change of account", async () => {
  const { review, service, tab, compiles, set } = await openReview([{ batch_id: "one", actions: [edit("a", "乙")] }])
  // The account changes while the service is working. The answer holds an accepted edit, a compile
  // request and an error, so that using it would show in the expectation below.
  service.reviewEdits.mockImplementationOnce(async () => {
    set({ accountID: "user-2" })
    return answer({ accepted: ["a"], compile_after_apply: true, errors: ["x"] })
  })
  await review.reviewAll("accept")
  expect([review.locked(), review.state.error, compiles, tab.applyReview.mock.calls]).toEqual([false, "", [], []])
})

test("the list reloads on events of its project, and polls only while it is visible and not empty", async () => {
  const batches: PendingBatch[] = []
  const { review, service, set, ids } = await openReview(batches)
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] })
  onTestFinished(() => void vi.useRealTimers())
  async function listingsWithin(ms: number) {
    service.pending.mockClear()
    await vi.advanceTimersByTimeAsync(ms)
    return service.pending.mock.calls.length
  }
  sendEvent("quorvel:tool-result", { module: "latex", title: "", projectID: "other" })
  sendEvent("quorvel:tool-end", { module: "writing" })
  expect(await listingsWithin(9000)).toBe(0)

  batches.push({ batch_id: "one", actions: [edit("a", "乙")] })
  sendEvent("quorvel:tool-result", { module: "latex", title: "", projectID: "P" })
  sendEvent("quorvel:tool-end", { module: "latex" })
  expect([await listingsWithin(100), ids()]).toEqual([1, ["a"]])
  const [shown] = review.actions()
  expect(await listingsWithin(9000)).toBe(2)
  // The polled lists hold new copies of the proposal, but the review keeps the object it already
  // shows when nothing has changed.
  expect(review.actions()[0]).toBe(shown)
  set({ active: false })
  expect(await listingsWithin(9000)).toBe(0)
})

describe("the coordinator", () => {
  const idle = { id: "idle", loading: false, dirty: false, failed: false, editor: undefined }
  const coordinate = async (tabs: ProjectTab[]) =>
    (await mountValue(() => createLatexReviewCoordinator({ account: "user-1", tabsOf: () => tabs }))).value

  test("locks the project from the first save until the last tab has the outcome", async () => {
    const steps: string[] = []
    // Notes the lock at each call. `push` returns the new length, so the result is true and a save
    // counts as successful. `coordinator` is declared further down, which works because the steps
    // run later.
    const step = (name: string) => async () => steps.push(`${name} ${coordinator.locked("P")}`) > 0
    const tabs = ["1", "2"].map((id) => ({
      ...idle,
      id,
      editor: { dirty: () => false, save: step(`save ${id}`), applyReview: step(`apply ${id}`) }
    }))
    const coordinator = await coordinate([idle, ...tabs])
    const work = async () => answer(await step("decide")())
    // Both calls start before either ends. The second finds the project locked and returns without
    // running its work, so "decide" appears once.
    const [first, second] = await Promise.all([
      coordinator.run("P", "accept", work),
      coordinator.run("P", "reject", work)
    ])
    expect([first.ok, second, coordinator.locked("P")]).toEqual([true, { ok: false, code: "locked" }, false])
    expect(steps).toEqual(["save 1 true", "save 2 true", "decide true", "apply 1 true", "apply 2 true"])
  })

  // In the third case `save` reports success but the text is still unsaved, so the result of
  // `save` alone isn't enough to accept.
  test.each<[string, Partial<ProjectTab>]>([
    ["is loading", { loading: true }],
    ["has failed", { failed: true }],
    ["has unsaved text after saving", { editor: { dirty: () => true, save: async () => true } }],
    ["is not ready", { editor: { dirty: () => false, save: async () => true, prepareReview: async () => false } }]
  ])("a tab that %s prevents accepting, but not rejecting", async (_, tab) => {
    const coordinator = await coordinate([{ ...idle, ...tab }])
    const work = vi.fn(async () => answer({}))
    expect(await coordinator.run("P", "accept", work)).toEqual({ ok: false, code: "locked" })
    expect((await coordinator.run("P", "reject", work)).ok).toBe(true)
    expect(work).toHaveBeenCalledOnce()
  })
})

test("a compile is planned once per set of edits, and for a native batch only after its last decision", () => {
  const after = createCompilePlan()
  const asked = (...accepted: string[]) => ({ accepted, compileAfterApply: true, compileMainFile: "m.tex" })
  const plain = [{ batchID: "b" }]
  const native = [{ batchID: "native-1" }]
  const other = [{ batchID: "native-2" }]
  const compile = { mainFile: "m.tex" }
  expect([after(plain, asked("1", "2"), []), after(plain, asked("2", "1"), [])]).toEqual([compile, undefined])
  // For "native-1" the remaining list is unknown, so the compile is put off. "native-2" is
  // finished, but nothing in it was accepted.
  expect([after(native, asked("3"), undefined), after(other, asked(), [])]).toEqual([undefined, undefined])
  // This decision covers both batches and leaves only "native-2" open, so "native-1" is finished
  // and its compile is due.
  expect(after([...other, ...native], asked("4"), other)).toEqual(compile)
})

test("the proposals of a batch are sorted by their position in the text", () => {
  // The new file has no start and gets -1, yet it comes last, because its path is first named
  // after main.tex.
  const actions = [edit("c", "丙", { start: 9 }), { ...creation, id: "n" }, edit("a", "甲", { start: 1 })]
  const [batch] = latexPendingBatches({ batches: [{ batch_id: "1", actions }] })
  expect(batch?.actions.map(({ id }) => id)).toEqual(["a", "c", "n"])
})

test("malformed, repeated and decided entries are removed from the service's answers", () => {
  // In order: not a record, an ID already used in batch 1, no ID, already applied, and an unknown
  // kind. With the stale "z", batch 2 has no action left and disappears.
  const dropped = [null, edit("a", ""), edit("", ""), edit("x", "", { applied: true }), edit("y", "", { kind: "move" })]
  const batches = latexPendingBatches({
    batches: [
      { batch_id: "1", rationale: "润色", actions: [edit("a", "甲"), { ...creation, id: null, pending_edit_id: "p" }] },
      { batch_id: "2", actions: [...dropped, edit("z", "", { status: "stale" })] }
    ]
  })
  // The first action has no start of its own and takes its batch's rationale; the second has its
  // ID from `pending_edit_id`, because `id` is null.
  const actions = [
    { id: "a", batchID: "1", start: -1, oldText: "甲", rationale: "润色" },
    { id: "p", newText: "附录" }
  ]
  expect(batches).toMatchObject([{ id: "1", actions }])
  expect(latexPendingBatches("none")).toEqual([])

  const file = { path: "a.tex", content: "", version: 2, collab: "applied" }
  const files = [file, { ...file, version: 0 }, { ...file, content: null }]
  const outcome = latexReviewResult({ accepted: ["a", 1], files, compile_after_apply: "true" })
  expect(outcome).toMatchObject({ accepted: ["a"], rejected: [], files: [file], compileAfterApply: false })
})
