// Loads the tools that are not built in: first from files in the configuration folders, then from plugins.

import { parse } from "node:path"
import { Effect } from "effect"
import { Config } from "#server/config/config.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { toolName } from "#server/mcp/key.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { Glob } from "#server/runtime/file/glob.ts"
import { importModule } from "#server/runtime/import-module.ts"
import { fromDefinition, isPluginTool, type PluginToolDefinition } from "#server/tool/custom/definition.ts"

/**
 * A file or tool with an error is left out. If it would replace one of the built-in tools, this dies instead: the user
 * may have written it to restrict that one.
 */
export const loadCustomTools = Effect.fnUntraced(function* (builtInIds: readonly string[]) {
  const config = yield* Config
  const plugins = yield* Plugin

  const scan = (cwd: string) => Glob.scan("{tool,tools}/*.{js,ts}", { cwd, absolute: true, dot: true, symlink: true })
  const directories = yield* config.codeFolders()
  const files = (yield* Effect.promise(() => Promise.all(directories.map(scan)))).flat()
  if (files.length > 0) yield* config.waitForDependencies()

  const [definitionsOfFiles, unreadableFiles] = yield* Effect.partition(files, (file) => {
    const { name } = parse(file)
    const mayReplace = builtInIds.some((id) => id === name || id.startsWith(`${name}_`))
    return Effect.catchDefect(definitionsIn(file), reportFailure(file, mayReplace))
  })
  const definitions = [
    ...definitionsOfFiles.flat(),
    ...(yield* plugins.list()).flatMap(({ tool = {} }) => Object.entries(tool) as NamedDefinition[])
  ]
  const [tools, unusable] = yield* Effect.partition(definitions, ([id, definition]) =>
    Effect.catchDefect(fromDefinition(toolName(id), definition), reportFailure(id, builtInIds.includes(id)))
  )
  return { tools, leftOut: [...unreadableFiles, ...unusable] }
})

type NamedDefinition = readonly [id: string, PluginToolDefinition]

/** A default export is named after its file, a named export after the file and the export: `file_export`. */
const definitionsIn = Effect.fnUntraced(function* (file: string) {
  const exports = yield* Effect.promise(() => importModule(file))
  const { name } = parse(file)
  return Object.entries(exports).flatMap(([key, value]): readonly NamedDefinition[] =>
    isPluginTool(value) ? [[key === "default" ? name : `${name}_${key}`, value]] : []
  )
})

const reportFailure = (path: string, isFatal: boolean) => (cause: unknown) => {
  const error = new ConfigInvalidError({ path, message: errorMessage(cause) }, { cause })
  if (isFatal) return Effect.die(error)
  return Effect.andThen(Effect.logError("tool left out", { path, error: errorMessage(cause) }), Effect.fail(error))
}
