// Whose "config.json" an open folder holds. The name is a common one, and the file may be part of the user's work.

import { join } from "node:path"
import { Effect } from "effect"
import { isRecord, type JsonRecord, parseJson } from "#common/json.ts"
import { lower } from "#server/config/lowering/lower.ts"
import { mainFile } from "#server/config/paths.ts"
import { decodeConfig, readConfigFile, unknownKeys } from "#server/config/source/source.ts"
import { salvage } from "#server/config/text/jsonc.ts"
import { substitute } from "#server/config/text/placeholder.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

/** The file that takes the folder's settings. Another program's is neither read nor changed: "kestrune.json" stands in. */
export const fileForUpdates = Effect.fnUntraced(function* (directory: string) {
  const file = join(directory, "config.json")
  if (yield* isOurs(file, directory)) return file
  yield* Effect.logInfo("not a configuration of this server, left alone", { file })
  return yield* mainFile(directory)
})

/** A slip in a file of ours has to be reported: to pass over the file would quietly lift its prohibitions. */
const isOurs = (path: string, directory: string) =>
  Effect.gen(function* () {
    const fs = yield* FSUtil
    if (!(yield* fs.existsSafe(path))) return true
    if ((yield* fs.stat(path)).size > maxBytes) return false
    const written = (yield* readConfigFile(path)) ?? ""
    // Other programs write plain JSON, for which the parser of commented files takes ten times as long.
    const plain = parseJson(written)
    const { value, errors } =
      plain === undefined
        ? salvage((yield* substitute(written, { path, directory, isHeld: true })).text)
        : { value: plain, errors: [] }
    // After a full-width colon or quotation mark the parser makes nothing out of the rules.
    if (errors.length > 0 && /\bpermission\b/.test(written) && /\b(deny|ask)\b/.test(written)) return true
    if (!isRecord(value)) return false
    const keys = Object.keys(value)
    if (keys.length === 0) return errors.length === 0
    if (holdsRules(value) || keys.some((key) => ownKeys.includes(key))) return true
    if (unknownKeys(value).length > 0 || keys.every((key) => commonKeys.includes(key))) return false
    if (typeof value["model"] === "string" && !isModelName(value["model"])) return false
    const { model } = yield* decodeConfig((yield* lower(value)).value, path)
    return isModelName(model)
  }).pipe(
    // Data may be nested more deeply than the parser can follow.
    Effect.catchDefect(Effect.fail),
    Effect.orElseSucceed(() => false)
  )

/** A larger file is data, and would keep the whole server busy for seconds. */
const maxBytes = 1024 * 1024

/** Ours name their provider. */
export const isModelName = (model = "") => model === "" || /\/|\{(env|file):/.test(model)

const ownKeys = ["small_model", "default_agent", "disabled_providers", "enabled_providers", "subagent_depth"]
/** Any program has these, and whatever they hold passes for ours. */
const commonKeys = ["$schema", "server", "logLevel", "layout", "reference", "references"]

const actions: readonly unknown[] = ["allow", "ask", "deny"]
const toolNames =
  /^(\*|read|edit|write|patch|bash|glob|grep|task|skill|webfetch|websearch|todowrite|external_directory)$/

/** Whether somebody meant to allow or forbid something, however badly it is spelled. */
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
