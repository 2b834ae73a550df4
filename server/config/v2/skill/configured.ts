import { join } from "node:path"
import { Effect } from "effect"
import { resolveWritten } from "#server/config/paths.ts"
import { ConfigV2, documents } from "#server/config/v2/config.ts"
import { type PluginHost } from "#server/config/v2/plugin/host.ts"
import { type SkillSource } from "#server/config/v2/skill/skill.ts"
import { Location } from "#server/runtime/location.ts"

/** The skills of the configuration folders, and then those that documents name. */
export const configuredSkillsPlugin = {
  id: "config-skill",
  effect: Effect.fnUntraced(function* ({ skill }: PluginHost) {
    const config = yield* ConfigV2
    const { directory } = yield* Location
    yield* skill.transform(({ source }) =>
      Effect.map(config.entries(), (entries) => {
        const folders = entries.flatMap(({ type, path }) => (type === "directory" ? [path] : []))
        for (const folder of folders) for (const name of ["skill", "skills"]) source(inFolder(join(folder, name)))
        for (const named of documents(entries).flatMap(({ skills = [] }) => skills)) source(toSource(named, directory))
      })
    )
  })
}

const inFolder = (path: string): SkillSource => ({ type: "directory", path })

const toSource = (named: string, directory: string): SkillSource =>
  /^https?:$/.test(URL.parse(named)?.protocol ?? "")
    ? { type: "url", url: named }
    : inFolder(resolveWritten(directory, named))
