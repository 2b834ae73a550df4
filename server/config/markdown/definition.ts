// Loads agents, modes and commands from the Markdown files of a configuration folder.

import { relative } from "node:path"
import { Effect, type PlatformError, Record, Schema } from "effect"
import { AgentConfig, CommandConfig } from "#common/config/config.ts"
import type { JsonRecord } from "#common/json.ts"
import { isReadUnasked } from "#server/config/agent/built-in.ts"
import { normalize } from "#server/config/agent/config.ts"
import { type ConfigFrontmatterError, ConfigInvalidError } from "#server/config/error.ts"
import { OmitNativeRules, refusedPermissionsError } from "#server/config/lowering/lower.ts"
import { readFrontmatterFile } from "#server/config/markdown/front-matter.ts"
import { readSettingsText } from "#server/config/text/settings-text.ts"
import { validateSettings } from "#server/config/text/validate.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { realPath } from "#server/runtime/file/real-path.ts"

export const loadAgentMarkdown = (directory: string, root?: string) =>
  loadDefinitions({ directory, root }, "{agent,agents}/**/*.md", ({ path, settings, body }) =>
    toAgent(path, settings, body)
  )

export const loadMode = (directory: string, root?: string) =>
  loadDefinitions({ directory, root }, "{mode,modes}/*.md", ({ path, settings, body }) =>
    Effect.catch(toAgent(path, { ...settings, mode: "primary" }, body), (error) => skipUnlessRules(path, error))
  )

export const loadCommandMarkdown = (directory: string, root?: string) =>
  loadDefinitions({ directory, root }, "{command,commands}/**/*.md", ({ path, settings, body }) =>
    Effect.mapError(
      decodeCommand({ ...settings, template: body }),
      ({ message }) => new ConfigInvalidError({ path, message })
    )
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

type DefinitionError = ConfigFrontmatterError | ConfigInvalidError

/** Skips an invalid file, unless it contains permission rules: without them, its agent would be allowed too much. */
const skipUnlessRules = Effect.fnUntraced(function* (
  path: string,
  error: DefinitionError | PlatformError.PlatformError
) {
  const fs = yield* FSUtil
  const text = yield* Effect.orElseSucceed(readSettingsText(fs, path), () => "")
  const [, settings = ""] = text.split(/^---/m)
  if ("data" in error && /^(permissions?|tools)\s*[:：]/m.test(settings)) return yield* Effect.fail(error)
  return yield* logSkippedFile(path, error)
})

export const logSkippedFile = (path: string, error: unknown) =>
  Effect.as(Effect.logWarning("skipped a definition", { path, error: errorMessage(error) }), undefined)

interface Definition {
  readonly path: string
  readonly settings: JsonRecord
  readonly body: string
}

const loadDefinitions = Effect.fnUntraced(function* <Entry>(
  { directory, root }: { readonly directory: string; readonly root: string | undefined },
  pattern: string,
  toEntry: (definition: Definition) => Effect.Effect<Entry | undefined, DefinitionError, FSUtil>
) {
  const entries = new Map<string, Entry>()
  for (const path of yield* findFiles(directory, pattern, root)) {
    const file = yield* Effect.catch(readFrontmatterFile(path), (error) => skipUnlessRules(path, error))
    if (file === undefined) continue
    const name = String(file.data["name"] ?? nameFromPath(relative(directory, path)))
    const entry = yield* toEntry({ path, settings: { ...file.data, name }, body: file.content.trim() })
    if (entry !== undefined) entries.set(name, entry)
  }
  return Record.fromEntries(entries)
})

/** "agents/review/deep.md" defines "review/deep". */
export const nameFromPath = (path: string) => path.replaceAll("\\", "/").replace(/^[^/]*\/|\.md$/g, "")

/** Refuses permission rules of the second generation. They would be taken for a model option and have no effect. */
const toAgent = Effect.fnUntraced(function* (path: string, written: JsonRecord, prompt: string) {
  const { permissions, ...settings } = written
  if (permissions !== undefined && !(yield* OmitNativeRules)) {
    return yield* Effect.fail(refusedPermissionsError(path, [["permissions"]]))
  }
  return normalize(yield* validateSettings(AgentConfig, { ...settings, prompt }, path))
})

const decodeCommand = Schema.decodeUnknownEffect(CommandConfig, { errors: "all" })
