// Formats any caught value for the error page: named server errors as sentences, other errors with all their causes.

import { isRecord } from "#common/json.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"

type Translate = Translator["t"]

interface NamedError {
  readonly name: string
  readonly data: Readonly<Record<string, unknown>>
}

const CHAIN_SEPARATOR = `${"─".repeat(40)}\n`
/** A chain of causes may be circular. */
const MAX_DEPTH = 20

/**
 * Recurses along `cause` and hands down the parent's message, so that a cause which only repeats
 * it adds no second copy. "b" under "a" shows both messages; "a" under "a" shows only what the
 * inner stack adds. The comparison reaches just one level up.
 */
export function formatErrorChain(error: unknown, t: Translate, depth = 0, parentMessage?: string): string {
  const indent = depth === 0 ? "" : `\n${CHAIN_SEPARATOR}${t("error.chain.causedBy")}\n`
  // The recursion skips falsy causes, so this is for the value that was caught: null, 0 and an
  // empty string all give the same text.
  if (!error) return t("error.chain.unknown")
  // Must come before the `instanceof Error` and JSON branches, which would lose the sentence for
  // the name. A named error also ends the chain, as its own cause is not read.
  if (isNamedError(error)) {
    const message = formatInitError(error, t)
    return message === parentMessage ? "" : `${indent}${error.name}\n${message}`
  }
  if (typeof error === "string") return error === parentMessage ? "" : indent + error
  if (!(error instanceof Error)) return indent + safeJson(error, t("error.page.circular"))

  const ownText = formatError(error, error.message === parentMessage)
  // Depth counts from 0, so a loop stops after at most 21 errors.
  const cause = error.cause && depth < MAX_DEPTH ? formatErrorChain(error.cause, t, depth + 1, error.message) : ""
  // The heading is added only to text that isn't empty, so a silent repeat leaves no bare "Caused
  // by:" behind.
  return [ownText && indent + ownText, cause].filter(Boolean).join("\n\n")
}

/**
 * Some engines start a stack with the name and message, others with the first frame, so the header
 * is added only where the stack lacks it. For a repeated message the header goes and the frames
 * stay: "Error: a" followed by "at y" becomes "at y".
 */
function formatError({ name, message, stack: fullStack }: Error, isRepeated: boolean) {
  const header = message ? `${name}: ${message}` : name
  const stack = fullStack?.trim()
  if (!stack) return isRepeated ? "" : header
  if (!stack.startsWith(header)) return isRepeated ? stack : `${header}\n${stack}`
  return isRepeated ? stack.split("\n").slice(1).join("\n").trim() : stack
}

function formatInitError({ name, data }: NamedError, t: Translate) {
  const json = (value: unknown) => safeJson(value, t("error.page.circular"))
  const text = (field: string) => (typeof data[field] === "string" ? data[field] : undefined)
  // Strings are taken as they are, without the quotes that JSON would put around them.
  const textOrJSON = (field: string) => text(field) ?? json(data[field])
  const list = (field: string): unknown[] => (Array.isArray(data[field]) ? data[field] : [])
  // Drops false, undefined and empty strings, so an optional line can be written as `condition &&
  // text`.
  const lines = (...lines: (string | false | undefined)[]) => lines.filter(Boolean).join("\n")
  const provider = text("providerID") ?? t("common.unknown")
  const message = text("message")
  const path = textOrJSON("path")

  switch (name) {
    case "MCPFailed":
      return t("error.chain.mcpFailed", { name: text("name") ?? "" })
    case "ProviderAuthError":
      return t("error.chain.providerAuthFailed", { provider, message: textOrJSON("message") })
    case "APIError":
      // Tests the types of the status and the retry flag, not their truth, so `isRetryable: false`
      // still gets its line. An empty response body gets none.
      return lines(
        message ?? t("error.chain.apiError"),
        typeof data["statusCode"] === "number" && t("error.chain.status", { status: data["statusCode"] }),
        typeof data["isRetryable"] === "boolean" &&
          t("error.chain.retryable", { retryable: textOrJSON("isRetryable") }),
        text("responseBody") && t("error.chain.responseBody", { body: textOrJSON("responseBody") })
      )
    case "ProviderModelNotFoundError":
      return lines(
        t("error.chain.modelNotFound", { provider, model: textOrJSON("modelID") }),
        list("suggestions").length > 0 && t("error.chain.didYouMean", { suggestions: list("suggestions").join(", ") }),
        t("error.chain.checkConfig")
      )
    case "ProviderInitError":
      return t("error.chain.providerInitFailed", { provider })
    case "ConfigJsonError":
      return message
        ? t("error.chain.configJsonInvalidWithMessage", { path, message })
        : t("error.chain.configJsonInvalid", { path })
    case "ConfigDirectoryTypoError":
      return t("error.chain.configDirectoryTypo", {
        dir: textOrJSON("dir"),
        path,
        suggestion: textOrJSON("suggestion")
      })
    case "ConfigFrontmatterError":
      return t("error.chain.configFrontmatterError", { path, message: textOrJSON("message") })
    case "ConfigInvalidError":
      return lines(
        message
          ? t("error.chain.configInvalidWithMessage", { path, message })
          : t("error.chain.configInvalid", { path }),
        ...list("issues").map((issue) => isIssue(issue) && `↳ ${issue.message} ${issue.path.join(".")}`)
      )
    // A name without a sentence still shows its message, or its data as JSON if there is no text
    // message.
    default:
      return message ?? json(data)
  }
}

/** Supports big integers, and objects that occur several times. */
function safeJson(value: unknown, circular: string) {
  const seen = new WeakSet<object>()
  function toPlainValue(_key: string, member: unknown) {
    // JSON.stringify throws on a big integer, so 1n is written as "1".
    if (typeof member === "bigint") return member.toString()
    if (typeof member !== "object" || member === null) return member
    if (seen.has(member)) return circular
    seen.add(member)
    return member
  }
  // JSON.stringify returns undefined for undefined, a function or a symbol; String turns these
  // into text.
  return JSON.stringify(value, toPlainValue, 2) ?? String(value)
}

/**
 * `data` must be a record because formatInitError looks up fields in it. Any string will do as the
 * name, since the switch has a default.
 */
const isNamedError = (value: unknown): value is NamedError =>
  isRecord(value) && typeof value["name"] === "string" && isRecord(value["data"])

/**
 * The path is joined with dots, ["agent", "model"] to "agent.model". A single key that is no
 * string rejects the whole issue.
 */
const isIssue = (value: unknown): value is { message: string; path: string[] } =>
  isRecord(value) &&
  typeof value["message"] === "string" &&
  Array.isArray(value["path"]) &&
  value["path"].every((key) => typeof key === "string")
