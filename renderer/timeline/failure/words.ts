import { isRecord, parseJson } from "#common/json.ts"

/** The readable part of a provider's message that holds a JSON error body; any other message as it is. */
export function unwrapErrorMessage(message: string) {
  const text = message.replace(/^Error:\s*/, "").trim()
  const body = parseBody(text) ?? parseBody(text.slice(text.indexOf("{"), text.lastIndexOf("}") + 1))
  if (!isRecord(body)) return message
  const { type, message: said, code } = isRecord(body["error"]) ? body["error"] : {}
  if (typeof type === "string" && typeof said === "string") return `${type}: ${said}`
  return [said, type, code, body["message"], body["error"]].find((words) => typeof words === "string") ?? message
}

/** Gateways encode a body twice. */
function parseBody(text: string) {
  const value = parseJson(text)
  return typeof value === "string" ? parseJson(value.trim()) : value
}
