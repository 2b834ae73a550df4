import { assert, it } from "@effect/vitest"
import { turnEnds } from "#common/phrases/turn-end.ts"
import type { AssistantItem, AssistantMessage, SessionMessage } from "#common/records/v2/message.ts"
import { emptyProvider } from "#common/records/v2/provider.ts"
import { toSystemReminder } from "#server/config/prompt-text.ts"
import { attachedFile } from "#server/history/tool-result.ts"
import type { ContentPart } from "#server/llm/message.ts"
import { continuePrompt } from "#server/provider/request/message.ts"
import { toLLMMessage, toLLMMessages } from "#server/session/v2/runner/message.ts"

const time = { created: 1 }
const model = {
  id: "m1",
  providerID: "p",
  api: { id: "m1", ...emptyProvider("p").api },
  capabilities: { tools: true, input: ["text"], output: [] }
}
const answer = (content: readonly AssistantItem[], more: Partial<AssistantMessage> = {}): SessionMessage => ({
  id: "msg_1",
  type: "assistant",
  agent: "build",
  model: { id: "m1", providerID: "p" },
  time,
  content,
  ...more
})
const providerMetadata = { anthropic: { signature: "s" } }
const thought = (text: string): AssistantItem => ({ type: "reasoning", id: "r", text, providerMetadata, time })
const call = (state: Extract<AssistantItem, { type: "tool" }>["state"], executed = false): AssistantItem => ({
  type: "tool",
  id: "call|1",
  name: "read",
  time,
  provider: { executed },
  state
})
const output = { structured: {}, content: [{ type: "text", text: "字" }] } as const
const unseen = 'ERROR: Cannot read "图.png" (this model does not support image input). Inform the user.'

/** For each message, the role and the parts that the model gets, in a short form. */
const cases: readonly [string, SessionMessage, readonly string[]][] = [
  ["empty text is left out", answer([{ type: "text", id: "t", text: "", time }]), []],
  [
    "reasoning is sent back with its signature",
    answer([thought("hm"), { type: "text", id: "t", text: "四", time }]),
    ["assistant reasoning:hm:signed text:四"]
  ],
  ["reasoning without an answer isn't sent back", answer([thought("hm")]), []],
  [
    "the reasoning of a failed answer isn't sent back",
    answer([thought("hm"), { type: "text", id: "t", text: "四", time }], { error: { type: "e", message: "" } }),
    ["assistant text:四"]
  ],
  [
    "a passage is sent back only once that the model repeated until it was stopped",
    answer([{ type: "text", id: "t", text: `一，${"二。三。".repeat(2000)}二`, time }], {
      error: { type: "e", message: turnEnds.repeatedText }
    }),
    ["assistant text:一，二。三。"]
  ],
  [
    "reasoning is sent to another model as text",
    answer([thought("hm")], { model: { id: "m2", providerID: "p" } }),
    ["assistant text:hm"]
  ],
  [
    "a call that was cut off by a crash gets a result",
    answer([call({ status: "running", input: { path: "a" }, structured: {}, content: [] })]),
    ["assistant call:call_1", "tool error:call_1:The tool was interrupted and gave no result."]
  ],
  [
    "the error of a call is plain text, followed by its output so far",
    answer([
      call({
        status: "error",
        input: {},
        error: { type: "unknown", message: String.raw`No C:\论文` },
        structured: { output: "一" },
        content: []
      })
    ]),
    ["assistant call:call_1", `tool error:call_1:${String.raw`No C:\论文`}\n\n一`]
  ],
  [
    "the result of a tool that the provider ran stays in the answer",
    answer([
      call({ status: "completed", input: {}, ...output, outputPaths: [], result: { type: "json", value: 1 } }, true)
    ]),
    ["assistant call:call_1 json:call_1"]
  ],
  [
    "the result has one sentence in place of a picture that the model can't see",
    answer([
      call({
        status: "completed",
        input: {},
        structured: {},
        content: [
          { type: "text", text: attachedFile },
          { type: "file", uri: "data:image/png;base64,iVBORw0KGgo=", mime: "image/png", name: "图.png" }
        ],
        outputPaths: []
      })
    ]),
    [
      "assistant call:call_1",
      "tool text:call_1:[图.png isn't shown to you, because you can't see pictures. The user can open it.]"
    ]
  ],
  [
    "a picture that the model can't see is named",
    {
      id: "msg_2",
      type: "user",
      text: "看",
      files: [{ uri: "data:image/png;base64,iVBORw0KGgo=", mime: "image/png", name: "图.png" }],
      time
    },
    [`user text:看 text:${toSystemReminder(unseen)}`]
  ]
]

it.each(cases)("%s", (_, message, expected) => {
  const converted = toLLMMessage(message, model).map(({ role, content }) => {
    const parts = content.map((part) => {
      if (part.type === "tool-call") return `call:${part.id}`
      if (part.type === "tool-result") {
        const { type, value } = part.result
        return `${type}:${part.id}${type === "json" ? "" : `:${value}`}`
      }
      if (part.type === "media") return part.mediaType
      return `${part.type}:${part.text}${part.providerMetadata ? ":signed" : ""}`
    })
    return [role, ...parts].join(" ")
  })
  assert.deepStrictEqual(converted, expected)
})

it("makes the identifiers of calls unique across answers", () => {
  const read = answer([call({ status: "completed", input: {}, ...output, outputPaths: [] })])
  const parts = toLLMMessages([read, read], model).flatMap(({ content }): readonly ContentPart[] => content)
  assert.deepStrictEqual(
    parts.map((part) => "id" in part && part.id),
    ["call_1", "call_1", "call_1_1", "call_1_1"]
  )
})

it("merges consecutive user messages, and asks to continue after an answer", () => {
  const said = (text: string): SessionMessage => ({ id: text, type: "user", text, time })
  const converted = toLLMMessages(
    [said("一"), said("二"), answer([{ type: "text", id: "t", text: "三", time }])],
    model
  )
  assert.deepStrictEqual(
    converted.map(({ content }) => content.map((part) => "text" in part && part.text)),
    [["一", "二"], ["三"], [continuePrompt]]
  )
})

it.each([
  ["m1", ["text", "media"]],
  ["glm-5.2", ["text", "text"]]
])("decides by its name whether %s gets a picture, if its capabilities are unknown", (id, expected) => {
  const file = { uri: "data:image/png;base64,iVBORw0KGgo=", mime: "image/png" }
  const unknown = { ...model, api: { ...model.api, id }, capabilities: { tools: false, input: [], output: [] } }
  const [said] = toLLMMessage({ id: "msg_1", type: "user", text: "看", files: [file], time }, unknown)
  assert.deepStrictEqual(
    said!.content.map(({ type }) => type),
    expected
  )
})
