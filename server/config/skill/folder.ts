// Loads the skills of a folder: its Markdown files, and every "SKILL.md" in its subfolders.

import { basename, dirname, resolve } from "node:path"
import { Effect, Schema } from "effect"
import { optional, text } from "#common/records/config/value.ts"
import type { SkillInfo } from "#common/records/skill.ts"
import { ConfigInvalidError } from "#server/config/error.ts"
import { findFiles, logSkippedFile, readDefinitionFile } from "#server/config/markdown/definition.ts"
import { validateSettings } from "#server/config/text/validate.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

/**
 * `name` is optional here because `readSkill` can take it from the file name.
 */
const SkillSettings = Schema.Struct({
  name: optional(text),
  description: optional(text),
  slash: optional(Schema.Boolean)
})

/** If `root` is given, links that leave it are skipped. `leftOut` are the errors of files that can't be understood. */
export const skillsIn = Effect.fnUntraced(function* (folder: string, root?: string) {
  const fs = yield* FSUtil
  // Callers may pass folders that don't exist; these simply hold no skills.
  if (!(yield* fs.isDir(folder))) return { skills: [], leftOut: [] }
  const [skills, leftOut] = yield* Effect.partition(
    yield* findFiles(folder, "{*.md,**/SKILL.md}", root),
    (path) => Effect.tapError(readSkill(path, folder), (error) => logSkippedFile(path, error)),
    { concurrency: 8 }
  )
  return { skills: skills.filter((skill) => skill !== undefined), leftOut }
})

const readSkill = Effect.fnUntraced(function* (location: string, folder: string) {
  const { data, content } = yield* readDefinitionFile(location)
  // A file without settings and text is skipped silently, and doesn't count as an error.
  if (content === "" && Object.keys(data).length === 0) return undefined
  const settings = yield* validateSettings(SkillSettings, data, location)
  // For the folder `/a/skills`, the file `/a/skills/plot.md` is named "plot" by default, but
  // `/a/skills/plot/SKILL.md` has to state its name. `resolve` removes a trailing slash that would
  // spoil the comparison. An explicit empty name isn't replaced by the default and fails below.
  const name = settings.name ?? (dirname(location) === resolve(folder) ? basename(location, ".md") : "")
  if (name === "") {
    const issues = [{ path: ["name"], message: "Missing key" }]
    return yield* Effect.fail(new ConfigInvalidError({ path: location, issues }))
  }
  return { ...settings, name, location, content } satisfies SkillInfo
})
