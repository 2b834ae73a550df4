// The agents and commands that lie as Markdown files in the configuration folders, each read as a document of its own.

import { relative } from "node:path"
import { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import type { ConfigDirectory, ConfigEntry } from "#server/config/location/config.ts"
import { decodeSettings } from "#server/config/location/document.ts"
import { AgentEntry, type ConfigInfoV2 } from "#server/config/location/schema.ts"
import { findFiles, nameFromPath, skip } from "#server/config/markdown/definition.ts"
import { readFrontmatterFile } from "#server/config/markdown/front-matter.ts"
import { withhold } from "#server/config/trust/withhold.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

interface Definition {
  readonly name: string
  readonly settings: JsonRecord
  readonly body: string
}

/** What the entries say of agents, with the files of each folder in the folder's place. */
export const agentDocuments = (entries: readonly ConfigEntry[]) =>
  eachDocument(entries, (folder) =>
    Effect.map(
      Effect.all([
        readAll(folder, "{agent,agents}/**/*.md", asAgent),
        readAll(folder, "{mode,modes}/*.md", ({ settings, ...mode }) =>
          asAgent({ ...mode, settings: { ...settings, mode: "primary" } })
        )
      ]),
      (found) => found.flat()
    )
  )

/** Likewise of commands. Of two files of a folder with one name the later counts. */
export const commandDocuments = (entries: readonly ConfigEntry[]) =>
  eachDocument(entries, (folder) =>
    Effect.map(readAll(folder, "{command,commands}/**/*.md", asCommand), (found) => [
      { commands: Object.assign({}, ...found.map(({ commands }) => commands)) }
    ])
  )

const eachDocument = (
  entries: readonly ConfigEntry[],
  read: (folder: ConfigDirectory) => Effect.Effect<readonly ConfigInfoV2[], never, FSUtil>
) =>
  Effect.map(
    Effect.forEach(entries, (entry) => (entry.type === "document" ? Effect.succeed([entry.info]) : read(entry))),
    (documents) => documents.flat()
  )

const readAll = Effect.fnUntraced(function* (
  { path: folder, heldIn }: ConfigDirectory,
  pattern: string,
  toSettings: (definition: Definition) => JsonRecord
) {
  const read = Effect.fnUntraced(function* (path: string) {
    const file = yield* Effect.catch(readFrontmatterFile(path), (error) => skip(path, error))
    if (file === undefined) return undefined
    const name = nameFromPath(relative(folder, path))
    const settings = toSettings({ name, settings: file.data, body: file.content.trim() })
    return yield* decodeSettings(heldIn === undefined ? settings : withhold(settings).kept, path)
  })
  const documents = yield* Effect.forEach(yield* findFiles(folder, pattern, heldIn), read, { concurrency: 8 })
  return documents.filter((document) => document !== undefined)
})

/** A file that has a setting of the first generation is read as one of it, and then brought into the second. */
function asAgent({ name, settings, body }: Definition) {
  const isNative = Object.keys(settings).every((key) => Object.hasOwn(AgentEntry.fields, key))
  const prompt = { [isNative ? "system" : "prompt"]: body }
  // A file that only changes settings has an empty body, and leaves the agent its prompt.
  return { [isNative ? "agents" : "agent"]: { [name]: { ...settings, ...(body !== "" && prompt) } } }
}

const asCommand = ({ name, settings, body }: Definition) => ({ commands: { [name]: { ...settings, template: body } } })
