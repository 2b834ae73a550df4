// The same conversations through the toolkit and through our own client: what is stored does not tell them apart.

import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { startServer } from "./server.ts"
import { type Reply, startModel } from "./stand-in/model.ts"

const read = (id: string, filePath = "白鹭.md") => ({ call: "read", with: { filePath }, id })
const usage = { input: 1000, cached: 800, output: 50, thinking: 20 }

/** In the words of all providers at once. */
const refused = (status: number, message: string, headers = {}): Reply => {
  const error = { type: "some_error", code: status, status: "SOME_ERROR", message }
  return { status, headers: { "x-request-id": "r1", ...headers }, body: { type: "error", error } }
}

/** What the user says, and the answers that follow. `tooLong` is the provider's word for an answer that was cut short. */
const conversations = (tooLong: string): Readonly<Record<string, ReadonlyArray<Reply>>> => ({
  "two calls in one step": [
    [{ thinking: "先看看", signature: "sig-1" }, "我查", "一下🪶", read("c1"), read("c2", "nowhere.md"), { usage }],
    ["它们吃鱼。", { usage }]
  ],
  "a refusal": [{ refusal: "这个我不能说。" }],
  "a name in capitals, and a tool that is not there": [
    [
      { ...read("c3"), call: "Read" },
      { call: "fly", id: "c4" }
    ],
    "好。"
  ],
  "an answer cut short": [[read("c5"), { finish: tooLong }], "好。"],
  "a busy provider": [refused(503, "Later", { "retry-after-ms": "1" }), "好。"],
  "an answer that breaks off": [[{ thinking: "嗯", signature: "s" }, "先", read("c6"), { end: "early" }], "好。"],
  "a failure in place of the rest": [["先", { error: "Overloaded" }], "好。"],
  "a bad request": [refused(400, "bad field")],
  "a wrong key": [refused(401, "Who are you?")]
})

const cost = { input: 3, output: 15, cache_read: 0.3, cache_write: 3.75 }

const converse = Effect.fnUntraced(function* (npm: string, tooLong: string, environment: Record<string, string>) {
  const model = yield* startModel
  const script = conversations(tooLong)
  const prompts = Object.keys(script)
  const answers = new Map(Object.entries(script).map(([prompt, replies]) => [prompt, replies.values()]))
  model.otherwise = ({ body }) => {
    const prompt = prompts.find((prompt) => JSON.stringify(body).includes(prompt))!
    return answers.get(prompt)!.next().value!
  }
  const provider = { npm, options: { baseURL: model.url, apiKey: "k-1" }, models: { m1: { cost, reasoning: true } } }
  const config = { model: "scripted/m1", provider: { scripted: provider } }
  const server = yield* startServer({ model: model.url, environment, config, files: { "白鹭.md": "它们吃鱼。\n" } })
  const stored = yield* Effect.promise(() =>
    Promise.all(
      prompts.map(async (prompt) => {
        const session = await server.session()
        await server.prompt(session, prompt)
        const { cost, tokens } = await server.request<typeof session>("GET", `/session/${session.id}`)
        return { cost, tokens, messages: await server.messages(session) }
      })
    )
  )
  const text = JSON.stringify(stored, (name, value) => (differing.test(name) ? undefined : value))
  return {
    stored: JSON.parse(text.replaceAll(server.project, "").replaceAll(model.url, "")),
    hasSeenSignature: model.requests.some(({ body }) => JSON.stringify(body).includes("sig-1"))
  }
}, Effect.scoped)

/** Names of what is different in any two conversations. */
const differing = /^(id|sessionID|messageID|parentID|time|path)$/

/** Whoever loads the toolkit in this process fails. */
const withoutToolkit = `import { registerHooks } from "node:module"
registerHooks({
  resolve(name, context, next) {
    if (/^(ai|@ai-sdk\\/(?!provider$).*)$/.test(name)) throw new Error("the toolkit was loaded: " + name)
    return next(name, context)
  }
})`
const native = {
  KESTRUNE_EXPERIMENTAL_NATIVE_LLM: "1",
  NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(withoutToolkit)}`
}

it.live.each<readonly [npm: string, tooLong: string, signs: boolean]>([
  ["@ai-sdk/openai-compatible", "length", false],
  ["@ai-sdk/anthropic", "max_tokens", true],
  ["@ai-sdk/google", "MAX_TOKENS", true],
  ["@ai-sdk/openai", "max_output_tokens", true]
])("stores the same through both clients: %s", ([npm, tooLong, signs]) =>
  Effect.gen(function* () {
    const [toolkit, own] = yield* Effect.all([converse(npm, tooLong, {}), converse(npm, tooLong, native)], {
      concurrency: 2
    })
    assert.deepStrictEqual(own, toolkit)
    assert.strictEqual(own.hasSeenSignature, signs)
  })
)
