// Turns with a model that breaks off, never ends, or sends invalid answers.

import { existsSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { turnEnds } from "#common/phrases/turn-end.ts"
import type { AssistantMessage, Part, StoredMessage } from "#common/records/message.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { Session, SessionStatus } from "#common/records/session.ts"
import { startServer, type TestServer, textOf } from "#test/server.ts"
import { type ModelRequest, type Reply, startModel } from "#test/stand-in/model.ts"

const endOf = ({ info }: StoredMessage) => [(info as AssistantMessage).finish, (info as AssistantMessage).error?.name]
const isIgnored = (part: Part) => "ignored" in part && part.ignored === true
const callsIn = (messages: readonly StoredMessage[]) =>
  messages.flatMap(({ parts }) => parts.filter((part) => part.type === "tool"))

it.live.each([{}, { KESTRUNE_EXPERIMENTAL_NATIVE_LLM: "1" }])(
  "a tool starts while the answer still streams, and doesn't run again when the answer breaks off: %j",
  (environment) =>
    Effect.gen(function* () {
      const model = yield* startModel
      const anthropic = { npm: "@ai-sdk/anthropic", options: { baseURL: model.url, apiKey: "k" }, models: { m1: {} } }
      const config = { model: "anthropic/m1", provider: { anthropic } }
      const server = yield* startServer({ model: model.url, environment, config })
      const log = join(server.project, "记录")
      const begun = async () => {
        while (!existsSync(log)) await sleep(5, undefined, { ref: false })
      }
      const command = "echo begun >> 记录; sleep 0.2; echo ended | tee -a 记录"
      model.say([{ call: "bash", with: { command } }, "然后", { wait: begun() }, { end: "cut" }], "好了")
      yield* Effect.promise(async () => {
        const session = await server.session()
        assert.strictEqual(textOf(await server.prompt(session, "记一笔")), "好了")
        assert.strictEqual(readFileSync(log, "utf8"), "begun\nended\n")
        const [, brokenOff] = await server.messages(session)
        assert.deepStrictEqual([textOf(brokenOff!), endOf(brokenOff!)], ["然后", [undefined, undefined]])
      })
      assert.match(JSON.stringify(model.requests[1]!.body.messages.at(-1)), /tool_result.*ended/)
    })
)

it.live("the reason for a retry stays visible until the answer begins, or a model on this computer reads", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    yield* Effect.promise(async () => {
      const session = await server.session()
      const status = async () =>
        (await server.request<Record<string, SessionStatus>>("GET", "/session/status"))[session.id]?.type
      const shownDuringRetry = async () => {
        while (model.requests.length < 2) await sleep(5, undefined, { ref: false })
        return status()
      }
      const shown = shownDuringRetry()
      const shownLater = shown.then(async () => {
        for (let tries = 0; tries < 100 && (await status()) === "retry"; tries++) await sleep(50)
        return status()
      })
      model.say({ status: 503, headers: { "retry-after-ms": "1" } }, [{ wait: shownLater }, "好"])
      assert.strictEqual(textOf(await server.prompt(session, "你好")), "好")
      assert.deepStrictEqual([await shown, await shownLater], ["retry", "busy"])
    })
  })
)

it.live("the text of an answer that broke off stays until another attempt has written something, or for good", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    const brokenOff = [{ thinking: "想" }, "八段长文", { end: "cut" }] as const
    // The prompt of each case, the second reply, and what remains.
    const cases: readonly (readonly [prompt: string, second: Reply, text: string, error?: string])[] = [
      ["写完", "新的回答", "新的回答"],
      ["断网", { status: 503, headers: { "retry-after-ms": "1" } }, "好"],
      ["拒绝", { status: 402 }, "八段长文", "APIError"],
      ["又断", ["新", { end: "cut" }], "八段长文", "APIError"],
      ["又断得更晚", ["新的八段长文", { end: "cut" }], "新的八段长文", "APIError"],
      ["只想", { thinking: "再想" }, "八段长文", "UnknownError"],
      ["停止", "没有请求", "八段长文", "MessageAbortedError"]
    ]
    const replies = new Map(cases.map(([prompt, second]) => [prompt, [brokenOff, second]]))
    const promptOf = ({ body }: ModelRequest): string => body.messages.at(-1).content
    model.otherwise = (request) => replies.get(promptOf(request))?.shift() ?? "好"

    yield* Effect.promise(async () => {
      const runCase = async ([prompt]: (typeof cases)[number]) => {
        const session = await server.session()
        const turn = server.prompt(session, prompt)
        if (prompt === "停止") {
          while ((await statuses())[session.id]?.type !== "retry") await sleep(20, undefined, { ref: false })
          await server.request("POST", `/session/${session.id}/abort`)
        }
        const answer = await turn
        const shownParts = answer.parts.filter((part) => !isIgnored(part))
        await server.prompt(session, `${prompt}？`)
        return [prompt, textOf({ ...answer, parts: shownParts }), endOf(answer)[1]]
      }
      const statuses = () => server.request<Record<string, SessionStatus>>("GET", "/session/status")
      assert.deepStrictEqual(
        await Promise.all(cases.map(runCase)),
        cases.map(([prompt, , text, error]) => [prompt, text, error])
      )
    })
    for (const [prompt, , text] of cases) {
      const next = model.requests.find((request) => promptOf(request) === `${prompt}？`)!
      const answers = next.body.messages.filter(({ role }: { role: string }) => role === "assistant")
      assert.deepStrictEqual(
        answers.map(({ content }: { content: string }) => content),
        [text]
      )
    }
    // One more after the 503, and one less after the stop.
    assert.lengthOf(model.requests, 3 * cases.length)
  })
)

it.live("the longer of two attempts at an answer is shown after the server has died in the second one", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    const pause = { wait: new Promise(() => {}) }
    const cases: readonly (readonly [second: Reply, text: string])[] = [
      [["新", pause], "八段长文"],
      [["新", { call: "write", with: '{"content":"第一章' }, pause], "八段长文"],
      [["新的八段长文", pause], "新的八段长文"],
      [["新", { call: "bash", with: { command: "sleep 60" } }], "新"]
    ]
    yield* Effect.promise(async () => {
      const sessions: Session[] = []
      for (const [second] of cases) {
        model.say([{ thinking: "想" }, "八段长文", { end: "cut" }], second)
        const session = await server.session()
        sessions.push(session)
        server.prompt(session, "写").catch(() => {})
        while (!(await server.messages(session))[1]?.parts.some(isIgnored)) await sleep(20, undefined, { ref: false })
      }
      // Text is stored once a second.
      await sleep(1500)
      await server.crash()
      const answers = await Promise.all(sessions.map(async (session) => (await server.messages(session))[1]!))
      assert.deepStrictEqual(
        answers.map((answer) => textOf({ ...answer, parts: answer.parts.filter((part) => !isIgnored(part)) })),
        cases.map(([, text]) => text)
      )
    })
  })
)

it.live("a turn with any kind of broken answer ends, and says how", () =>
  Effect.gen(function* () {
    const tooLong = { status: 400, body: { error: { message: "too long", code: "context_length_exceeded" } } }
    const done = { content: "改摘要", status: "completed", priority: "high" }
    const thrice = (reply: Reply) => [reply, reply, reply]
    const cases: readonly (readonly [replies: readonly Reply[], finish: string, error?: string])[] = [
      [[[], "好了"], "stop"],
      [[{ call: "glob", with: { pattern: "*" } }, { thinking: "接着改" }, { thinking: "接着改" }], "stop"],
      [[["改完了", { call: "todowrite", with: { todos: [done] } }], { thinking: "都做完了" }], "stop"],
      [['<tool_call>\n{"name":"read","arguments":{"filePath":"论文.tex"}}\n</tool_call>'], "stop", "UnknownError"],
      [[["不", { finish: "content_filter" }]], "content-filter", "ContentFilterError"],
      [thrice({ finish: "who knows" }), "unknown", "UnknownError"],
      [thrice({ finish: "tool_calls" }), "tool-calls", "UnknownError"],
      [
        Array.from({ length: 20 }, (_, step) => ({
          call: step % 2 ? "read" : `no such tool ${step}`,
          with: { filePath: `没有${step}.tex` }
        })),
        "tool-calls",
        "UnknownError"
      ],
      [[tooLong], "error", "ContextOverflowError"]
    ]
    const model = yield* startModel
    const server = yield* startServer({ model: model.url, config: { compaction: { auto: false } } })
    yield* Effect.promise(async () => {
      for (const [replies, finish, error] of cases) {
        model.say(...replies)
        assert.deepStrictEqual(endOf(await server.prompt(await server.session(), "你好")), [finish, error])
      }
    })
    assert.lengthOf(model.requests, cases.flatMap(([replies]) => replies).length)
  })
)

it.live("a model that writes a call as text is only said to have no tools if it has used none", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    const text = '```json\n{"name":"glob","arguments":{"pattern":"*"}}\n```'
    model.say(text, { call: "glob", with: { pattern: "*" } }, text)
    yield* Effect.promise(async () => {
      const session = await server.session()
      for (const end of [turnEnds.callAsText, turnEnds.oneCallAsText]) {
        const { info } = await server.prompt(session, "有哪些文件？")
        assert.deepInclude((info as AssistantMessage).error?.data, { message: end })
      }
    })
  })
)

it.live("the user is asked whether a model may go on that repeats the same call, even if it may use all tools", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    const calls = [
      { call: "glob", with: { pattern: "*.tex" } },
      { call: "read", with: { filePath: "没有.tex" } },
      { call: "edit", with: '{"newString":"他说"好"。"}' }
    ]
    yield* Effect.promise(async () => {
      for (const call of calls) {
        model.forget()
        model.otherwise = () => call
        const turn = server.prompt(await server.session(), "改")
        for (const reply of ["once", "reject"]) {
          const [asked] = await waiting(server)
          assert.strictEqual(asked!.permission, "doom_loop")
          await server.request("POST", `/permission/${asked!.id}/reply`, { reply })
        }
        await turn
        assert.lengthOf(model.requests, 11)
      }
    })
  })
)

async function waiting({ request }: TestServer) {
  for (;;) {
    const asked = await request<readonly PermissionRequest[]>("GET", "/permission")
    if (asked.length > 0) return asked
    await sleep(20, undefined, { ref: false })
  }
}

it.live("reasoning that the server has left in the text is stored as reasoning", () =>
  Effect.gen(function* () {
    const model = yield* startModel
    const server = yield* startServer({ model: model.url })
    model.say(["<thi", "nk>\n先数", "。</think>", "\n\n四只。"], ["先想", "想\n</thi", "nk>\n\n在春天", "。"], "对。")
    yield* Effect.promise(async () => {
      const session = await server.session()
      const ask = async (question: string) => {
        const { parts } = await server.prompt(session, question)
        return parts.flatMap((part) =>
          part.type === "text" || part.type === "reasoning" ? [[part.type, part.text]] : []
        )
      }
      assert.deepStrictEqual(await ask("几只？"), [
        ["reasoning", "\n先数。"],
        ["text", "四只。"]
      ])
      // The template of the model contains the opening tag.
      assert.deepStrictEqual(await ask("何时回来？"), [
        ["reasoning", "先想想"],
        ["text", "在春天。"]
      ])
      await ask("是吗？")
    })
    assert.notInclude(JSON.stringify(model.requests[2]!.body.messages), "think>")
  })
)

it.live(
  "all calls are shown, even two with the same identifier, and the agent is told when its steps are used up",
  () =>
    Effect.gen(function* () {
      const model = yield* startModel
      const config = { agent: { build: { steps: 2 } } }
      const server = yield* startServer({ model: model.url, config, files: { "甲.md": "甲", "乙.md": "乙" } })
      model.say(
        ["甲.md", "乙.md"].map((filePath) => ({ call: "read", with: { filePath }, id: "call" })),
        "读完了"
      )
      yield* Effect.promise(async () => {
        const session = await server.session()
        const { parts } = await server.prompt(session, "读")
        assert.deepStrictEqual(
          parts.map(({ type }) => type),
          ["step-start", "text", "step-finish"]
        )
        assert.deepStrictEqual(
          callsIn(await server.messages(session)).map(({ state }) => [state.input["filePath"], state.status]),
          [
            ["甲.md", "completed"],
            ["乙.md", "completed"]
          ]
        )
      })
      // Many models refuse a conversation whose last message is an answer.
      assert.deepStrictEqual(
        model.requests[1]!.body.messages.slice(-3).map(({ role }: { role: string }) => role),
        ["tool", "assistant", "user"]
      )
    })
)
