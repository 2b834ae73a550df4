// The same conversations through the toolkit and through our own model client: both must store the same.

import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { assert, it } from "@effect/vitest"
import { Effect } from "effect"
import { type ServerOptions, sources, startServer } from "#test/server.ts"
import { type Reply, startModel } from "#test/stand-in/model.ts"

interface Protocol {
  readonly npm: string
  /** The provider's finish reason for an answer that was cut short. */
  readonly tooLong: string
  /** What the request after two calls must contain, in this order. */
  readonly repeats: readonly string[]
  readonly cacheMark?: string
  /** Our client supports this protocol, but the server doesn't use it for such calls yet. */
  readonly isHeldBack?: true
}

const results = ["它们吃鱼", "nowhere.md"]
const protocols: readonly Protocol[] = [
  {
    npm: "@ai-sdk/openai-compatible",
    tooLong: "length",
    repeats: ['"reasoning_content":"先看看"', '"tool_call_id":"c1"', results[0]!, '"tool_call_id":"c2"', results[1]!]
  },
  {
    npm: "@ai-sdk/openai",
    tooLong: "max_output_tokens",
    repeats: ['"encrypted_content":"sig-1"', "function_call_output", results[0]!, "function_call_output", results[1]!]
  },
  {
    npm: "@ai-sdk/anthropic",
    tooLong: "max_tokens",
    repeats: ['"signature":"sig-1"', '"tool_use_id":"c1"', results[0]!, '"tool_use_id":"c2"', results[1]!],
    cacheMark: '"cache_control"'
  },
  {
    npm: "@ai-sdk/google",
    tooLong: "MAX_TOKENS",
    repeats: ['"thoughtSignature":"sig-1"', "functionResponse", results[0]!, "functionResponse", results[1]!],
    isHeldBack: true
  },
  {
    npm: "@ai-sdk/amazon-bedrock",
    tooLong: "max_tokens",
    repeats: ['"signature":"sig-1"', "toolResult", results[0]!, "toolResult", results[1]!],
    cacheMark: '"cachePoint"',
    isHeldBack: true
  }
]

const key = "heron-opens-all-doors"
const read = (id: string, filePath = "白鹭.md") => ({ call: "read", with: { filePath }, id })
const usage = { input: 1000, cached: 800, output: 50, thinking: 20 }

/** An error response that contains the fields of all providers. */
function refused(status: number, message: string, headers = {}): Reply {
  const error = { type: "some_error", code: status, status: "SOME_ERROR", message }
  return { status, headers: { "x-request-id": "r1", ...headers }, body: { type: "error", error, message } }
}

/** By prompt: how the turn ends, and the answers of the model. */
const conversations = (tooLong: string): Readonly<Record<string, readonly [end: string, ...Reply[]]>> => ({
  "two calls in one step": [
    "stop",
    [{ thinking: "先看看", signature: "sig-1" }, "我查", "一下🪶", read("c1"), read("c2", "nowhere.md"), { usage }],
    ["吃鱼。", { usage }]
  ],
  "a refusal": ["content-filter", { refusal: "这个我不能说。" }],
  "a name in capitals, and a tool that is not there": [
    "stop",
    [
      { ...read("c3"), call: "Read" },
      { call: "fly", id: "c4" }
    ],
    "好。"
  ],
  "an answer cut short": ["stop", [read("c5"), { finish: tooLong }], "好。"],
  "a busy provider": [
    "stop",
    refused(503, "Later", { "retry-after-ms": "1" }),
    refused(429, "Slowly", { "retry-after": "1" }),
    "好。"
  ],
  "an answer that breaks off": [
    "stop",
    [{ thinking: "嗯", signature: "s" }, "先", read("c6"), { end: "early" }],
    "好。"
  ],
  "a failure in place of the rest": ["stop", ["先", { error: `Overloaded, ${key}` }], "好。"],
  "more than the window holds": [
    "stop",
    read("c7"),
    refused(400, "prompt is too long"),
    "Summary: more than the window holds",
    "好。"
  ],
  "a bad request": ["APIError", refused(400, "bad field")],
  "a wrong key": ["APIError", refused(401, `Who is ${key}, or ${key.toUpperCase()}?`)]
})

const cost = { input: 3, output: 15, cache_read: 0.3, cache_write: 3.75 }

/** Runs all conversations with one server, checks what must hold for either client, and returns the stored messages. */
const converse = Effect.fnUntraced(function* (protocol: Protocol, start: Partial<ServerOptions>) {
  const model = yield* startModel
  const script = Object.entries(conversations(protocol.tooLong)).map(([prompt, [end, ...replies]]) => {
    return { prompt, end, replies, bodies: [] as string[] }
  })
  model.otherwise = (request) => {
    const body = JSON.stringify(request.body)
    const conversation = script.find(({ prompt }) => body.includes(prompt))
    // A server that another test has left behind may still ask a model whose port is in use again.
    if (!conversation) return refused(400, "not a request of this test")
    return conversation.replies[conversation.bodies.push(body) - 1] ?? refused(400, "one request too many")
  }
  const options = { baseURL: model.url, apiKey: key, headers: { "X-Gateway-Token": key.toUpperCase() } }
  const m1 = { cost, reasoning: true, ...(protocol.cacheMark && { id: "claude-m1" }) }
  const provider = { npm: protocol.npm, options, models: { m1 } }
  const config = { model: "kestrune-lab/m1", provider: { "kestrune-lab": provider } }
  const files = { "白鹭.md": "它们吃鱼。\n" }
  const server = yield* startServer({ model: model.url, config, files, ...start })

  const talk = async ({ prompt, end, replies, bodies }: (typeof script)[number]) => {
    const session = await server.session()
    const info: any = (await server.prompt(session, prompt)).info
    assert.deepStrictEqual([info.finish === end ? end : info.error?.name, bodies.length], [end, replies.length], prompt)
    const { cost, tokens } = await server.request<typeof session>("GET", `/session/${session.id}`)
    return { cost, tokens, messages: await server.messages(session) }
  }
  const stored = yield* Effect.promise(() => Promise.all(script.map(talk)))

  const { cost: paid, tokens, messages } = stored[0]!
  const told = messages.flatMap(({ parts }) => parts.map((part: any) => part.text ?? part.state?.status ?? part.reason))
  assert.deepStrictEqual(told.filter(Boolean).slice(1), [
    "先看看",
    "我查一下🪶",
    "completed",
    "error",
    "tool-calls",
    "吃鱼。",
    "stop"
  ])
  assert.deepStrictEqual(
    [paid, tokens!.input, tokens!.cache.read, tokens!.output + tokens!.reasoning],
    [0.00318, 400, 1600, 100]
  )
  assert.match(script[0]!.bodies[1]!, new RegExp(protocol.repeats.join(".*")))
  for (const body of script.flatMap(({ bodies }) => (protocol.cacheMark ? bodies : []))) {
    assert.oneOf(body.split(protocol.cacheMark!).length - 1, [1, 2, 3, 4])
  }
  for (const file of readdirSync(server.data, { recursive: true, withFileTypes: true })) {
    // Git may still be writing in the snapshot store.
    if (file.isFile() && !file.parentPath.includes("snapshot"))
      assert.isFalse(readFileSync(join(file.parentPath, file.name), "latin1").toLowerCase().includes(key), file.name)
  }

  const text = JSON.stringify(stored, (name, value) => (differing.test(name) ? undefined : value))
  // Bedrock's package puts the type of an error before its message.
  const alike = text.replaceAll('"message":"error: ', '"message":"')
  return JSON.parse(alike.replaceAll(server.project, "").replaceAll(model.url, ""))
}, Effect.scoped)

/**
 * Fields that differ between any two conversations, and the second name under which Bedrock's package stores its
 * metadata.
 */
const differing = /^(amazonBedrock|id|sessionID|messageID|parentID|tail_start_id|time|path)$/

const moduleOf = (source: string) => `data:text/javascript,${encodeURIComponent(source)}`

/** Makes loading the toolkit an error. For a protocol that the server holds back, every call goes to our client. */
function native({ isHeldBack }: Protocol) {
  const takesAll = moduleOf(
    `export const statusWithFetch = ({ provider }) => ({ type: "supported", ...provider.options })`
  )
  const hooks = `import { registerHooks } from "node:module"
    registerHooks({
      resolve(name, context, next) {
        if (/^(ai|@ai-sdk\\/(?!provider$).*)$/.test(name)) throw new Error("the toolkit was loaded: " + name)
        return next(${isHeldBack} && name.endsWith("/native/support.ts") ? "${takesAll}" : name, context)
      }
    })`
  const environment = {
    KESTRUNE_EXPERIMENTAL_NATIVE_LLM: "1",
    NODE_OPTIONS: `${process.env["NODE_OPTIONS"]} --import=${moduleOf(hooks)}`
  }
  // Only the sources can be changed by these hooks: the built server has no separate modules.
  return { program: sources, environment }
}

it.live.each(protocols)("both clients store the same messages: $npm", (protocol) =>
  Effect.gen(function* () {
    const clients = [native(protocol), {}]
    const [own, ...others] = yield* Effect.forEach(clients, (client) => converse(protocol, client), { concurrency: 2 })
    for (const toolkit of others) assert.deepStrictEqual(own, toolkit)
  })
)

it.live.each([
  [
    "gpt-4.1",
    { event: { choices: [{ delta: { reasoning_text: "嗯", reasoning_opaque: "sig-1" } }] } },
    '"reasoning_text":"嗯","reasoning_opaque":"sig-1"'
  ],
  ["gpt-5", { thinking: "嗯", signature: "sig-1" }, '"encrypted_content":"sig-1"']
] as const)(
  "calls through the Copilot package stay with the toolkit, which sends the thinking of %s back",
  ([id, thought, repeated]) =>
    Effect.gen(function* () {
      const model = yield* startModel
      model.say([thought, read("c1")], "好。")
      const kestrune = {
        npm: "@ai-sdk/github-copilot",
        options: { baseURL: model.url, apiKey: key },
        models: { [id]: {} }
      }
      const config = { model: `kestrune/${id}`, provider: { kestrune } }
      const server = yield* startServer({
        model: model.url,
        config,
        environment: { KESTRUNE_EXPERIMENTAL_NATIVE_LLM: "1" }
      })
      const { info } = yield* Effect.promise(async () => server.prompt(await server.session(), "你好"))
      assert.deepInclude(info, { finish: "stop" })
      assert.include(JSON.stringify(model.requests[1]?.body), repeated)
    })
)
