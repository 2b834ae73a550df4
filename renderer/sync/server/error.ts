// Turns the error of a failed call into a message for the user.

import { optionalText } from "#common/json.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { type ConfigIssue, formatConfigIssue } from "#renderer/sync/server/config-issue.ts"

type Translate = Translator["t"]

/** A named error has a `name` and `data`. Errors of the second-generation routes have a `_tag` and a `message`. */
interface ServerErrorBody {
  readonly name?: string
  readonly data?: object
  readonly _tag?: string
  readonly message?: string
}

interface ConfigInvalid {
  readonly path?: string
  readonly message?: string
  readonly issues?: readonly ConfigIssue[]
}

interface ConfigProblem {
  readonly path: string
  readonly message: string
}

interface ConfigDirectoryTypo {
  readonly path: string
  readonly dir: string
  readonly suggestion: string
}

interface ModelNotFound {
  readonly providerID?: string
  readonly modelID?: string
  readonly suggestions?: readonly string[]
}

export function formatServerError(error: unknown, t: Translate, fallback?: string) {
  const body = serverErrorBody(error)
  if (body?.data && isConfigError(error)) return formatConfigError(body.name, body.data, t)
  if (body?.data && body.name === "ProviderModelNotFoundError") {
    return parseReadableProviderModelNotFoundError(body.data, t)
  }
  if (body?.name === "DiskFullError") return t("error.chain.diskFull")
  if (body?.name === "SessionBusyError") return t("error.chain.busy")
  if (body?.name === "TrustChangedError") return t("error.chain.trustChanged")
  if (isSessionGone(error)) return t("error.chain.sessionGone")
  // The message of the browser is in English, and doesn't help the user.
  if (isTimeout(error) || isUnanswered(error)) return t("error.chain.unreachable")
  const path = missingFolder(error)
  if (path) return t("error.chain.missingFolder", { path })
  // For an unexpected error, the server's message is in English too, and refers to the log.
  const ref = member(body?.data ?? body, "ref")
  if (typeof ref === "string") return t("error.chain.unexpected", { ref })
  const message = error instanceof Error ? error.message : (member(body?.data, "message") ?? body?.message ?? error)
  return typeof message === "string" && message ? message : fallback || t("error.chain.unknown")
}

/** The page has an error of its own for this, of the same name as one of the server. */
function isSessionGone(error: unknown) {
  const body = serverErrorBody(error) ?? error
  const name = member(body, "name") ?? member(body, "_tag")
  const isAbout = member(member(body, "data") ?? body, "sessionID") !== undefined
  return isAbout && (name === "NotFoundError" || name === "SessionNotFoundError")
}

/** Returns the server's error record, from the cause of an Error, or as it is in results and events. */
export function serverErrorBody(error: unknown): ServerErrorBody | undefined {
  const body = error instanceof Error ? member(error.cause, "body") : error
  return member(body, "name") || member(body, "_tag") ? (body as ServerErrorBody) : undefined
}

/** Returns the folder if a call has failed because its folder was moved or deleted. */
export function missingFolder(error: unknown) {
  const body = serverErrorBody(error)
  return optionalText(member(body?.data ?? body, "folder"))
}

/** Returns whether a configuration file or folder has a mistake, which stops everything in its directory. */
export const isConfigError = (error: unknown) =>
  /^Config(Json|Invalid|Frontmatter|DirectoryTypo)Error$/.test(serverErrorBody(error)?.name ?? "")

/** Returns whether the user can correct the cause: the folder is missing, or a configuration file has a mistake. */
export const isCorrectable = (error: unknown) => missingFolder(error) !== undefined || isConfigError(error)

/** Returns the HTTP status of a failed call, or undefined if there was no response. */
export function serverErrorStatus(error: unknown) {
  const status = member(member(error, "cause"), "status")
  return typeof status === "number" ? status : undefined
}

export const isTimeout = (error: unknown) => error instanceof Error && error.name === "TimeoutError"

/** Returns whether the connection failed before the whole response had arrived. */
export const isUnanswered = (error: unknown) =>
  error instanceof Error &&
  serverErrorStatus(error) === undefined &&
  /failed to fetch|fetch failed|load failed|network ?error/i.test(error.message)

function formatConfigError(name: string | undefined, data: object, t: Translate) {
  if (name === "ConfigJsonError") return formatConfigJsonError(data as ConfigProblem, t)
  if (name === "ConfigFrontmatterError") return t("error.chain.configFrontmatterError", data as ConfigProblem)
  if (name === "ConfigDirectoryTypoError") return t("error.chain.configDirectoryTypo", data as ConfigDirectoryTypo)
  return parseReadableConfigInvalidError(data, t)
}

/** The message contains the whole file, and then a list of its errors. The first one causes most of the others. */
function formatConfigJsonError({ path, message }: ConfigProblem, t: Translate) {
  const errors = message.slice(message.lastIndexOf("--- Errors ---"))
  const [, line, column] = / at line (\d+), column (\d+)/.exec(errors) ?? []
  return line && column
    ? t("error.chain.configJsonInvalidAt", { path, line, column })
    : t("error.chain.configJsonInvalid", { path })
}

function parseReadableConfigInvalidError(error: ConfigInvalid, t: Translate) {
  const path = error.path || "config"
  const lines = (error.issues ?? []).map((issue) => formatConfigIssue(issue, t)).filter(Boolean)
  const message = lines.join("\n") || error.message?.trim()
  return message
    ? t("error.chain.configInvalidWithMessage", { path, message })
    : t("error.chain.configInvalid", { path })
}

function parseReadableProviderModelNotFoundError(error: ModelNotFound, t: Translate) {
  const suggestions = (error.suggestions ?? []).map((name) => name.trim()).filter(Boolean)
  return [
    t("error.chain.modelNotFound", { provider: error.providerID?.trim() ?? "", model: error.modelID?.trim() ?? "" }),
    ...(suggestions.length ? [t("error.chain.didYouMean", { suggestions: suggestions.slice(0, 5).join(", ") })] : []),
    t("error.chain.checkConfig")
  ].join("\n")
}

const member = (value: unknown, name: string): unknown =>
  typeof value === "object" && value !== null ? Reflect.get(value, name) : undefined
