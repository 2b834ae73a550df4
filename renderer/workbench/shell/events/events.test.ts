/*
 * Drives the shell's event handlers from outside. Each test mounts a shell with a partly faked
 * bridge, shows a conversation, dispatches window events, then checks the shell's state, its tabs
 * or the calls that reached the fakes. Handlers compare an event's session with the visible
 * conversation, so `inSession` has to finish before the first event is sent. Where nothing is
 * supposed to happen after an asynchronous step, the tests wait a moment before they check. The
 * expected messages are the Chinese texts, so a new wording there needs a change here.
 */
import { expect, onTestFinished, test, vi } from "vitest"
import type { InterjectionAnswer } from "#common/bridge/views.ts"
import type { LatexJobStatus } from "#common/latex/records.ts"
import { registerConversationRecorder, submitConversationInput } from "#renderer/platform/event/conversation.ts"
import type { ToolResultEvent } from "#renderer/platform/event/tool.ts"
import { answerRequests, sendEvent, sendRequest } from "#renderer/platform/event/window.ts"
import { SessionDocumentRegistry } from "#renderer/session/documents/registry.ts"
import { createTabsHost, mountShell, ok } from "#renderer/test/shell.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"

/**
 * A single item without fields is enough to give the knowledge panel something to show.
 */
const summary = { fields: [], items: ["热岛效应"] }
/**
 * Every result gets this title, which the compile test later finds in `running()`.
 */
const result = (event: Omit<ToolResultEvent, "title">) => sendEvent("quorvel:tool-result", { title: "结果", ...event })

/**
 * Shows conversation "a" before it returns. `groups` replaces single parts of the bridge, and a
 * test gets `show` back to switch conversations.
 */
async function inSession(groups?: Partial<ShellBridge>) {
  const mounted = await mountShell(groups)
  await mounted.show("a")
  return mounted
}

/**
 * The status "running" together with a run id makes the shell treat the roundtable as running. "c"
 * is the id that messages are then sent to. Without an `operationID`, every report counts as the
 * page's first.
 */
function beginRoundtable(path = "/scholar/roundtable", operationID?: string) {
  const location = { id: "chat", path } as const
  const preview = { conversation_id: "c", status: "running", run_id: "r" }
  sendEvent("quorvel:scholar-open", { location, sessionID: "a", operationID, topic: "碳汇", preview })
}

test("a result for another conversation, or of a call whose panel was closed, only links its document", async () => {
  const { shell } = await inSession()
  result({ module: "writing", sessionID: "b", documentID: "d", generated: true, docType: "deck" })
  expect(SessionDocumentRegistry.sessionDocuments("b")).toEqual([
    { module: "writing", id: "d", generated: true, docType: "deck" }
  ])
  expect(shell.state.panel).toBeNull()

  // The call names no session. Its `operationID` is what connects the later result with the panel
  // that the user closed.
  const call = { module: "writing", operationID: "op", documentID: "e" } as const
  sendEvent("quorvel:tool-progress", { ...call, title: "撰写", status: "running", steps: ["列提纲"] })
  expect([shell.state.panel, shell.running()?.steps]).toEqual(["writing", ["列提纲"]])
  shell.closePanel()
  result(call)
  expect(shell.state.panel).toBeNull()

  // Choosing another panel ends the effect of closing, so the same result that was ignored above
  // now opens its document. The steps from the earlier progress event remain although nothing is
  // running any more.
  shell.select("code")
  result(call)
  expect(shell.state).toMatchObject({ panel: "writing", writingDocumentID: "e", writingRevision: 1 })
  expect([shell.state.activity?.steps, shell.running()]).toEqual([["列提纲"], null])
})

test("if documents can be tabs, a result refreshes the document's tab", async () => {
  const workspaceTabs = createTabsHost()
  const { shell } = await inSession({ workspaceTabs })
  // With a tabs host the document lives in a tab, which is refreshed exactly once, and
  // `writingDocumentID` stays empty.
  result({ module: "writing", documentID: "d" })
  expect(shell.workspace.activeTab()).toMatchObject({ targetID: "d", revision: expect.any(Number) })
  expect([workspaceTabs.refresh.mock.calls, shell.state.writingDocumentID]).toEqual([
    [[shell.workspace.state.activeID]],
    ""
  ])
})

test("a result of the knowledge base opens its panel only if there is something to show", async () => {
  const { shell } = await inSession()
  // Without a summary the panel stays closed. The second result differs only in having one.
  result({ module: "knowledge" })
  expect(shell.state.panel).toBeNull()
  result({ module: "knowledge", summary })
  expect(shell.state).toMatchObject({ panel: "knowledge", utilityTabs: ["knowledge"], panelDetail: { summary } })
})

test("a compile without a visible tab counts as running until it ends, even while another conversation is shown", async () => {
  // The fake `status` reads this variable at each call, so assigning "success" below ends the job
  // while "b" is shown.
  let status: LatexJobStatus = "compiling"
  const latex = {
    select: async () => ok(null),
    compile: async () => ok({}),
    cancelCompile: async () => ok({ status: "cancelled" }),
    log: async () => ok(""),
    status: async () => ok([{ id: "j", status }])
  }
  const { shell, show } = await inSession({ latex })
  result({ module: "latex", projectID: "p" })
  // Closes the tab that the first result opened, so the job below has to be tracked without one.
  await shell.workspace.close(shell.workspace.state.activeID)
  result({ module: "latex", projectID: "p", jobID: "j", submitted: true })
  expect([shell.workspace.visibleTabs(), shell.running()?.title]).toEqual([[], "结果"])
  await show("b")
  status = "success"
  await show("a")
  // Polled because the shell learns the job's new status from an asynchronous request.
  await expect.poll(shell.running).toBeNull()
})

test("LaTeX tools open a new project and its first edited file, and later only switch files when they navigate", async () => {
  const { shell } = await inSession()
  // Each row holds project, intent, path and the active tab expected afterwards. The first edit
  // moves "p" from main.tex to its file, but the second edit and the repeated create leave that
  // file in place. An edit in "q" doesn't take the view away from "p"; only "navigate" does.
  const steps = [
    ["p", "create", "main.tex", "p main.tex"],
    ["p", "edit", "引言.tex", "p 引言.tex"],
    ["p", "edit", "方法.tex", "p 引言.tex"],
    ["p", "create", "main.tex", "p 引言.tex"],
    ["q", "edit", "附录.tex", "p 引言.tex"],
    ["q", "navigate", "图表.tex", "q 图表.tex"]
  ] as const
  // The rows build on each other, so their order matters. The tab is read directly after each
  // event, which requires the shell to handle results synchronously.
  const shown = steps.map(([projectID, workspaceIntent, path]) => {
    result({ module: "latex", projectID, workspaceIntent, path })
    return `${shell.workspace.activeTab()?.targetID} ${shell.workspace.activeTab()?.targetPath}`
  })
  expect(shown).toEqual(steps.map((step) => step[3]))

  // The second job brings no page, and page 3 of the first must not be carried over to it.
  result({ module: "latex", projectID: "q", jobID: "j", pdfPage: 3 })
  result({ module: "latex", projectID: "q", jobID: "k" })
  expect([shell.workspace.activeTab()?.jobID, shell.workspace.activeTab()?.pdfPage]).toEqual(["k", undefined])
})

test.for([
  { module: "latex", projectID: "made-up" },
  { module: "writing", documentID: "made-up" }
] as const)("an invented id creates neither a tab nor a link ($module)", async (target) => {
  // The tabs host lets writing documents become tabs too, so one check covers both modules.
  const { shell } = await inSession({ workspaceTabs: createTabsHost() })
  // The empty `steps` make the difference to the next test: the id comes from the call alone, and
  // no service has confirmed it. The call then ends without a result.
  sendEvent("quorvel:tool-progress", { ...target, sessionID: "a", title: "修改", steps: [], status: "running" })
  sendEvent("quorvel:tool-end", { module: target.module })
  expect([shell.workspace.visibleTabs(), SessionDocumentRegistry.sessionDocuments("a")]).toEqual([[], []])
})

test.for([
  { module: "latex", projectID: "accepted" },
  { module: "writing", documentID: "accepted" }
] as const)(
  "a document opens with the first step that its service reports, and stays closed after that ($module)",
  async (target) => {
    const { shell } = await inSession({ workspaceTabs: createTabsHost() })
    // Each report carries the whole list of steps so far, as the second call below does.
    const report = (...steps: string[]) =>
      sendEvent("quorvel:tool-progress", { ...target, sessionID: "a", title: "修改", steps, status: "running" })
    report("列提纲")
    expect([shell.state.panel, shell.workspace.activeTab()?.targetID]).toEqual([target.module, "accepted"])
    expect(SessionDocumentRegistry.sessionDocuments("a")).toMatchObject([{ module: target.module, id: "accepted" }])

    // Closing the tab has to outlast further progress of the same call.
    await shell.workspace.close(shell.workspace.state.activeID)
    report("列提纲", "写引言")
    expect(shell.workspace.visibleTabs()).toEqual([])
  }
)

test("the browser opens after a claim only if its conversation is still visible", async () => {
  // Holds the first claim open until the user has moved to "b".
  const late = Promise.withResolvers<boolean>()
  const claim = vi.fn(async (id: string) => (id === "late" ? late.promise : true))
  const { shell, show } = await inSession({ browser: { claim, setDownloadPath: async () => {} } })
  sendEvent("quorvel:browser-request", { id: "late", sessionID: "a" })
  await show("b")
  // "foreign" belongs to "a" while "b" is visible, so it must not even be claimed. That is why the
  // list of calls below contains only "late".
  sendEvent("quorvel:browser-request", { id: "foreign", sessionID: "a" })
  late.resolve(true)
  // Gives the continuation after the claim time to run; otherwise the check would pass before the
  // panel had a chance to open.
  await new Promise(requestAnimationFrame)
  expect([shell.state.panel, claim.mock.calls]).toEqual([null, [["late"]]])
  sendEvent("quorvel:browser-request", { id: "now", sessionID: "b" })
  await expect.poll(() => shell.state.panel).toBe("browser")
})

test("the agent's browser stays in the window that claimed the first request", async () => {
  // Maps each request to the window that claimed it first. `??=` keeps the first entry, so a later
  // claim by the other window returns false.
  const takers: Record<string, string> = {}
  // Delays the claim of one request by 100 ms. "second" is slow for "open" and loses it. For
  // "fill" it would be the faster one, and loses only because a refused window waits 500 ms before
  // its next claim.
  const claimOf = (window: string, slowID: string) => async (id: string) => {
    if (id === slowID) await new Promise((resolve) => setTimeout(resolve, 100))
    return (takers[id] ??= window) === window
  }
  // Both shells receive the same window events and so act as two windows.
  for (const claim of [claimOf("first", "fill"), claimOf("second", "open")])
    await inSession({ browser: { claim, setDownloadPath: async () => {} } })
  for (const id of ["open", "fill"]) {
    sendEvent("quorvel:browser-request", { id, sessionID: "a" })
    // Longer than the 100 ms delay, so the refusal of "open" is known before "fill" is sent.
    await new Promise((resolve) => setTimeout(resolve, 200))
  }
  expect(takers).toEqual({ open: "first", fill: "first" })
})

test("a roundtable accepts one message at a time, and notes its status in the conversation", async () => {
  // Stays open so that the first message is still being sent when the second one is tried.
  const answer = Promise.withResolvers<InterjectionAnswer>()
  const scholarInterject = vi.fn(() => answer.promise)
  const scholarPreview = vi.fn(async () => {})
  const { shell } = await inSession({ scholarInterject, scholarPreview })
  const record = vi.fn(async (_note: string) => {})
  const say = (text: string, hasAttachments = false) =>
    submitConversationInput({ sessionID: "a", text, hasAttachments, record })
  // This path isn't a valid page, so the event is dropped before the roundtable counts as running.
  // `undefined` means that nobody took the message.
  beginRoundtable("/admin")
  expect([shell.state.panel, say("请问")]).toEqual([null, undefined])

  beginRoundtable()
  expect(scholarPreview).toHaveBeenCalledWith(expect.objectContaining({ topic: "碳汇", path: "/scholar/roundtable" }))
  await expect(say("请问", true)).rejects.toThrow("会议插话暂仅支持文字")
  // One character above the limit of 2000. Neither this message nor the one with an attachment
  // leaves a note, as the two recorded notes below show.
  await expect(say("问".repeat(2001))).rejects.toThrow("圆桌插话需要 1–2000 个字符")
  // Not awaited on purpose: the next message has to meet one that is still on its way.
  const sent = say("请问")
  await expect(say("还有")).rejects.toThrow("上一条插话仍在发送，请稍候")
  // Not accepted but queued still counts as delivered, so the input resolves to true.
  answer.resolve({ accepted: false, queued: true })
  expect(await sent).toBe(true)
  expect(record.mock.calls.flat()).toEqual(["圆桌插话 · 发送中", "圆桌插话 · 已排队，等待讨论处理"])
  expect(scholarInterject).toHaveBeenCalledExactlyOnceWith("c", "请问", expect.any(String))

  // Neither accepted nor queued means refused. The note is updated first, then the call rejects so
  // that the text isn't lost.
  scholarInterject.mockResolvedValueOnce({ accepted: false, queued: false })
  await expect(say("太晚了")).rejects.toThrow("未接收，讨论可能已结束")
  expect(record).toHaveBeenLastCalledWith("圆桌插话 · 未接收，讨论可能已结束")
})

test("a running roundtable opens its page only once", async () => {
  const scholarPreview = vi.fn(async () => {})
  const { shell } = await inSession({ scholarPreview })
  beginRoundtable("/scholar/roundtable", "op")
  expect(shell.state).toMatchObject({ panel: "question", scholarPath: "/scholar/roundtable" })
  // The second report must not pull the user back from "files". The preview is still passed on
  // both times, because it carries the roundtable's current state.
  shell.openPanel("files")
  beginRoundtable("/scholar/roundtable", "op")
  expect([shell.state.panel, scholarPreview.mock.calls.length]).toEqual(["files", 2])
})

test("the panel's field needs the conversation that started the roundtable, and reports errors", async () => {
  const { shell } = await inSession({ scholarInterject: () => Promise.reject(new Error("offline")) })
  const say = () => sendRequest("quorvel:scholar-interject", { text: "请问" })
  const record = vi.fn(async () => {})
  beginRoundtable()
  // The roundtable began in "a", so a recorder of "b" can't take the note.
  const removeOld = registerConversationRecorder({ sessionID: "b", create: () => record })
  await expect(say()).rejects.toThrow("请先切回召开本场圆桌的主会话")

  // The new recorder arrives before the old one is removed. The late removal must not clear the
  // recorder of "a".
  onTestFinished(registerConversationRecorder({ sessionID: "a", create: () => record }))
  removeOld()
  // The "sending" note succeeds, the send itself fails, and so does the note's update. `say` still
  // resolves, because the message may have arrived, and the status joins both texts.
  record.mockResolvedValueOnce().mockRejectedValueOnce(new Error("offline"))
  await say()
  expect(shell.state.scholarInterjectionStatus).toBe("发送结果未确认，请核对会议记录；未自动重试；聊天记录状态更新失败")
})

test("a writing page learns whether its request was sent", async () => {
  const workspaceTabs = createTabsHost()
  await inSession({ workspaceTabs })
  // The first action succeeds only if the shell has added the visible session's id to the request.
  // The second one fails, which the page has to learn as false.
  onTestFinished(
    answerRequests("quorvel:word-input", ({ action, sessionID }) =>
      action === "润色" ? Promise.resolve(sessionID === "a") : Promise.reject(new Error("busy"))
    )
  )
  const context = { documentID: "d", blocks: [], selection: "摘要" }
  // Calls the listener that the shell gave to `subscribe`. The action doubles as the request id,
  // so the answers can be compared as an object.
  for (const action of ["润色", "翻译"])
    workspaceTabs.subscribe.mock.lastCall?.[0]({
      tabID: "t",
      selectionInput: { requestID: action, input: { action, context } }
    })
  await expect
    .poll(() => Object.fromEntries(workspaceTabs.completeSelection.mock.calls))
    .toEqual({ 润色: true, 翻译: false })
})

test.each([
  { status: "completed", reloads: 2 },
  { status: "failed", reloads: 1 }
])("a review is polled, despite a failed request, until it is $status", async ({ status, reloads }) => {
  const task = vi.fn(async () => ok({ status, current_step: "结束" }))
  const navigate = vi.fn(async () => {})
  const { shell } = await inSession({ review: { task }, navigate })
  // Installed only after mounting, which therefore still runs on real timers.
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // The polls at 0, 5 and 10 seconds get an error, "running" and the final status. The page
  // reloads once at the start, and again only for "completed".
  task
    .mockRejectedValueOnce(new Error("offline"))
    .mockResolvedValueOnce(ok({ status: "running", current_step: "查重" }))

  result({ module: "review", projectID: "r", taskID: "t", reviewMonitor: true, submitted: true })
  await vi.advanceTimersByTimeAsync(5000)
  expect(shell.running()).toMatchObject({ status: "running", steps: ["查重"] })
  // Leaves room for about a dozen more polls, so a count of three proves that polling has ended.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([shell.running(), task.mock.calls.length, navigate.mock.calls.length]).toEqual([null, 3, reloads])
})

test("a review's late answer has no effect on another conversation", async () => {
  const late = Promise.withResolvers<ReturnType<typeof ok<object>>>()
  const { shell, show } = await inSession({ review: { task: () => late.promise } })
  result({ module: "review", projectID: "r", taskID: "t", reviewMonitor: true, submitted: true })
  // The poll for "a" is still open here. If its answer were used, it would turn the activity of
  // "b" from "submitted" into "done".
  await show("b")
  result({ module: "review", projectID: "s", submitted: true })
  late.resolve(ok({ status: "completed" }))
  await new Promise(requestAnimationFrame)
  expect(shell.state.activity?.status).toBe("submitted")
})
