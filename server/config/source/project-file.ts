// Recognises whether the "config.json" of a folder is a configuration of this server. The name is common, and the file
// may belong to another program.

import { join } from "node:path"
import { Effect } from "effect"
import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { foreignServerKeys } from "#server/config/lowering/foreign-server.ts"
import { lower } from "#server/config/lowering/lower.ts"
import { mainSettingsFile } from "#server/config/paths.ts"
import { decodeConfig, readConfigFile, unknownKeys } from "#server/config/source/source.ts"
import { parseJsonc } from "#server/config/text/jsonc.ts"
import { substitute } from "#server/config/text/placeholder.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

/**
 * Returns the file for new settings of a folder: "config.json", or "kestrune.json" if the former belongs to another
 * program.
 */
export const fileForUpdates = Effect.fnUntraced(function* (directory: string) {
  const file = join(directory, "config.json")
  if (yield* isOurs(file, directory)) return file
  yield* Effect.logInfo("not a configuration of this server, left alone", { file })
  return yield* mainSettingsFile(directory)
})

/** A file with permission rules counts as ours even if it is invalid. Ignoring it would silently drop its denials. */
const isOurs = (path: string, directory: string) =>
  Effect.gen(function* () {
    const fs = yield* FSUtil
    if (!(yield* fs.existsSafe(path))) return true
    if ((yield* fs.stat(path)).size > maxBytes) return false
    const written = (yield* readConfigFile(path)) ?? ""
    // Other programs write plain JSON, which JSON.parse reads ten times faster than the parser for comments.
    const plainJson = parseJson(written)
    const { value, errors } =
      plainJson === undefined
        ? parseJsonc((yield* substitute(written, { path, directory, isHeld: true })).text)
        : { value: plainJson, errors: [] }
    // The parser can't read rules after a full-width colon or quotation mark.
    if (errors.length > 0 && /\bpermission\b/.test(written) && /\b(deny|ask)\b/.test(written)) return true
    if (!isRecord(value)) return false
    const keys = Object.keys(value)
    if (keys.length === 0) return errors.length === 0
    if (holdsRules(value) || keys.some((key) => ownKeys.includes(key))) return true
    if (unknownKeys(value).length > 0 || foreignServerKeys.some((key) => key in value)) return false
    if (keys.every((key) => commonKeys.includes(key))) return false
    if (typeof value["model"] === "string" && !isModelName(value["model"])) return false
    const { model } = yield* decodeConfig((yield* lower(value)).value, path)
    return isModelName(model)
  }).pipe(
    // The data may be nested too deeply for the parser.
    Effect.catchDefect(Effect.fail),
    Effect.orElseSucceed(() => false)
  )

/** A larger file is data, and parsing it would block the server for seconds. */
const maxBytes = 1024 * 1024

/** Models of this server have the form "provider/model". */
export const isModelName = (model = "") => model === "" || /\/|\{(env|file):/.test(model)

const ownKeys = ["small_model", "default_agent", "disabled_providers", "enabled_providers", "subagent_depth"]
/** Many programs use these keys, and any value is valid for them here. */
const commonKeys = ["$schema", "server", "logLevel", "layout", "reference", "references"]

const actions: readonly unknown[] = ["allow", "ask", "deny"]
const toolNames =
  /^(\*|read|edit|write|patch|bash|glob|grep|task|skill|webfetch|websearch|todowrite|external_directory)$/

/** Whether a text contains permission rules, even misspelt ones. */
const holdsRules = ({ permission, permissions, tools, agent, agents, mode }: JsonRecord): boolean =>
  namesAction(permission) ||
  namesAction(permissions) ||
  hasTool(permission, "string") ||
  hasTool(tools, "boolean") ||
  [agent, agents, mode].filter(isRecord).flatMap(Object.values).filter(isRecord).some(holdsRules)

const namesAction = (value: unknown): boolean =>
  typeof value === "object" && value !== null ? Object.values(value).some(namesAction) : actions.includes(value)

const hasTool = (members: unknown, type: "string" | "boolean") =>
  isRecord(members) &&
  Object.entries(members).some(([name, value]) => toolNames.test(name) && (typeof value === type || value === "false"))
