// Loads the skills of a folder: its Markdown files, and every "SKILL.md" in its subfolders.

import { basename, dirname, resolve } from "node:path"
import { Effect, Schema } from "effect"
import { optional, text } from "#common/config/value.ts"
import type { SkillInfo } from "#common/skill.ts"
import { findFiles, logSkippedFile } from "#server/config/markdown/definition.ts"
import { readFrontmatterFile } from "#server/config/markdown/front-matter.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"

const SkillSettings = Schema.Struct({
  name: optional(text),
  description: optional(text),
  slash: optional(Schema.Boolean)
})

/** If `root` is given, links that leave it are skipped. */
export const skillsIn = Effect.fnUntraced(function* (folder: string, root?: string) {
  const fs = yield* FSUtil
  if (!(yield* fs.isDir(folder))) return []
  const skills = yield* Effect.forEach(
    yield* findFiles(folder, "{*.md,**/SKILL.md}", root),
    (path) => Effect.catch(readSkill(path, folder), (error) => logSkippedFile(path, error)),
    { concurrency: 8 }
  )
  return skills.filter((skill) => skill !== undefined)
})

const readSkill = Effect.fnUntraced(function* (location: string, folder: string) {
  const { data, content } = yield* readFrontmatterFile(location)
  if (content === "" && Object.keys(data).length === 0) return undefined
  const settings = yield* Schema.decodeUnknownEffect(SkillSettings)(data)
  const name = settings.name ?? (dirname(location) === resolve(folder) ? basename(location, ".md") : "")
  if (name === "") return yield* logSkippedFile(location, 'the skill has no "name"')
  return { ...settings, name, location, content } satisfies SkillInfo
})
