import { createRoot, createSignal } from "solid-js"
import { expect, onTestFinished, test } from "vitest"
import { interjectionPart } from "#common/phrases/interjection.ts"
import type { Message, Part, StoredError } from "#common/records/message.ts"
import type { SessionStatus, SetBack } from "#common/records/session.ts"
import { createState } from "#renderer/kit/state.ts"
import { emptySessionData } from "#renderer/sync/session/data.ts"
import { answer, textPart, userMessage } from "#renderer/test/records.ts"
import { reasoningHeading } from "#renderer/timeline/model/heading.ts"
import { createTimelineProjection } from "#renderer/timeline/model/projection.ts"
import { messagesBeforeRevert } from "#renderer/timeline/model/turns.ts"

interface Case {
  messages: Message[]
  parts?: Part[]
  status?: SessionStatus["type"]
  reasoning?: boolean
  revert?: string
  setBack?: SetBack[]
}

function project({ messages, parts = [], status = "idle", reasoning = true, revert, setBack = [] }: Case) {
  const [data, update] = createState(emptySessionData())
  update((draft) => {
    draft.message["s"] = structuredClone(messages)
    for (const part of parts) (draft.part[part.messageID] ??= []).push(structuredClone(part))
  })
  const [currentStatus, setStatus] = createSignal(status)
  const projection = createRoot((dispose) => {
    onTestFinished(dispose)
    return createTimelineProjection({
      messages: () => messagesBeforeRevert([...data.message["s"]!], revert),
      data: () => data,
      setBack: () => setBack,
      status: currentStatus,
      showReasoningSummaries: () => reasoning,
      inlineComments: () => true
    })
  })
  return { ...projection, update, setStatus }
}

function call(id: string, tool: string, running = false, error = ""): Part {
  const input = {}
  const time = { start: 1, end: 2 }
  const state = running ? { status: "running" as const, input, time } : { status: "error" as const, input, time, error }
  return { id, messageID: "a1", sessionID: "s", type: "tool", tool, callID: id, state }
}
function listOf(...states: string[]): Part {
  const input = { todos: states.map((status) => ({ content: "改", status })) }
  const time = { start: 1, end: 2 }
  const state = { status: "completed" as const, input, time, title: "", output: "", metadata: {} }
  return { id: "l", messageID: "a1", sessionID: "s", type: "tool", tool: "todowrite", callID: "l", state }
}
const refused = call("b", "bash", false, "The user rejected permission to use this specific tool call.")
const thought = (text: string): Part => ({ ...textPart("r", "a1", text), type: "reasoning", time: { start: 1 } })
const failed = (message: Message, name: "MessageAbortedError" | "UnknownError") => ({
  ...message,
  error: { name, data: { message: "x" } } satisfies StoredError
})
const diff = (file: string, additions = 1) => ({ file, additions, deletions: 0 })

const u1 = userMessage("u1", 1)
const a1 = answer("a1", 2, "u1")
const a2 = answer("a2", 3, "u1")
const u2 = userMessage("u2", 4)
const p1 = textPart("p1", "a1", "甲")
const p2 = textPart("p2", "a2", "乙")
const changed = { ...u1, summary: { diffs: [diff("a"), diff("b"), diff("a", 2)] } }
const compaction: Part = { id: "c", messageID: "u1", sessionID: "s", type: "compaction", auto: true }

test.each<[string, Case, string]>([
  ["no messages", { messages: [] }, ""],
  ["an answer listed before its question", { messages: [a1, u1], parts: [p1] }, "UserMessage AssistantPart"],
  ["an answer without a question", { messages: [a1], parts: [p1] }, ""],
  [
    "blank and ignored text",
    {
      messages: [u1, a1, a2],
      parts: [
        { ...p1, text: " \n" },
        { ...p2, ignored: true }
      ]
    },
    "UserMessage"
  ],
  [
    "a stop in the middle",
    { messages: [u1, failed(a1, "MessageAbortedError"), a2], parts: [p1, p2] },
    "UserMessage AssistantPart TurnDivider AssistantPart"
  ],
  [
    "a stopped compaction",
    { messages: [u1, failed(a1, "MessageAbortedError")], parts: [compaction, p1] },
    "UserMessage TurnDivider AssistantPart"
  ],
  ["a refused command", { messages: [u1, a1], parts: [refused] }, "UserMessage AssistantPart TurnDivider"],
  [
    "a refused command after which the agent went on",
    { messages: [u1, a1, a2], parts: [refused, p2] },
    "UserMessage AssistantPart AssistantPart"
  ],
  ["a failure while still busy", { messages: [u1, failed(a1, "UnknownError")], status: "busy" }, "UserMessage Error"],
  ["a failure that a later step outlived", { messages: [u1, failed(a1, "UnknownError"), a2] }, "UserMessage"],
  [
    "an answer that was cut off",
    { messages: [u1, { ...a1, finish: "length" }], parts: [p1] },
    "UserMessage AssistantPart Error"
  ],
  [
    "an end without a word",
    { messages: [u1, { ...a1, finish: "stop" }], parts: [thought("嗯")] },
    "UserMessage AssistantPart Error"
  ],
  [
    "an empty last step",
    { messages: [u1, a1, { ...a2, finish: "stop" }], parts: [p1] },
    "UserMessage AssistantPart Error"
  ],
  [
    "an empty last step after the task list was completed",
    { messages: [u1, a1, { ...a2, finish: "stop" }], parts: [p1, listOf("completed", "cancelled")] },
    "UserMessage AssistantPart AssistantPart"
  ],
  [
    "an empty last step with tasks left",
    { messages: [u1, a1, { ...a2, finish: "stop" }], parts: [p1, listOf("completed", "pending")] },
    "UserMessage AssistantPart AssistantPart Error"
  ],
  ["waiting for the first part", { messages: [u1, u2], status: "busy" }, "UserMessage TurnGap UserMessage Thinking"],
  ["the first part is there", { messages: [u1, a1], parts: [p1], status: "busy" }, "UserMessage AssistantPart"],
  [
    "hidden reasoning",
    { messages: [u1, a1], parts: [p1], status: "busy", reasoning: false },
    "UserMessage AssistantPart Thinking"
  ],
  [
    "a running tool",
    { messages: [u1, a1], parts: [call("t", "bash", true)], status: "busy", reasoning: false },
    "UserMessage AssistantPart"
  ],
  ["changes of a running turn", { messages: [changed], status: "retry" }, "UserMessage Retry"],
  [
    "changes of an earlier turn",
    { messages: [changed, u2], status: "retry" },
    "UserMessage DiffSummary TurnGap UserMessage Retry"
  ],
  [
    "a revert point",
    { messages: [u1, a1, u2], parts: [p1], revert: "u2", status: "retry" },
    "UserMessage AssistantPart Retry"
  ],
  ["a revert point that is not loaded", { messages: [u1, u2], revert: "u0" }, ""]
])("rows: %s", (_, given, kinds) => {
  expect(
    project(given)
      .rows()
      .map(({ kind }) => kind)
      .join(" ")
  ).toBe(kinds)
})

test("what was set back stands where its turn was, with space before the next one", () => {
  const setBack = [0, 2, 9].map((time) => ({ id: `m${time}`, time, folder: "", files: [] }))
  const { keys } = project({ messages: [u1, u2], setBack })
  expect(keys().join(" ")).toBe(
    "set-back:m0 turn-gap:u1 user-message:u1 set-back:m2 turn-gap:u2 user-message:u2 set-back:m9"
  )
})

test("what the user says to a roundtable stands before the answers that follow it, and leaves the turn running", () => {
  const remark = userMessage("u3", 2.5)
  const said = { ...textPart("p3", "u3", ""), ...interjectionPart("请问出处", "已接收") }
  const given: Case = { messages: [u1, a1, remark, a2], parts: [p1, said, p2], status: "busy" }
  const { keys, activeMessageID, turn } = project(given)
  expect(keys().join(" ")).toMatch(/^user-message:u1 .*p1 turn-gap:u3 user-message:u3 .*p2$/)
  expect([activeMessageID(), turn("u1")?.isWorking()]).toEqual(["u1", true])
})

test("a file that a turn has changed twice is listed once, with its last change", () => {
  expect(project({ messages: [changed] }).rows()[1]).toMatchObject({ diffs: [diff("b"), diff("a", 2)] })
})

test("the files that a compilation writes beside its PDF aren't listed as changed", () => {
  const names = "论文.aux 论文.bbl 论文.log 论文.pdf 论文.tex refs.bib 结果.out".split(" ")
  const compiled = { ...u1, summary: { diffs: names.map((name) => diff(name)) } }
  expect(project({ messages: [compiled] }).rows()[1]).toMatchObject({
    diffs: "论文.pdf 论文.tex refs.bib 结果.out".split(" ").map((name) => diff(name))
  })
})

test("streamed text gets a row with its first letter, and later deltas, turns and answers change no existing row", () => {
  const { rows, update, setStatus } = project({ messages: [u1, a1], parts: [{ ...p1, text: "" }], status: "busy" })
  update((draft) => (draft.part_text_accum_delta["p1"] = "你"))
  const before = rows()
  expect(before.map(({ kind }) => kind)).toEqual(["UserMessage", "AssistantPart"])
  update((draft) => (draft.part_text_accum_delta["p1"] = "你好"))
  setStatus("idle")
  expect(rows()).toBe(before)
  update((draft) => draft.message["s"]!.push({ ...u2 }))
  update((draft) => draft.message["s"]!.push(answer("a3", 5, "u2")))
  update((draft) => (draft.part["a3"] = [textPart("p3", "a3", "丙")]))
  expect(rows().map(({ kind }) => kind)).toEqual([
    "UserMessage",
    "AssistantPart",
    "TurnGap",
    "UserMessage",
    "AssistantPart"
  ])
  expect(rows()[1]).toBe(before[1])
})

test("the thinking row shows the heading of reasoning that is still streaming", () => {
  const { rows, update } = project({ messages: [u1, a1], parts: [thought("")], status: "busy", reasoning: false })
  update((draft) => (draft.part_text_accum_delta["r"] = "**核对引用**\n先看"))
  expect(rows()[1]).toMatchObject({ reasoningHeading: "核对引用" })
})

test("a group of searches keeps its key when a call is added in front, and one half keeps it when the group is split", () => {
  const { keys, update } = project({ messages: [u1, a1], parts: [call("A", "grep"), call("B", "grep")] })
  const groups = () => keys().flatMap((key) => /context:(\w+)$/.exec(key)?.[1] ?? [])
  update((draft) => draft.part["a1"]!.unshift(call("X", "grep")))
  expect(groups()).toEqual(["A"])
  update((draft) => draft.part["a1"]!.splice(2, 0, { ...p1 }))
  expect(groups()).toEqual(["A", "B"])
  update((draft) => draft.part["a1"]!.splice(1, 0, { ...p1, id: "p0" }))
  expect(groups()).toEqual(["X", "A", "B"])
})

test.each([
  ["**Planning the edit**", "Planning the edit"],
  ["先想一想。\r\n## 修改 `main.tex` ##\r\n", "修改 main.tex"],
  ["# 次要\n<H2 id='a'>核对 <em>全部</em> 引用</h2>", "核对 全部 引用"],
  ["见[文献](https://a.test)\n---", "见文献"],
  ["只有 **一部分** 加粗", undefined]
])("the heading of %j", (text, heading) => expect(reasoningHeading(text)).toBe(heading))

test("a heading with 200,000 spaces is found without delay", () =>
  expect(reasoningHeading(`# 核对${" ".repeat(200_000)}引用`)).toBe("核对 引用"))

const asksFor = (messageID: string, auto: boolean): Part => ({ ...compaction, id: `c${messageID}`, messageID, auto })
const failedSummary = failed(answer("a3", 5, "u2"), "UnknownError")

test.each<[string, Case, string | undefined]>([
  ["its own question", { messages: [u1, failed(a1, "UnknownError")], parts: [thought("先看")] }, "u1"],
  ["none while another attempt thinks", { messages: [u1, a1], parts: [thought("先看")], status: "busy" }, undefined],
  [
    "one that an automatic summary has put off",
    { messages: [u1, u2, failedSummary], parts: [asksFor("u2", true)] },
    "u1"
  ],
  ["none that has an answer", { messages: [u1, a1, u2, failedSummary], parts: [p1, asksFor("u2", true)] }, undefined],
  [
    "none for a summary that was asked for",
    { messages: [u1, u2, failedSummary], parts: [asksFor("u2", false)] },
    undefined
  ]
])("after a failure, the user can send again %s", (_, given, expected) => {
  const { turn, activeMessageID } = project(given)
  expect(turn(activeMessageID()!)?.unansweredMessage()?.id).toBe(expected)
})
