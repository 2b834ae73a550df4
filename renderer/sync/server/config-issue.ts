// Describes an invalid setting. The server's messages are in English and name the types of its schema.

import type { TextKey, Translator } from "#renderer/kit/language/texts.ts"

export interface ConfigIssue {
  readonly message: string
  readonly path?: readonly (string | number)[]
  readonly line?: number
}

/**
 * Joins the place and the reason. If one of them is empty, the other stands alone, without the
 * separator of the combined text. The path ["agent", 0] reads "agent.0".
 */
export function formatConfigIssue({ path = [], message, line }: ConfigIssue, t: Translator["t"]) {
  const setting = path.join(".")
  const place = line === undefined ? setting : t("error.config.place", { line, setting })
  const reason = translateMessage(message.trim(), t)
  return place && reason ? t("error.config.issue", { place, reason }) : place || reason
}

/**
 * Tries the most specific form first: a whole known message, then a suggested spelling, then an
 * expectation. A message that fits none is returned in the server's words rather than lost.
 */
function translateMessage(message: string, t: Translator["t"]) {
  const text = MESSAGE_TEXTS[message]
  if (text) return t(text)
  const meant = /^It is written "(.+)"$/.exec(message)?.[1]
  if (meant) return t("error.config.writtenAs", { name: meant })
  const expected = /^Expected (.+)$/.exec(message)?.[1]
  if (!expected) return message
  // No match gives an empty list, so both names are undefined. `minimum` stays a text, which is
  // why "0" passes the test below.
  const [, orEqual, minimum] = /^a value greater than (or equal to )?(\d+)$/.exec(expected) ?? []
  if (minimum) return t(orEqual ? "error.config.atLeast" : "error.config.moreThan", { minimum })
  const values = expected.split(" | ").map((type) => describeType(type, t))
  // Other types have names that only the server's code explains.
  if (values.includes(undefined)) return t("error.config.wrongValue")
  return t("error.config.expected", { values: values.join(" / ") })
}

/**
 * Quoted values are shown as they are, because the user has to type them exactly. Undefined means
 * that the type is unknown.
 */
function describeType(type: string, t: Translator["t"]) {
  const text = TYPE_TEXTS[type]
  return text ? t(text) : /^".*"$/.test(type) ? type : LITERALS[type]
}

type IssueText = Extract<TextKey, `error.config.${"is" | "type"}.${string}`>

/**
 * Looked up by the whole message, so the keys must match the server's wording to the letter.
 */
const MESSAGE_TEXTS: Readonly<Record<string, IssueText>> = {
  "There is no such program": "error.config.is.noProgram",
  "There is no such agent to talk with": "error.config.is.noAgent",
  "Missing key": "error.config.is.missing",
  "It stands there twice, and only the last one counts": "error.config.is.repeated"
}

const TYPE_TEXTS: Readonly<Record<string, IssueText>> = {
  string: "error.config.type.text",
  number: "error.config.type.number",
  "an integer": "error.config.type.integer",
  array: "error.config.type.list",
  object: "error.config.type.object",
  AgentConfig: "error.config.type.object",
  ProviderConfig: "error.config.type.object"
}

const LITERALS: Readonly<Record<string, string>> = {
  boolean: "true / false",
  PermissionActionConfig: '"allow" / "deny" / "ask"',
  PermissionRuleConfig: '"allow" / "deny" / "ask" / {…}'
}
