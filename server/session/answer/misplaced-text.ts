// Finds what a model has written into its answer, though it belongs elsewhere: small models write tool calls as text, and
// some servers leave the model's thoughts there.

import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import type { LocalTools } from "#server/llm/tool-runtime.ts"

/** Whether the user has asked for such a text: for JSON, but not for something in "data.json". */
const asksForFormat = /(?<![.\w])json(?!\w)|(tool|function).?call|(工具|函数|函數|函式)(调用|調用|呼叫)/i

/**
 * Whether an answer is nothing but calls of tools that the model was offered. An answer that explains or quotes one has
 * other words around it.
 */
export function isCallAsText(answer: string, tools: LocalTools, prompt = "") {
  const text = answer.trim()
  const [, fenced = text] = /^```(?:json|tool_call)?\n((?:(?!```)[^])*)\n```$/.exec(text) ?? []
  const calls = fenced.startsWith("<tool_call>")
    ? fenced.split(/<\/?tool_call>/).filter((call) => call.trim() !== "")
    : [fenced]
  return calls.length > 0 && calls.every((call) => isCall(parseJson(call), tools)) && !asksForFormat.test(prompt)
}

function isCall(value: unknown, tools: LocalTools) {
  if (!isRecord(value)) return false
  const { name, arguments: args = value["parameters"] } = value
  const tool = typeof name === "string" && Object.hasOwn(tools, name) ? tools[name] : undefined
  const input = typeof args === "string" ? parseJson(args) : args
  const { properties = {} } = (tool?.inputSchema ?? {}) as { readonly properties?: JsonRecord }
  return tool !== undefined && isRecord(input) && Object.keys(input).every((key) => Object.hasOwn(properties, key))
}

const closingTag = "</think>"

/**
 * Returns where the thoughts end with which a text begins, and where the answer begins. The templates of some models
 * contain the opening tag, so that only the closing one arrives, on a line of its own.
 */
export function findThoughts(text: string): { readonly end: number; readonly answer: number } | undefined {
  const end = text.indexOf(closingTag)
  if (end < 0) return undefined
  const thoughts = text.slice(0, end)
  const isOnOwnLine = /(^|\n)[ \t]*$/.test(thoughts)
  // In a block of code, the tag is an example.
  const isInCode = thoughts.split(/^[ \t]*(?:```|~~~)/m).length % 2 === 0
  if (!isOnOwnLine || isInCode || thoughts.includes("<think>")) return undefined
  return { end, answer: end + closingTag.length }
}
