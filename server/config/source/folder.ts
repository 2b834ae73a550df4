// Loads a configuration folder: its settings files, Markdown definitions and plugin files.

import { join } from "node:path"
import { Effect, Record } from "effect"
import type { ConfigInfo } from "#common/records/config/config.ts"
import { ConfigDirectoryTypoError } from "#server/config/error.ts"
import { findFiles, loadAgentMarkdown, loadCommandMarkdown, loadMode } from "#server/config/markdown/definition.ts"
import { settingsFileNames } from "#server/config/paths.ts"
import { loadFile, type Source } from "#server/config/source/source.ts"
import type { ConfigSource } from "#server/config/text/placeholder.ts"
import { withhold } from "#server/config/trust/withhold.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

/**
 * Lists the folder once, since most of these folders are nearly empty. Links that leave `untrustedRoot` are skipped.
 */
export const loadFolder = Effect.fnUntraced(function* (
  directory: string,
  env: ConfigSource["env"],
  untrustedRoot?: string
) {
  const fs = yield* FSUtil
  // A folder that can't be listed counts as empty, so it causes no error here and its definitions
  // are skipped.
  const entries = yield* Effect.orElseSucceed(fs.readDirectoryEntries(directory), () => [])
  // Everything but a plain file is kept, so a link to a folder is considered as well.
  const folders = entries.filter(({ type }) => type !== "file").map(({ name }) => name)
  // This check comes before any settings are read. A folder "agnets", for example, stops the load
  // with the suggestion "agents".
  for (const dir of folders) {
    const suggestion = findIntendedFolder(dir)
    if (suggestion) return yield* Effect.fail(new ConfigDirectoryTypoError({ path: directory, dir, suggestion }))
  }

  // The settings files come first in the returned list and the definitions last. Sources are
  // merged in ascending order, so a Markdown definition overrides a setting of the same folder.
  const files = yield* Effect.forEach(settingsFileNames, (name) =>
    loadFile(join(directory, name), env, untrustedRoot !== undefined)
  )
  // Accepts both spellings: "agent" is found as "agent" or "agents". Without either, the search
  // for definitions is skipped.
  const hasFolder = (kind: string) => folders.includes(kind) || folders.includes(`${kind}s`)
  const agents = hasFolder("agent") ? yield* loadAgentMarkdown(directory, untrustedRoot) : noDefinitions
  const modes = hasFolder("mode") ? yield* loadMode(directory, untrustedRoot) : noDefinitions
  const commands = hasFolder("command") ? yield* loadCommandMarkdown(directory, untrustedRoot) : noDefinitions
  // Modes are spread last, so a mode replaces an agent of the same name as a whole.
  const agent = { ...agents.entries, ...modes.entries }
  // Keys without content are omitted. An empty object would look like a value that is set, and
  // `findSource` in load.ts would then name this folder as its source.
  const info: ConfigInfo = {
    ...(!Record.isEmptyRecord(agent) && { agent }),
    ...(!Record.isEmptyRecord(commands.entries) && { command: commands.entries }),
    ...(hasFolder("plugin") && { plugin: yield* findFiles(directory, "{plugin,plugins}/[!.]*.{js,mjs,ts}") })
  }
  const appliedSettings = untrustedRoot === undefined ? info : withhold(info).kept
  const leftOut = [agents, modes, commands].flatMap((definitions) => definitions.leftOut)
  return [...files.flat(), { path: directory, directory, info: appliedSettings, leftOut }] satisfies readonly Source[]
})

const noDefinitions = { entries: {}, leftOut: [] }

/**
 * Only contains words that can't be intended, since the error blocks the whole project. "models" or "comments" may be
 * real folders.
 */
const typos: Readonly<Record<string, RegExp>> = {
  agents: /^(agnet|agnt|aget|agant|agnent)s?$/,
  commands: /^(comand|commmand|commnad|commad|commnd)s?$/,
  plugins: /^(pluggin|plugn|plguin|pulgin|plug-in)s?$/,
  skills: /^(skil|skilll|sklil|skiil)s?$/
}

/**
 * The patterns match whole names, so the correct "agents" gives undefined, while "pulgin" gives
 * "plugins".
 */
const findIntendedFolder = (name: string) => Object.keys(typos).find((folder) => typos[folder]?.test(name))
