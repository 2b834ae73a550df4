// The skills of an open folder, from its configuration folders and the places in its settings.

import { join } from "node:path"
import { Context, Effect, Layer, Schema } from "effect"
import type { AgentInfo } from "#common/records/agent.ts"
import type { SkillInfo } from "#common/records/skill.ts"
import type { ToolFailureReason } from "#common/tool/tool-failure.ts"
import { Config } from "#server/config/config.ts"
import type { DefinitionError } from "#server/config/error.ts"
import { resolveSettingPath, sortByPrecedence } from "#server/config/paths.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import { SkillDiscovery } from "#server/config/skill/discovery.ts"
import { skillsIn } from "#server/config/skill/folder.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { contains } from "#server/runtime/file/path.ts"
import { currentInstance, perInstance, projectRoot } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/**
 * Carries the names of the loaded skills, so that the message can offer alternatives to the
 * caller.
 */
class SkillNotFoundError extends Schema.TaggedError<SkillNotFoundError>()("Skill.NotFoundError", {
  skill: Schema.String,
  available: Schema.Array(Schema.String)
}) {
  readonly reason: ToolFailureReason = "noSkill"
  override get message() {
    return `Skill "${this.skill}" not found. Available skills: ${this.available.join(", ") || "none"}`
  }
}

export class Skill extends Context.Service<
  Skill,
  {
    /** Loaded once per instance. */
    readonly all: () => Effect.Effect<readonly SkillInfo[]>
    /** The errors of skills that were left out, because their files can't be understood. */
    readonly leftOut: () => Effect.Effect<readonly DefinitionError[]>
    /**
     * Searches all loaded skills without asking an agent's rules, so a caller that must respect
     * them has to check separately.
     */
    readonly require: (name: string) => Effect.Effect<SkillInfo, SkillNotFoundError>
    /** The skills that the agent's rules don't deny. */
    readonly available: (agent: Pick<AgentInfo, "permission">) => Effect.Effect<readonly SkillInfo[]>
  }
>()("@kestrune/Skill") {
  static readonly layer = Layer.effect(Skill, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Skill,
    layer: Skill.layer,
    dependencies: [Config.node, FSUtil.node, SkillDiscovery.node]
  })
}

function* make() {
  const config = yield* Config
  const discovery = yield* SkillDiscovery

  // `state` is an effect that the methods below run, so the lookup happens for the instance of the
  // current call.
  const state = yield* perInstance(
    Effect.gen(function* () {
      const instance = yield* currentInstance
      const { directory } = instance
      const isTrusted = yield* config.isProjectTrusted()
      const { paths = [], urls = [] } = (yield* config.get()).skills ?? {}
      // The order decides which skill wins later: configuration folders come first, then `paths`,
      // then downloads. A downloaded "plot" therefore replaces one from `paths`. The set loads a
      // folder that is listed twice just once, at its first place.
      const folders = new Set([
        ...sortByPrecedence(yield* config.directories()).flatMap((folder) => [
          join(folder, "skill"),
          join(folder, "skills")
        ]),
        ...paths.map((path) => resolveSettingPath(directory, path)),
        ...(yield* Effect.forEach(urls, discovery.pull, { concurrency: "unbounded" })).flat()
      ])
      const root = projectRoot(instance)
      // Restricts links only for folders inside the root of a project that isn't trusted. With the
      // root `/work/app`, `/work/app/skills` gets that root as its limit, while a folder outside
      // of it, or any folder of a trusted project, gets none.
      const untrustedRootOf = (folder: string) => (!isTrusted && contains(root, folder) ? root : undefined)
      // Results keep the order of `folders`, even though up to eight load at once. The map below
      // depends on that.
      const found = yield* Effect.forEach(folders, (folder) => skillsIn(folder, untrustedRootOf(folder)), {
        concurrency: 8
      })
      // A later skill replaces an earlier one with the same name.
      const skills = new Map(found.flatMap(({ skills }) => skills).map((skill) => [skill.name, skill]))
      // A replacement keeps the position of the skill it replaces: "a", "b" and a second "a" give
      // the second "a", then "b". Errors from all folders are joined in folder order.
      return { skills: [...skills.values()], leftOut: found.flatMap(({ leftOut }) => leftOut) }
    }).pipe(Effect.withSpan("Skill.state"))
  )
  const allSkills = Effect.map(state, ({ skills }) => skills)

  return Skill.of({
    all: () => allSkills,
    leftOut: () => Effect.map(state, ({ leftOut }) => leftOut),
    require: Effect.fn("Skill.require")(function* (name) {
      const skills = yield* allSkills
      const skill = skills.find((skill) => skill.name === name)
      // Yielding the error makes the effect fail with it, so callers can handle it by its tag.
      return skill ?? (yield* new SkillNotFoundError({ skill: name, available: skills.map(({ name }) => name) }))
    }),
    // Each name is evaluated on its own under the "skill" permission. Any action other than "deny"
    // keeps the skill in the list, so being listed doesn't mean that its use is already allowed.
    available: ({ permission }) =>
      Effect.map(allSkills, (skills) =>
        skills.filter(({ name }) => evaluate("skill", name, permission).action !== "deny")
      )
  })
}
