// Loads agents, modes and commands from the Markdown files of a configuration folder.

import { relative } from "node:path"
import { Effect, Record, Result } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { AgentConfig, CommandConfig } from "#common/records/config/config.ts"
import { builtInAgents, isReadUnasked } from "#server/config/agent/built-in.ts"
import { normalize } from "#server/config/agent/config.ts"
import { ConfigInvalidError, type DefinitionError } from "#server/config/error.ts"
import { OmitNativeRules, refusedPermissionsError } from "#server/config/lowering/lower.ts"
import { convertAgentSettings, convertCommandSettings } from "#server/config/markdown/foreign-settings.ts"
import { readFrontmatterFile } from "#server/config/markdown/front-matter.ts"
import { misspeltInAgent } from "#server/config/text/misspelt.ts"
import { readSettingsText } from "#server/config/text/settings-text.ts"
import { validateSettings } from "#server/config/text/validate.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { realPath } from "#server/runtime/file/real-path.ts"

/** The definitions of a folder, and the errors of those files that were left out. */
interface Definitions<Entry> {
  readonly entries: Readonly<Record<string, Entry>>
  readonly leftOut: readonly DefinitionError[]
}

export const loadAgentMarkdown = (directory: string, root?: string) =>
  loadDefinitions({ directory, root }, "{agent,agents}/**/*.md", toAgent, restrictsBuiltIn)

export const loadMode = (directory: string, root?: string) =>
  loadDefinitions(
    { directory, root },
    "{mode,modes}/*.md",
    ({ settings, ...mode }) => toAgent({ ...mode, settings: { ...settings, mode: "primary" } }),
    restrictsBuiltIn
  )

export const loadCommandMarkdown = (directory: string, root?: string) =>
  loadDefinitions({ directory, root }, "{command,commands}/**/*.md", ({ path, settings, body }) =>
    validateSettings(CommandConfig, { ...convertCommandSettings(settings), template: body }, path)
  )

/**
 * Finds files by pattern, sorted by path. With a `root`, links that leave it or lead to a secret are skipped: an
 * untrusted project could otherwise send the user's private files to a model.
 */
export const findFiles = Effect.fnUntraced(function* (folder: string, pattern: string, root?: string) {
  const fs = yield* FSUtil
  const found = yield* Effect.catch(
    fs.glob(pattern, { cwd: folder, absolute: true, dot: true, symlink: true }),
    (error) => Effect.as(logSkippedFile(folder, error), [])
  )
  return root === undefined
    ? found
    : yield* Effect.filter(found, (path) => isReadableIn(root, path), { concurrency: 8 })
})

/** Whether a file, or the target of a link, is inside of the folder, and agents read it without asking. */
export const isReadableIn = (folder: string, path: string) =>
  Effect.promise(async () => {
    const [realFolder, realFile] = await Promise.all(
      [realPath(folder), realPath(path)].map((found) => found.catch(() => ""))
    )
    if (!realFolder || !realFile || !contains(realFolder, realFile)) return false
    return isReadUnasked(relative(realFolder, realFile))
  })

/**
 * Whether a built-in agent would be allowed more without the file. `settings` is undefined if they can't be read.
 */
const restrictsBuiltIn = (name: string, settings?: JsonRecord) =>
  Object.hasOwn(builtInAgents, name) &&
  (settings === undefined || !Object.keys(settings).every((key) => unrestrictingSettings.includes(key)))

const unrestrictingSettings = ["name", "description", "color", "model", "variant", "temperature", "top_p"]

export const logSkippedFile = (path: string, error: unknown) =>
  Effect.as(Effect.logWarning("skipped a definition", { path, error: errorMessage(error) }), undefined)

interface Definition {
  readonly path: string
  readonly settings: JsonRecord
  readonly body: string
}

/**
 * Leaves out files that can't be understood, since a single one would otherwise stop everything in the folder. Fails for
 * those that `isNeeded` names.
 */
const loadDefinitions = Effect.fnUntraced(function* <Entry>(
  { directory, root }: { readonly directory: string; readonly root: string | undefined },
  pattern: string,
  toEntry: (definition: Definition) => Effect.Effect<Entry, DefinitionError>,
  isNeeded: (name: string, settings?: JsonRecord) => boolean = () => false
): Effect.fn.Return<Definitions<Entry>, DefinitionError, FSUtil> {
  const entries = new Map<string, Entry>()
  const leftOut: DefinitionError[] = []
  const leaveOut = Effect.fnUntraced(function* (path: string, error: DefinitionError, needed: boolean) {
    if (needed) return yield* Effect.fail(error)
    leftOut.push(error)
    yield* logSkippedFile(path, error)
  })

  for (const path of yield* findFiles(directory, pattern, root)) {
    const nameOfFile = nameFromPath(relative(directory, path))
    const file = yield* Effect.result(readDefinitionFile(path))
    if (Result.isFailure(file)) {
      const names = [nameOfFile, yield* findName(path)]
      yield* leaveOut(
        path,
        file.failure,
        names.some((name) => isNeeded(name))
      )
      continue
    }
    const { data, content } = file.success
    const name = String(data["name"] ?? nameOfFile)
    const entry = yield* Effect.result(toEntry({ path, settings: { ...data, name }, body: content.trim() }))
    if (Result.isFailure(entry)) {
      yield* leaveOut(path, entry.failure, isNeeded(name, data))
      continue
    }
    entries.set(name, entry.success)
    const issues = misspeltInAgent(data)
    if (issues.length > 0) leftOut.push(new ConfigInvalidError({ path, issues }))
  }
  return { entries: Record.fromEntries(entries), leftOut }
})

export const readDefinitionFile = (path: string) =>
  Effect.mapError(readFrontmatterFile(path), (error) =>
    "data" in error ? error : new ConfigInvalidError({ path, message: error.message })
  )

/** Returns the name in a file whose settings can't be parsed. */
const findName = Effect.fnUntraced(function* (path: string) {
  const fs = yield* FSUtil
  const text = yield* Effect.orElseSucceed(readSettingsText(fs, path), () => "")
  return /^name\s*[:：]\s*["']?(.*?)["']?\s*$/m.exec(text)?.[1] ?? ""
})

/** "agents/review/deep.md" defines "review/deep". */
export const nameFromPath = (path: string) => path.replaceAll("\\", "/").replace(/^[^/]*\/|\.md$/g, "")

/** Refuses permission rules of the second generation. They would be taken for a model option and have no effect. */
const toAgent = Effect.fnUntraced(function* ({ path, settings: written, body }: Definition) {
  const { permissions, ...settings } = convertAgentSettings(written)
  if (permissions !== undefined && !(yield* OmitNativeRules)) {
    return yield* Effect.fail(refusedPermissionsError(path, [["permissions"]]))
  }
  return normalize(yield* validateSettings(AgentConfig, { ...settings, prompt: body }, path))
})
