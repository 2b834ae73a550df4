/*
 * Runs discussions through a signed-in client against a test cloud, and checks both the returned
 * state and the events reported on the way. `start` prepares the cloud, the client and an agent
 * for the roundtable route, and the tests then send the agent's events piece by piece while the
 * discussion is pending. Several tests also count the POST requests, because a discussion costs
 * money and must be neither repeated nor begun with invalid input. Tests that change the cloud's
 * answers do so after `start`, which affects only their own cloud.
 */
import { randomUUID } from "node:crypto"
import { expect, onTestFinished, test, vi } from "vitest"
import type { ScholarRunState } from "#desktop/cloud/scholar/state.ts"
import { event, serveAgent } from "#test/cloud/agents.ts"
import { signedInClient, signIn } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"

const LI = randomUUID()
const WANG = randomUUID()
/**
 * Fits the configuration in `start`: 2 scholars of at most 3, 2 rounds of at most 4, and a listed
 * style. A test can therefore override one field to break one rule.
 */
const TALK = { scholar_ids: [LI, WANG], topic: "图像检索的下一步", rounds: 2, style: "debate" }
const ROUNDTABLE = "/agent/scholar-roundtable/stream"
/**
 * A literal copy of the notice for a discussion that was cut off. Both texts must be changed
 * together.
 */
const UNCONFIRMED = "学者请求未获得完整确认，请核对原会话和账单，不自动重开付费讨论"

async function start() {
  const cloud = await openCloud()
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const client = await signedInClient(cloud)
  const config = { max_participants: 3, max_rounds: 4, styles: ["debate"] }
  // Returns the same object for each request, so a test can change `config` afterwards and the
  // next discussion sees it.
  cloud.answer("GET", "/scholar/roundtable/config", () => config)
  cloud.answer("GET", "/scholar/roundtable/participants/{id}", ({ params }) => ({
    eligible: true,
    scholar_id: params.id
  }))
  // Collects the name of each event with the state reported alongside it, in order.
  const seen: [string, ScholarRunState][] = []
  const talk = (input: Partial<typeof TALK> & { conversation_id?: string } = {}, signal?: AbortSignal) =>
    client.scholarRoundtable({ ...TALK, ...input }, ({ event }, state) => seen.push([event, state]), { signal })
  return { cloud, client, config, seen, talk, agent: serveAgent(cloud, ROUNDTABLE) }
}

const run = event("run", { run_id: "run-00001" })
/**
 * The turn and the name stay the same, so several deltas add up to one speaker's text.
 */
const speak = (delta: string, more = {}) => event("speaker", { turn: 0, name: "李雷", delta, ...more })

test("a roundtable is reported turn by turn, and can be continued only with the same scholars", async () => {
  const { cloud, seen, talk, agent, client } = await start()
  const discussion = talk()
  for (const piece of [
    run,
    speak("先"),
    speak("看数据"),
    event("interjection", { msg_id: "m", text: "插话", before_turn: 1 })
  ])
    await agent.send(piece)
  // Three events arrive in one piece, so they must be separated again by the reader of the stream.
  await agent.send(event("billing", { coins: "0.5" }) + event("content", "结论") + event("done", {}))

  const state = await discussion
  expect(state).toMatchObject({
    status: "completed",
    conversation_id: agent.conversationID,
    run_id: "run-00001",
    answer: "结论",
    speakers: [{ turn: 0, name: "李雷", content: "先看数据", live: false }],
    interjections: [{ message_id: "m", text: "插话", before_turn: 1 }],
    billing_events: [{ coins: "0.5" }],
    notices: []
  })
  // The state starts as "interrupted" and becomes "running" with the first event of the stream. A
  // run that is cut off before that thus already has a fitting status.
  expect(seen.map(([name, { status }]) => `${name} ${status}`)).toEqual([
    "admitted interrupted",
    ...["run", "speaker", "speaker", "interjection", "billing", "content"].map((name) => `${name} running`),
    "done completed"
  ])
  // Index 2 follows "admitted" and "run". The state must still hold only the first delta, although
  // the second was added later, so reported states mustn't be modified.
  expect(seen[2]?.[1].speakers).toMatchObject([{ content: "先", live: true }])

  const conversation_id = agent.conversationID
  const again = serveAgent(cloud, ROUNDTABLE)
  // Not awaited, because the request that reads this event is made only by the next statement.
  void again.send(event("done", {})).catch(() => {})
  // The order of the scholars is reversed, which is accepted because the stored ids are sorted.
  expect(await talk({ conversation_id, scholar_ids: [WANG, LI] })).toMatchObject({
    status: "completed",
    conversation_id
  })
  await expect(talk({ conversation_id, scholar_ids: [LI] })).rejects.toThrow("未绑定当前账号及这些学者")
  await client.adopt(signIn(cloud, { userID: "user-2" }))
  await expect(talk({ conversation_id })).rejects.toThrow("未绑定当前账号及这些学者")
  // The first discussion and its continuation make 2. The two refused attempts sent nothing to the
  // agent.
  expect(cloud.seen("POST", ROUNDTABLE)).toHaveLength(2)
})

test.each(["breaks", "ends early", "is stopped"])("the text so far is kept when the connection %s", async (how) => {
  vi.spyOn(console, "warn").mockImplementation(() => {})
  const { seen, talk, agent, cloud } = await start()
  const stop = new AbortController()
  const discussion = talk({}, stop.signal)
  await agent.send(run + speak("已付费的发言"))
  // Waits for "admitted", "run" and "speaker", so that the text is in the state before the
  // connection is cut.
  await vi.waitFor(() => expect(seen).toHaveLength(3), 60_000)
  if (how === "breaks") void agent.drop()
  else if (how === "ends early") void agent.end()
  else stop.abort()

  const state = await discussion
  const speakers = [{ content: "已付费的发言" }]
  expect(state).toMatchObject({ status: "interrupted", run_id: "run-00001", speakers, notices: [UNCONFIRMED] })
  // The failure is also reported, with the state that is returned.
  expect(seen.at(-1)).toEqual(["error", state])
  expect(cloud.seen("POST", ROUNDTABLE)).toHaveLength(1)
})

test("an endless discussion is truncated, and its end is still noticed", async () => {
  const { talk, agent } = await start()
  const discussion = talk()
  // Two pieces make 120,000 characters, of which the answer keeps the first 60,000. The "done"
  // after them must still complete the discussion.
  const long = "说".repeat(60_000)
  await agent.send(event("content", { delta: long }) + event("content", { delta: long }) + event("done", {}))
  expect(await discussion).toMatchObject({ status: "completed", answer: long, truncated: true })
})

test("after a change of the account, nothing of the discussion is returned", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {})
  const { seen, talk, agent, client, cloud } = await start()
  const discussion = talk()
  await agent.send(speak("甲的讨论"))
  // "admitted" and "speaker" make 2, so the first account's text has arrived before the other one
  // signs in.
  await vi.waitFor(() => expect(seen).toHaveLength(2), 60_000)
  await client.adopt(signIn(cloud, { userID: "user-2" }))
  // This may fail if the discussion has already ended, which doesn't matter here.
  void agent.send(speak("还有")).catch(() => {})
  // `speakers` is empty although a text was received, because the state is created anew before the
  // notice is added.
  expect(await discussion).toMatchObject({ status: "interrupted", speakers: [], notices: [UNCONFIRMED] })
})

test.each([
  [401, "登录已失效"],
  [402, "HTTP 402"]
])("a refusal with status %i is returned as a state with its reason", async (status, reason) => {
  const { seen, talk, cloud } = await start()
  cloud.answer("POST", ROUNDTABLE, () => new Response(null, { status }))
  expect(await talk()).toMatchObject({ status: "failed", notices: [expect.stringContaining(reason)] })
  expect(seen.map(([name]) => name)).toEqual(["admitted", "error"])
})

test("an invalid roundtable is refused before it costs anything", async () => {
  const { cloud, talk, config } = await start()
  await expect(talk({ style: "chat" })).rejects.toThrow("已停止付费启动")
  // 5 rounds pass the schema, which allows 100, but exceed the 4 of the configuration.
  await expect(talk({ rounds: 5 })).rejects.toThrow("超过原产品上限")
  await expect(talk({ conversation_id: "../session" })).rejects.toThrow("conversation_id")
  // Both requested ids now resolve to LI, so one distinct scholar remains of two.
  cloud.answer("GET", "/scholar/roundtable/participants/{id}", () => ({ eligible: true, scholar_id: LI }))
  await expect(talk()).rejects.toThrow("同一位学者")
  cloud.answer("GET", "/scholar/roundtable/participants/{id}", () => ({ eligible: "yes", scholar_id: LI }))
  await expect(talk()).rejects.toThrow("暂时不能参与")
  config.styles = []
  await expect(talk()).rejects.toThrow("已停止付费启动")
  // Not even a conversation was created, because these checks come before it.
  expect(cloud.requests.filter(({ method }) => method === "POST")).toEqual([])
})

test("a conversation id that contains a path is refused", async () => {
  const { cloud, talk } = await start()
  // The id would become part of a file name, so it is refused before the roundtable is asked.
  cloud.answer("POST", "/rest/v1/conversations", () => [{ id: "x/../../session" }])
  await expect(talk()).rejects.toThrow("未返回会话标识")
  expect(cloud.seen("POST", ROUNDTABLE)).toEqual([])
})

test("a chat needs a scholar with a name", async () => {
  const { cloud, client } = await start()
  const agent = serveAgent(cloud, "/agent/os-search/react")
  // The institution stands outside `scholar_profile`, and must be found there too. Without a
  // `scholar_id`, the requested id is used.
  const profile = { scholar_profile: { name: "李雷" }, current_institution: "示例大学" }
  cloud.answer("GET", "/scholar/profiles/{id}", () => ({ data: profile }))
  const chat = client.scholarChat({ scholar_id: LI, prompt: "你怎么看？" }, () => {})
  await agent.send(event("content", { delta: "我认为" }) + event("done", {}))
  expect(await chat).toMatchObject({ status: "completed", answer: "我认为", simulated: true })
  expect(cloud.seen("POST", "/agent/os-search/react")).toMatchObject([
    { body: { scholar_name: "李雷", scholar_institution: "示例大学", conversation_id: agent.conversationID } }
  ])
  // Changes the object that the cloud answers with. A blank name must be refused as well as a
  // missing one.
  profile.scholar_profile.name = " "
  await expect(client.scholarChat({ scholar_id: LI, prompt: "你怎么看？" }, () => {})).rejects.toThrow("身份信息不完整")
  // The 1 is from the first chat, so the refused one created no conversation.
  expect(cloud.seen("POST", "/rest/v1/conversations")).toHaveLength(1)
})
