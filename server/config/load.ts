// Which sources make up the configuration of an open folder, and which of them outranks which.

import { join, resolve } from "node:path"
import { Effect } from "effect"
import { ConfigInfo } from "#common/config/config.ts"
import { isRecord } from "#common/json.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { salvage } from "#server/config/jsonc.ts"
import { merge } from "#server/config/merge.ts"
import { filesOf, homeFolder, mainFile, managedConfigDir, projectFiles, projectFolders } from "#server/config/paths.ts"
import { substitute } from "#server/config/placeholder.ts"
import { decodeConfig, loadFile, loadText, readConfigFile } from "#server/config/source.ts"
import { FSUtil } from "#server/runtime/file-util.ts"
import { Flag } from "#server/runtime/flag.ts"
import { Path } from "#server/runtime/global.ts"
import { type Instance } from "#server/runtime/instance/instance.ts"

/**
 * The user's own settings come first, then the project's from the outside in, then what this server was started with,
 * and last what an administrator laid down: each outranks those before it.
 */
export const load = Effect.fn("Config.load")(function* (
  { directory, worktree }: Pick<Instance, "directory" | "worktree">,
  global: ConfigInfo
) {
  const project = Flag.KESTRUNE_DISABLE_PROJECT_CONFIG
    ? []
    : [
        ...(yield* projectFiles(directory, worktree)),
        ...(yield* projectFolders(directory, worktree)).toReversed().flatMap(filesOf),
        yield* fileForUpdates(directory)
      ]
  const files = [
    ...filesOf(homeFolder()),
    ...project,
    ...(yield* namedFile),
    ...(Flag.KESTRUNE_CONFIG_DIR ? filesOf(Flag.KESTRUNE_CONFIG_DIR) : [])
  ]
  const inline = Flag.KESTRUNE_CONFIG_CONTENT ?? ""
  return [
    global,
    ...(yield* Effect.forEach(new Set(files), loadFile)),
    yield* loadText(inline, { path: "KESTRUNE_CONFIG_CONTENT", directory }),
    ...(yield* Effect.forEach(filesOf(managedConfigDir()), loadFile))
  ].reduce(merge)
})

export const loadGlobal = Effect.suspend(() =>
  Effect.map(Effect.forEach(filesOf(Path.config), loadFile), (configs) => configs.reduce(merge))
)

const namedFile = Effect.gen(function* () {
  if (!Flag.KESTRUNE_CONFIG) return []
  const fs = yield* FSUtil
  const path = resolve(Flag.KESTRUNE_CONFIG)
  if (yield* fs.existsSafe(path)) return [path]
  return yield* Effect.fail(new ConfigInvalidError({ path, message: "KESTRUNE_CONFIG names a file that isn't there" }))
})

/**
 * The file that takes the settings of an open folder. Its name is a common one: a "config.json" that is no
 * configuration of ours is part of the user's work. It is neither read nor changed, and "kestrune.json" takes its place.
 */
export const fileForUpdates = Effect.fnUntraced(function* (directory: string) {
  const file = join(directory, "config.json")
  if (yield* isOurs(file, directory)) return file
  yield* Effect.logInfo("not a configuration of this server, left alone", { file })
  return yield* mainFile(directory)
})

/** A slip in a file of ours has to be reported: to pass over the file would quietly lift its prohibitions. */
const isOurs = (path: string, directory: string) =>
  Effect.gen(function* () {
    const written = (yield* readConfigFile(path)) ?? ""
    const { text } = yield* Effect.orElseSucceed(substitute(written, { path, directory }), () => ({ text: written }))
    const { value, errors } = salvage(text)
    if (!isRecord(value)) return false
    const keys = Object.keys(value)
    if (keys.length === 0) return errors.length === 0
    if (keys.includes("permission") && (yield* isValid({ permission: value["permission"] }))) return true
    return keys.every((key) => Object.hasOwn(ConfigInfo.fields, key)) && (yield* isValid(value))
  }).pipe(Effect.orElseSucceed(() => false))

const isValid = (data: unknown) => Effect.isSuccess(decodeConfig(data, ""))
