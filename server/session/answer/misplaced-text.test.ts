import { assert, describe, it } from "vitest"
import { findThoughts, isCallAsText } from "#server/session/answer/misplaced-text.ts"

const tool = (...names: readonly string[]) => ({
  description: "",
  inputSchema: { type: "object", properties: Object.fromEntries(names.map((name) => [name, {}])) },
  execute: async () => ""
})
const tools = { read: tool("filePath", "limit"), write: tool("filePath", "content"), todos: tool() }
const call = '{"name": "read", "arguments": {"filePath": "论文.tex"}}'

describe("a tool call that arrives as text", () => {
  it.each([
    `<tool_call>\n${call}\n</tool_call>`,
    `<tool_call>${call}</tool_call>\n<tool_call>${call}</tool_call>`,
    // The end is a token that some servers remove.
    `<tool_call>\n${call}`,
    `\`\`\`json\n${call}\n\`\`\`\n`,
    call,
    '{"name":"read","parameters":{"filePath":"a","limit":9}}',
    '{"name":"read","arguments":"{\\"filePath\\":\\"a\\"}"}'
  ])("is found: %j", (answer) => assert.isTrue(isCallAsText(answer, tools, "读一下 data.json，再总结")))

  it.each([
    ["an explanation", `模型这样调用工具：\n<tool_call>${call}</tool_call>`],
    ["a quotation with a comment", `\`\`\`json\n${call}\n\`\`\`\n这是日志里的一行。`],
    ["two blocks of code", `\`\`\`json\n${call}\n\`\`\`\n\`\`\`json\n${call}\n\`\`\``],
    ["the call of a tool that wasn't offered", '{"name":"search","arguments":{"query":"鹭"}}'],
    ["a member that every object has", '{"name":"constructor","arguments":{}}'],
    ["other arguments than the tool takes", '{"name":"read","arguments":{"speed":"fast"}}'],
    ["a package", '```json\n{"name":"read","version":"1.0.0"}\n```'],
    ["a list", "[1, 2]"],
    ["an empty answer", ""],
    ["an empty tag", "<tool_call></tool_call>"]
  ])("is not %s", (_, answer) => assert.isFalse(isCallAsText(answer, tools, "继续")))

  it.each(["写一个读文件的JSON例子", "Show me a tool call that reads a file", "举一个函数调用的例子"])(
    "isn't what the user has asked for: %s",
    (prompt) => assert.isFalse(isCallAsText(call, tools, prompt))
  )
})

describe("thoughts at the beginning of a text", () => {
  it.each([
    ["先数一数。\n</think>\n\n四只。", "先数一数。\n", "\n\n四只。"],
    ["```\n1 + 1\n```\n两只。\n</think>四只。", "```\n1 + 1\n```\n两只。\n", "四只。"],
    ["</think>\n四只。", "", "\n四只。"]
  ])("end with a closing tag: %j", (text, thoughts, answer) => {
    const found = findThoughts(text)
    assert.deepStrictEqual([text.slice(0, found?.end), text.slice(found?.answer)], [thoughts, answer])
  })

  it.each([
    "思考以 </think> 结束。",
    "模型这样写：\n```\n先数\n</think>\n四只\n```",
    "两个标签：\n<think>\n</think>",
    "`</think>` 是结束标签。"
  ])("aren't %j", (text) => assert.isUndefined(findThoughts(text)))
})
