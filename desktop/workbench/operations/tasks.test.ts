/*
 * Asks questions through the task handlers while a fake agent sends the answer in chosen pieces,
 * and compares the events pushed to the window with the result of the call. A test usually starts
 * a question, sends a piece and waits for a number of events before it interferes, so that the
 * break, switch or cancel falls in the middle of an answer. The window is an EventEmitter with a
 * page that records what it is sent.
 */
import { EventEmitter } from "node:events"
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, onTestFinished, test, vi } from "vitest"
import { type DesktopTaskEvent, TASK_EVENTS, type TaskRequest } from "#common/bridge/tasks.ts"
import { parseJson, recordOf } from "#common/json.ts"
import { taskOperations } from "#desktop/workbench/operations/tasks.ts"
import { event, serveAgent } from "#test/cloud/agents.ts"
import { signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"

/**
 * The ID has eight characters, the shortest length that is accepted.
 */
const TASK: TaskRequest = { id: "task-001", module: "question", prompt: "怎样写引言？" }
const RUNNING = { id: TASK.id, type: "state", state: "running" }
const said = (delta: string, channel = "answer") => ({ id: TASK.id, type: "content", channel, delta })
const ended = (state: string) => ({ id: TASK.id, type: "state", state })

async function start() {
  const cloud = await openCloud()
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const client = await signedInClient(cloud)
  const account = { ...(await client.status()), name: "" }
  // A mock, so that a test can count how often the sign-in was confirmed.
  const ensure = vi.fn(async () => account)
  const { "quorvel.tasks.start": ask, "quorvel.tasks.cancel": cancel } = taskOperations(
    Promise.resolve({ client, sync: { ensure }, adoption: { current: () => account, generation: () => 0 } })
  )
  const pushed: DesktopTaskEvent[] = []
  const send = (channel: string, value: DesktopTaskEvent) => {
    // Every push is checked to use the channel that pages subscribe to.
    expect(channel).toBe(TASK_EVENTS["quorvel.tasks.subscribe"].channel)
    pushed.push(value)
  }
  const page = { isDestroyed: () => false, send }
  const window = Object.assign(new EventEmitter(), { isDestroyed: () => false, webContents: page })
  // oxlint-disable-next-line typescript/no-explicit-any -- Only these members of a window are used.
  const caller = { window } as any
  return {
    cloud,
    client,
    ensure,
    window,
    pushed,
    agent: serveAgent(cloud, "/agent/react"),
    start: (task: Partial<TaskRequest> = {}) => ask(caller, { ...TASK, ...task }),
    cancel: () => cancel(caller, TASK.id),
    /** Waits for this number of events. */
    events: (count: number) => vi.waitFor(() => expect(pushed.length).toBeGreaterThanOrEqual(count), 60_000)
  }
}

/** Split within the second character of "你好". */
const BEFORE = Buffer.from("data: 你好\r\n\r\n").subarray(0, 11)
/**
 * "data: " takes 6 bytes and 你 takes 3, so the cut at 11 leaves two of the three bytes of 好 in
 * BEFORE. AFTER has its last byte and the four bytes of the line ends.
 */
const AFTER = Buffer.from("data: 你好\r\n\r\n").subarray(11)

test("an answer is decoded correctly if its chunks are split within a character and a line end", async () => {
  const { agent, start: ask, pushed, events, cloud } = await start()
  const answer = ask({ collections: ["kb-1"] })
  await agent.send('event: reasoning\r\ndata: {"delta":"先想想"}\r\n\r\nevent: tool_call\r\ndata: 检索\r\n\r\n')
  await agent.send(BEFORE)
  // These are the running state, the reasoning and the progress; the half-sent line can't give an
  // event yet.
  await events(3)
  // Holds back the final line feed, so the closing "\r\n" is split as well.
  await agent.send(AFTER.subarray(0, -1))
  await agent.send(AFTER.subarray(-1))
  // The end marker has no line end after it, and must not show up as answer text.
  await agent.send("data: [DONE]")
  await agent.end()

  const { conversationID } = agent
  expect(await answer).toEqual({ ok: true, value: { conversationID } })
  const progress = { id: TASK.id, type: "progress", label: "检索" }
  expect(pushed).toEqual([
    RUNNING,
    said("先想想", "reasoning"),
    progress,
    said("你好"),
    { ...ended("done"), conversationID }
  ])
  // The conversation ID sent with the question is the one returned at the end, and the collections
  // travel as knowledge base IDs.
  expect(cloud.seen("POST", "/agent/react")).toMatchObject([
    { body: { query: TASK.prompt, conversation_id: conversationID, knowledge_base_ids: ["kb-1"] } }
  ])
})

test("an answer stops if another account signs in", async () => {
  const { agent, start: ask, pushed, events, client } = await start()
  const answer = ask()
  await agent.send("data: 你\n\n")
  await events(2)
  const file = join(client.config.directory, "session.json")
  const session = recordOf(parseJson(readFileSync(file, "utf8")))
  // Changes the stored session alone; the runtime's account and generation stay the same, so it is
  // the client that has to notice the switch.
  writeFileSync(file, JSON.stringify({ ...session, generation: "another" }))
  // This piece arrives after the switch, and must be missing from the pushed events.
  await agent.send("data: 好\n\n")
  expect(await answer).toEqual({ ok: false, code: "unavailable" })
  const error = { id: TASK.id, type: "error", message: "账号已切换，原请求结果未采用", retryable: true }
  expect(pushed).toEqual([RUNNING, said("你"), error, ended("failed")])
})

test.each<[string, (agent: ReturnType<typeof serveAgent>) => unknown, string]>([
  ["the connection breaks", ({ drop }) => drop(), "无法连接Quorvel服务"],
  ["the service sends an error", ({ send }) => send(event("error", { message: "额度不足" })), "额度不足"],
  ["the answer ends inside a character", ({ send, end }) => send(BEFORE).then(end), "内容不完整"]
])("a question fails, without a retry, if %s", async (_, happen, message) => {
  const { agent, start: ask, pushed, events, cloud } = await start()
  const answer = ask()
  await agent.send("data: 你\n\n")
  await events(2)
  // Not awaited, as the outcome is seen in the answer below.
  void happen(agent)
  expect(await answer).toMatchObject({ ok: false })
  // Skips the running state and the first piece, which were pushed before the failure.
  expect(pushed.slice(2)).toEqual([
    expect.objectContaining({ message: expect.stringContaining(message) }),
    ended("failed")
  ])
  // A single recorded request proves that the question wasn't sent again.
  expect(cloud.seen("POST", "/agent/react")).toHaveLength(1)
})

test.each(["cancel", "close"])("a running task can't be started twice, and is cancelled by %s", async (how) => {
  const { agent, start: ask, cancel, window, pushed, events } = await start()
  const answer = ask()
  await agent.send("data: 你\n\n")
  await events(2)
  // The ID is still in use, so the second start is refused and the first goes on undisturbed.
  expect(await ask()).toEqual({ ok: false, code: "unavailable" })
  if (how === "cancel") cancel()
  else window.emit("closed")
  expect(await answer).toEqual({ ok: false, code: "unavailable" })
  // A cancelled task ends with its state alone, without an error event.
  expect(pushed).toEqual([RUNNING, said("你"), ended("cancelled")])
  // After "close" the listener has removed itself by firing; after "cancel" the task must remove
  // it.
  expect(window.listenerCount("closed")).toBe(0)
})

test("a task that is cancelled at once or is invalid sends no request", async () => {
  const { start: ask, cancel, pushed, cloud, ensure } = await start()
  const answer = ask()
  // The task registers its controller before its first await, so a cancel in the same tick already
  // finds it. The abort is then noticed before the running state is sent.
  cancel()
  expect(await answer).toMatchObject({ ok: false })
  expect([pushed, cloud.requests]).toEqual([[], []])

  // Each entry breaks one rule: a 7-character ID, a blank prompt, one character over 20,000, and
  // an unknown module.
  for (const wrong of [
    { id: "task-01" },
    { prompt: " " },
    { prompt: "字".repeat(20_001) },
    { module: "x" as "question" }
  ])
    expect(await ask(wrong)).toEqual({ ok: false, code: "unavailable" })
  // The one call belongs to the cancelled task; invalid tasks are refused before the sign-in is
  // confirmed.
  expect(ensure).toHaveBeenCalledOnce()
})
