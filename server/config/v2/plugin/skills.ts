/*
 * Turns the configuration into skill sources and hands them to the skill registry, which runs the
 * callback to collect them. Each entry yields either the skill folders beside it or the places
 * listed in its settings, and both go through one helper that decides how a source is registered.
 * The entries are read again on each run of the callback.
 */
import { join } from "node:path"
import { Effect } from "effect"
import { type ConfigEntry, ConfigV2 } from "#server/config/location/config.ts"
import { resolveSettingPath } from "#server/config/paths.ts"
import { skillsIn } from "#server/config/skill/folder.ts"
import type { PluginHost } from "#server/config/v2/plugin/host.ts"
import type { SkillSource } from "#server/config/v2/skill.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { Location } from "#server/runtime/location.ts"

/** Registers the skills of the configuration folders, and then those from the settings. */
export const configuredSkillsPlugin = {
  id: "config-skill",
  effect: Effect.fnUntraced(function* ({ skill }: PluginHost) {
    const config = yield* ConfigV2
    const { directory } = yield* Location
    // Taken while the plugin loads and provided to the callback below, so that the callback needs
    // no services from whoever runs it.
    const fs = yield* FSUtil
    yield* skill.transform(({ source }) =>
      Effect.gen(function* () {
        const entries = yield* config.entries()
        // A folder from an entry with `untrustedRoot` isn't registered as a folder. `skillsIn`
        // reads it here with that root, and each skill found is registered as an embedded one.
        const add = Effect.fnUntraced(function* (found: SkillSource, { untrustedRoot }: ConfigEntry) {
          if (untrustedRoot === undefined || found.type !== "directory") return source(found)
          for (const skill of (yield* skillsIn(found.path, untrustedRoot)).skills) source({ type: "embedded", skill })
        })
        for (const entry of entries) {
          if (entry.type !== "directory") continue
          // Both spellings are registered, without a check here that the folder exists.
          for (const name of ["skill", "skills"]) yield* add(folderSource(join(entry.path, name)), entry)
        }
        for (const entry of entries) {
          // Unlike reference paths, relative places start from the location's directory, whichever
          // document lists them.
          const places = entry.type === "document" ? (entry.info.skills ?? []) : []
          for (const written of places) yield* add(toSource(written, directory), entry)
        }
      }).pipe(Effect.provideService(FSUtil, fs))
    )
  })
}

const folderSource = (path: string): SkillSource => ({ type: "directory", path })

/**
 * Only http and https count as web addresses. `shared/skills` doesn't parse, so the protocol
 * becomes an empty text and the place is a folder. `C:\skills` parses with the protocol `c:` and
 * is a folder too.
 */
const toSource = (place: string, directory: string): SkillSource =>
  /^https?:$/.test(URL.parse(place)?.protocol ?? "")
    ? { type: "url", url: place }
    : folderSource(resolveSettingPath(directory, place))
