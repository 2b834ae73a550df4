// The messages that the program writes in Chinese, because the model reads them too. The user gets them translated.

import chinese from "#common/native/zh.ts"

type Area = "local" | "cloud" | "approval"
type MessageKey = Extract<keyof typeof chinese, `desktop.${Area}.${string}`>
type TextKey = MessageKey | "desktop.said.because"
type MessageName = MessageKey extends `desktop.${infer Name}` ? Name : never
type Values = Record<string, string | number>

/** Returns a message in Chinese. */
export const messageText = (name: MessageName, values: Values = {}) =>
  chinese[`desktop.${name}`].replace(/{{(\w+)}}/g, (_, value: string) => String(values[value]))

/** Patterns that match the messages of `messageText`, with their values. */
const MESSAGE_PATTERNS = Object.entries(chinese)
  .filter(([key]) => /^desktop\.(local|cloud|approval)\./.test(key))
  .map(([key, text]) => [key as MessageKey, patternOf(text)] as const)

/** Translates a message of `messageText`, and the reason that may follow it after a colon. Returns all other texts unchanged. */
export function translateMessage(said: string, t: (key: TextKey, values: Values) => string): string {
  const known = translateKnown(said, t)
  if (known !== undefined) return known
  const [, message = "", reason = ""] = /^(.+?)：(.+)$/s.exec(said) ?? []
  const translated = translateKnown(message, t)
  if (translated === undefined) return said
  return t("desktop.said.because", { message: translated, reason: translateMessage(reason, t) })
}

function translateKnown(said: string, t: (key: TextKey, values: Values) => string) {
  for (const [key, pattern] of MESSAGE_PATTERNS) {
    const match = pattern.exec(said)
    if (!match) continue
    // A value can be a message itself.
    const values = Object.entries(match.groups ?? {}).map(([name, value]) => [name, translateMessage(value, t)])
    return t(key, Object.fromEntries(values))
  }
  return undefined
}

function patternOf(text: string) {
  const literal = text.replace(/[$()*+.?[\\\]^|]/g, "\\$&")
  return new RegExp(`^${literal.replace(/{{(\w+)}}/g, "(?<$1>.+)")}$`)
}
