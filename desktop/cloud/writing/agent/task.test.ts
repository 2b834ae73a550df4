/*
 * Runs whole writing tasks through a signed-in client against a fake cloud, and checks the result,
 * the progress reports and the stored document. Most tests go through "run", which serves a
 * scripted list of agent events and turns a thrown error into a plain result. The cases cover the
 * counting of edits, a broken stream, the wording of failures and the final check of a slide deck.
 * The last test calls the draft function directly, without a cloud.
 */
import { expect, onTestFinished, test } from "vitest"
import { checkpointDraft } from "#desktop/cloud/writing/agent/draft.ts"
import type { ProgressReport } from "#desktop/cloud/writing/agent/progress.ts"
import type { WritingTask } from "#desktop/cloud/writing/agent/task.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { serveWritingAgent } from "#test/cloud/writing-agent.ts"
import { serveWriting } from "#test/cloud/writing.ts"

type Events = Parameters<typeof serveWritingAgent>[1]

/**
 * Creates the document "deck" to match the task's type: for slides it has as many empty pages as
 * "pages" says, otherwise an empty text. "breaksOff" makes the event stream stop early.
 */
async function run(events: Events, task: Partial<WritingTask> = {}, { breaksOff = false, pages = 12 } = {}) {
  const cloud = await openCloud()
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const deck = serveWriting(cloud).addDocument("汇报", {
    id: "deck",
    doc_type: task.taskType === "slides" ? "deck" : "prose",
    content_json: task.taskType === "slides" ? { slides: Array(pages).fill({}) } : { type: "doc", content: [] }
  })
  const { conversationID } = serveWritingAgent(cloud, events, { breaksOff })
  cloud.answer("POST", "/writing/editor_action_applied", () => ({}))
  const client = await signedInClient(cloud)
  const reports: ProgressReport[] = []
  // The task is spread last, so a case can replace the document, even with an explicit undefined.
  const end = client.writingAgent({ prompt: "润色", documentID: "deck", ...task }, (report) => reports.push(report))
  // Failures become a value here, so that a test can compare them with toEqual like any other
  // result.
  const result = await end.catch((error: Error) => ({ error: error.message }))
  return { cloud, result, reports, conversationID, deck }
}

test("the result lists saved, unsaved and waiting changes", async () => {
  const figure = { kind: "insert_figure", new_block_id: "f", src: "https://images.test/a.png" }
  // Two edits arrive without being saved, the figure and the last "replace", while one "replace"
  // is reported as landed. Inserting the figure afterwards moves it over, which gives 2 landed and
  // 1 unlanded.
  const { result, reports, deck, conversationID } = await run([
    ["step", { message: ` ${"读".repeat(200)}` }],
    ["content", { delta: "已润色" }],
    ["message", "第二段"],
    ["editor_action", { kind: "begin_pending" }],
    ["editor_action_landed", { kind: "replace" }],
    ["editor_action", figure],
    ["editor_action", { kind: "replace" }],
    ["usage", { tokens: 5 }]
  ])
  expect(result).toEqual({
    status: "completed",
    conversation_id: conversationID,
    task_id: "task-1",
    document_id: "deck",
    text: "已润色第二段",
    landed_actions: 2,
    unlanded_actions: 1,
    pending_actions: 0,
    notices: [],
    usage: { tokens: 5 }
  })
  // The figure is in the stored document although the agent only sent it to the editor, because
  // the client inserted it itself.
  expect(deck.content_json).toMatchObject({ content: [{ type: "figure" }] })
  // Text and "begin_pending" report nothing. The two warnings belong to the figure and the
  // "replace" that were sent to the editor.
  expect(reports.map(({ kind }) => kind)).toEqual(["step", "edit", "warning", "warning", "usage"])
  // The message has 200 characters after a leading space, so this checks that a label is
  // shortened.
  expect(reports[0]?.label).toHaveLength(120)
})

test("proposed edits in a LaTeX project wait for the user", async () => {
  const edit = { kind: "replace", pending_edit_id: "e1" }
  // The edit is counted as unlanded at first and then subtracted as pending: 1 - 1 = 0. The
  // undefined document replaces the default "deck".
  const { result } = await run([["editor_action", edit]], { editorType: "latex", documentID: undefined })
  expect(result).toMatchObject({ unlanded_actions: 0, pending_actions: 1 })
})

test("a task continues when its event stream breaks off, and is not submitted again", async () => {
  const { cloud, result } = await run([["content", "一半"]], {}, { breaksOff: true })
  expect(result).toMatchObject({ status: "submitted", task_id: "task-1", text: "一半" })
  expect(result).toMatchObject({ notices: [expect.stringContaining("不要盲目重复提交")] })
  // Looks at the requests that the cloud received, since a second submission wouldn't show in the
  // result.
  expect(cloud.requests.filter(({ method, path }) => method === "POST" && path.endsWith("/tasks"))).toHaveLength(1)
})

// The agent's own words are passed on for a slides task with a readable reason. The same words in
// another type of task, or text that looks like a database query, give way to a general sentence.
test.for([
  ["slides", "草稿页数与要求不符。", "草稿页数与要求不符。"],
  ["revision", "草稿页数与要求不符。", "Lambrek任务执行失败。"],
  ["slides", "SELECT …", "Lambrek任务执行失败。"]
] as const)("an error in a task of type %s that says %s", async ([taskType, message, reason]) => {
  const { result, conversationID } = await run([["error", { message }]], { taskType })
  const hint = `用 writing.tasks 查询会话 ${conversationID} 的任务 task-1，不要盲目重复提交`
  expect(result).toEqual({ error: reason + hint })
})

/**
 * Has no "run_mode", "loading" or "error", so it counts as ready and waiting. The cases add one of
 * these to change the outcome.
 */
const outline = { kind: "slides_outline", slides: [{ title: "引言" }] }
const deck = { kind: "slides_deck", deck_doc_id: "deck", n_slides: 12 }

// Each case lists the cards in order, changes to the task, and the part of the slides result that
// matters. The document has 12 pages throughout, so a request for 10 or a receipt for 13 must end
// as "unconfirmed".
test.for<[string, object[], Partial<WritingTask>, object]>([
  ["an outline waits for a word", [outline], {}, { status: "awaiting_confirmation", stage: "outline" }],
  ["an outline that goes on by itself", [{ ...outline, run_mode: "auto" }], {}, { status: "unconfirmed" }],
  ["an outline in error", [{ ...outline, error: "x" }], {}, { status: "unconfirmed", stage: "outline" }],
  ["a saved deck without a wanted number of pages", [outline, deck], {}, { status: "saved", pages: 12 }],
  ["a saved deck of the wanted number", [deck], { requestedPages: 12 }, { status: "saved", pages: 12 }],
  [
    "a deck of another number",
    [deck],
    { requestedPages: 10 },
    { status: "unconfirmed", message: expect.stringContaining("12 页，与要求的 10 页不符") }
  ],
  [
    "another document's deck",
    [{ ...deck, deck_doc_id: "other" }],
    {},
    { status: "unconfirmed", generated_document_id: "other" }
  ],
  ["fewer pages than were assembled", [{ ...deck, n_slides: 13 }], {}, { status: "unconfirmed" }]
])("slides: %s", async ([_, cards, task, slides]) => {
  const events = cards.map((card): [string, unknown] => ["chat_card", card])
  const { result } = await run(events, { taskType: "slides", ...task })
  expect(result).toMatchObject({ slides_generation: slides })
})

test("a draft keeps whole slides up to its budget, and only the titles of the rest", () => {
  const page = { title: "页", body: "文".repeat(1000), points: Array(3).fill("点") }
  // The 70 pages are cut to 60. Their bodies alone would have 60,000 characters, above the limit
  // of 48,000 checked below, so the last pages keep just their titles.
  const draft = checkpointDraft({ kind: "slides_hero", image: "http://a.test/b.png", slides: Array(70).fill(page) })
  expect(draft).toMatchObject({ truncated: true, slides: { length: 60 } })
  // The image has an http address, and the draft leaves it out.
  expect(draft).not.toHaveProperty("cover")
  expect(draft.slides[0]).toEqual({ title: "页", body: page.body, bullets: page.points })
  expect(draft.slides.at(-1)).toEqual({ title: "页" })
  expect(JSON.stringify(draft).length).toBeLessThan(48_000)
  // A headline serves as the title and is trimmed. An empty slide and a value that is no record
  // are dropped without marking the draft as truncated.
  expect(checkpointDraft({ slides: [{ headline: " 引言 " }, {}, 5] })).toEqual({ slides: [{ title: "引言" }] })
})
