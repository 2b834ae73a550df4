// Loads the tools that are not built in: first from files in the configuration folders, then from plugins.

import { parse } from "node:path"
import { Effect } from "effect"
import { Config } from "#server/config/config.ts"
import { Plugin } from "#server/config/plugin/plugin.ts"
import { toolName } from "#server/mcp/key.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { Glob } from "#server/runtime/file/glob.ts"
import { importModule } from "#server/runtime/import-module.ts"
import { fromDefinition, isPluginTool, type PluginToolDefinition } from "#server/tool/custom/definition.ts"

export const customTools = Effect.gen(function* () {
  const config = yield* Config
  const plugins = yield* Plugin

  const scan = (cwd: string) => Glob.scan("{tool,tools}/*.{js,ts}", { cwd, absolute: true, dot: true, symlink: true })
  const directories = yield* config.codeFolders()
  const files = (yield* Effect.promise(() => Promise.all(directories.map(scan)))).flat()
  if (files.length > 0) yield* config.waitForDependencies()

  const definitions = [
    ...(yield* Effect.forEach(files, definitionsIn)).flat(),
    ...(yield* plugins.list()).flatMap(({ tool = {} }) => Object.entries(tool) as NamedDefinition[])
  ]
  return yield* Effect.forEach(definitions, ([id, definition]) =>
    Effect.catchDefect(fromDefinition(toolName(id), definition), loadFailure(`The tool "${id}"`))
  )
})

type NamedDefinition = readonly [id: string, PluginToolDefinition]

/** A default export is named after its file, a named export after the file and the export: `file_export`. */
const definitionsIn = Effect.fnUntraced(function* (file: string) {
  const exports = yield* Effect.catchDefect(
    Effect.promise(() => importModule(file)),
    loadFailure(`The tool file ${file}`)
  )
  const { name } = parse(file)
  return Object.entries(exports).flatMap(([key, value]): readonly NamedDefinition[] =>
    isPluginTool(value) ? [[key === "default" ? name : `${name}_${key}`, value]] : []
  )
})

const loadFailure = (what: string) => (cause: unknown) =>
  Effect.die(new Error(`${what} could not be loaded: ${errorMessage(cause)}`, { cause }))
