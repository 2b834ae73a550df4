import { join } from "node:path"
import { Effect } from "effect"
import { resolveWritten } from "#server/config/paths.ts"
import { skillsIn } from "#server/config/skill/folder.ts"
import { ConfigV2, documents } from "#server/config/v2/config.ts"
import { type PluginHost } from "#server/config/v2/plugin/host.ts"
import { type SkillSource } from "#server/config/v2/skill/skill.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Location } from "#server/runtime/location.ts"

/** The skills of the configuration folders, and then those that documents name. */
export const configuredSkillsPlugin = {
  id: "config-skill",
  effect: Effect.fnUntraced(function* ({ skill }: PluginHost) {
    const config = yield* ConfigV2
    const { directory } = yield* Location
    const fs = yield* FSUtil
    yield* skill.transform(({ source }) =>
      Effect.gen(function* () {
        const entries = yield* config.entries()
        for (const entry of entries) {
          if (entry.type !== "directory") continue
          for (const folder of ["skill", "skills"].map((name) => join(entry.path, name))) {
            if (entry.heldIn === undefined) source(inFolder(folder))
            else for (const skill of yield* skillsIn(folder, entry.heldIn)) source({ type: "embedded", skill })
          }
        }
        for (const named of documents(entries).flatMap(({ skills = [] }) => skills)) source(toSource(named, directory))
      }).pipe(Effect.provideService(FSUtil, fs))
    )
  })
}

const inFolder = (path: string): SkillSource => ({ type: "directory", path })

const toSource = (named: string, directory: string): SkillSource =>
  /^https?:$/.test(URL.parse(named)?.protocol ?? "")
    ? { type: "url", url: named }
    : inFolder(resolveWritten(directory, named))
