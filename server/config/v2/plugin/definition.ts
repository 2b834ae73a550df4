// Loads agents and commands from the Markdown files of the configuration folders. Each file becomes a configuration
// document.

import { relative } from "node:path"
import { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { SessionModel } from "#common/records/session.ts"
import { builtInAgents } from "#server/config/agent/built-in.ts"
import type { ConfigDirectory, ConfigEntry } from "#server/config/location/config.ts"
import { decodeSettings, decodeValidSettings } from "#server/config/location/document.ts"
import { AgentEntry, type ConfigInfoV2 } from "#server/config/location/schema.ts"
import { findFiles, logSkippedFile, nameFromPath } from "#server/config/markdown/definition.ts"
import { convertAgentSettings, convertCommandSettings } from "#server/config/markdown/foreign-settings.ts"
import { readFrontmatterFile } from "#server/config/markdown/front-matter.ts"
import { parseModel } from "#server/config/model-ref.ts"
import { withhold } from "#server/config/trust/withhold.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

interface Definition {
  readonly name: string
  readonly settings: JsonRecord
  readonly body: string
}

/** Returns the documents that define agents. Each folder is replaced with the documents of its files. */
export const agentDocuments = (entries: readonly ConfigEntry[]) =>
  collectDocuments(entries, (folder) =>
    Effect.map(
      Effect.all([
        readDefinitions(folder, "{agent,agents}/**/*.md", toAgentSettings),
        readDefinitions(folder, "{mode,modes}/*.md", ({ settings, ...mode }) =>
          toAgentSettings({ ...mode, settings: { ...settings, mode: "primary" } })
        )
      ]),
      (found) => found.flat()
    )
  )

/** Like `agentDocuments`, for commands. If two files of a folder define the same command, the later one applies. */
export const commandDocuments = (entries: readonly ConfigEntry[]) =>
  collectDocuments(entries, (folder) =>
    Effect.map(readDefinitions(folder, "{command,commands}/**/*.md", toCommandSettings), (found) => [
      { commands: Object.assign({}, ...found.map(({ commands }) => commands)) }
    ])
  )

const collectDocuments = (
  entries: readonly ConfigEntry[],
  read: (folder: ConfigDirectory) => Effect.Effect<readonly ConfigInfoV2[], never, FSUtil>
) =>
  Effect.map(
    Effect.forEach(entries, (entry) => (entry.type === "document" ? Effect.succeed([entry.info]) : read(entry))),
    (documents) => documents.flat()
  )

const readDefinitions = Effect.fnUntraced(function* (
  { path: folder, untrustedRoot }: ConfigDirectory,
  pattern: string,
  toSettings: (definition: Definition) => JsonRecord
) {
  const read = Effect.fnUntraced(function* (path: string) {
    const file = yield* Effect.catch(readFrontmatterFile(path), (error) => logSkippedFile(path, error))
    if (file === undefined) return undefined
    const name = nameFromPath(relative(folder, path))
    const settings = toSettings({ name, settings: file.data, body: file.content.trim() })
    const keptSettings = untrustedRoot === undefined ? settings : withhold(settings).kept
    // Only for an agent that exists without the file, its rules count even if the rest is invalid.
    const decode = Object.hasOwn(builtInAgents, name) ? decodeSettings : decodeValidSettings
    return yield* decode(keptSettings, path)
  })
  const documents = yield* Effect.forEach(yield* findFiles(folder, pattern, untrustedRoot), read, { concurrency: 8 })
  return documents.filter((document) => document !== undefined)
})

/** A file with a setting of the first generation is converted from that format. */
function toAgentSettings({ name, settings: written, body }: Definition) {
  const settings = convertAgentSettings(written)
  const isNative = Object.keys(settings).every((key) => Object.hasOwn(AgentEntry.fields, key))
  const prompt = { [isNative ? "system" : "prompt"]: body }
  // If a file only changes settings, its body is empty, and the agent keeps its prompt.
  return { [isNative ? "agents" : "agent"]: { [name]: { ...settings, ...(body !== "" && prompt) } } }
}

const toCommandSettings = ({ name, settings, body }: Definition) => ({
  commands: { [name]: { ...convertCommandSettings(settings), template: body } }
})

interface ModelSettings {
  readonly model?: string
  readonly variant?: string
}

/**
 * Merges a model setting into the known one. A new model keeps the earlier variant, and a variant without a model is
 * ignored.
 */
export function chooseModel(
  currentModel: SessionModel | undefined,
  { model, variant }: ModelSettings
): { model?: SessionModel } {
  const { providerID, modelID: id } = parseModel(model ?? "")
  const newModel = model === undefined ? currentModel : { ...currentModel, providerID, id }
  return newModel === undefined ? {} : { model: { ...newModel, ...(variant !== undefined && { variant }) } }
}
