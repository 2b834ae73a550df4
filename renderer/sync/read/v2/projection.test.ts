/*
 * Checks the conversion of second-generation items to messages and parts, and the handling of
 * events by `reduce`, on literal values without a server or a store. Small builders make the
 * items, and the tests pass them straight to the functions. The builders share one creation time
 * and one model, so a case only spells out what it is about. Nothing is kept between tests, and
 * they can run in any order.
 */
import { expect, test } from "vitest"
import type { WireItem, WireMessage, WireTool } from "#common/records/v2/wire.ts"
import {
  type Item,
  normalizeSessionMessages,
  normalizeToolMetadata,
  toolPart
} from "#renderer/sync/read/v2/projection.ts"
import { reduce } from "#renderer/sync/read/v2/reduce.ts"

const time = { created: 1 }
const user = { id: "u", type: "user", text: "问", time } as const
const model = { id: "m1", providerID: "p" }
/**
 * `more` is spread last, so a case can override the agent and the model or add an error.
 */
const answer = (id: string, content: readonly WireItem[], more: Partial<Item<"assistant">> = {}): WireMessage => ({
  id,
  type: "assistant",
  agent: "写作",
  model,
  content,
  time,
  ...more
})
const text = (value: string): WireItem => ({ type: "text", text: value })
/**
 * Reduces each message to its id and the types of its parts, for example "u text compaction", so
 * the table below checks order and structure but not contents.
 */
const shown = (...list: WireMessage[]) =>
  normalizeSessionMessages("s", list).map(({ info, parts }) => [info.id, ...parts.map(({ type }) => type)].join(" "))

// A shell line becomes two messages and ends the turn, so the answer after it isn't shown. The
// blank description hides a note, and the summary becomes a part of the prompt before it.
test.for<[string, WireMessage[], string[]]>([
  ["an answer without a turn", [answer("a", [text("答")])], []],
  [
    "an answer after a shell line",
    [user, shell("exited"), answer("a", [text("答")])],
    ["u text", "x text", "x:assistant tool"]
  ],
  ["a hidden note", [{ id: "n", type: "synthetic", text: "注", description: " ", time }], []],
  ["a note", [{ id: "n", type: "synthetic", text: "注", description: "题", time }, answer("a", [])], ["n text", "a"]],
  ["a summary", [user, { id: "c", type: "compaction", reason: "auto", summary: "", time }], ["u text compaction"]]
])("%s is converted to messages", ([, list, expected]) => expect(shown(...list)).toEqual(expected))

function shell(status: "running" | "exited"): WireMessage {
  const output = { output: "一", truncated: false }
  return { id: "x", type: "shell", command: "ls", shellID: "sh", status, output, time }
}

test("blank texts are counted in the ids, and a prompt gets the agent and the model of its last answer", () => {
  const ids = (first: string) =>
    normalizeSessionMessages("s", [user, answer("a", [text(first), text("二")])])[1]!.parts.map(({ id }) => id)
  // With two texts, the second one has the id "!a:0001:text". If the first is blank it yields no
  // part, but the second must keep that id.
  expect(ids("一").slice(1)).toEqual(ids(" "))
  const list = [user, answer("a", []), answer("b", [], { agent: "审阅", model: { ...model, variant: "high" } })]
  expect(normalizeSessionMessages("s", list)[0]?.info).toMatchObject({ agent: "审阅", model: { variant: "high" } })
  // Returns only the touched message and its prompt.
  expect(normalizeSessionMessages("s", list, new Set(["b"])).map(({ info }) => info.id)).toEqual(["u", "b"])
})

test.for<[string, string]>([
  ["Session.Interrupted", "MessageAbortedError"],
  ["ABORT", "MessageAbortedError"],
  ["provider", "UnknownError"]
])("an error of type %s gets the expected name", ([type, name]) => {
  // The default turns an absent second message into a failed expectation below instead of an
  // exception here.
  const [, { info } = { info: undefined }] = normalizeSessionMessages("s", [
    user,
    answer("a", [], { error: { type, message: "停" } })
  ])
  expect(info).toMatchObject({ error: { name, data: { message: "停" } } })
})

test("tool calls are converted with their states, metadata and files", () => {
  // The three times differ, so the expected start of 2 shows that the time of running is preferred
  // to the time of creation.
  const call = (name: string, state: WireTool["state"]) =>
    toolPart("s", "a", { type: "tool", id: "c", name, time: { created: 1, ran: 2, completed: 3 }, state }).state
  // The input breaks off in the middle of a string, so it can't be parsed yet and only `raw` shows
  // it.
  expect(call("read", { status: "streaming", input: '{"path":"论' })).toEqual({
    status: "pending",
    input: {},
    raw: '{"path":"论'
  })
  // The file is at index 1, which must appear in its id, and the texts around it are joined with a
  // line break.
  const content = [text("一"), { type: "file", uri: "data:,", mime: "image/png" }, text("二")] as const
  expect(
    call("read", { status: "completed", input: { path: "论文.tex" }, metadata: {}, content: content as never })
  ).toMatchObject({
    status: "completed",
    input: { filePath: "论文.tex" },
    output: "一\n二",
    attachments: [{ id: "c:file:1", url: "data:," }],
    time: { start: 2, end: 3 }
  })
  // The null entry is skipped, the patch is left out because it isn't a string, and the missing
  // deletions count as 0.
  const files = [null, { file: "a.md", patch: 1, additions: 2 }]
  expect(normalizeToolMetadata("edit", { files })).toEqual({
    files,
    filediff: { file: "a.md", additions: 2, deletions: 0 }
  })
  expect(normalizeToolMetadata("write", { files })).toEqual({ files })
})

test("duplicate and early events change nothing, and missing messages are reported", () => {
  const list = [user, answer("a", [{ type: "text", text: "完", time: { created: 1, completed: 2 } }])]
  const inText = { sessionID: "s", assistantMessageID: "a", ordinal: 0 }
  // In turn: a text starts that already exists, a piece arrives for a completed text, and a prompt
  // is announced again with another text.
  for (const event of [
    { type: "session.text.started", data: inText },
    { type: "session.text.delta", data: { ...inText, delta: "完" } },
    { type: "session.input.promoted", data: { sessionID: "s", inputID: "u", message: { ...user, text: "旧" } } }
  ] as const) {
    expect(reduce(list, event)?.messages).toEqual(list)
  }
  const growing = [user, answer("a", [text("初稿")])]
  const grown = (delta: string, offset: number) =>
    reduce(growing, { type: "session.text.delta", data: { ...inText, delta, offset } })
  // The known text has two characters. Offset 1 overlaps its last one, so only the new character
  // is appended.
  expect(grown("稿子", 1)?.messages).toEqual([user, answer("a", [text("初稿子")])])
  // Offset 3 lies beyond the two known characters, so a piece was lost and the message must be
  // read again.
  expect(grown("子", 3)).toMatchObject({ messages: growing, missing: "a" })
  const late = { type: "session.text.delta", data: { ...inText, assistantMessageID: "b", delta: "新" } } as const
  expect(reduce(list, late)).toMatchObject({ messages: list, changedIDs: [], missing: "b" })
  const committed = { type: "session.revert.committed", data: { sessionID: "s", messageID: "u" } } as const
  // The prompt itself stays, and the removed answer is reported as changed so that the store can
  // drop it.
  expect(reduce(list, committed)).toMatchObject({ messages: [user], changedIDs: ["a"] })
})
