// The skills of a location, from the folders, web addresses and single skills that plugins register.

import { Context, Effect, Layer, Schema } from "effect"
import { SkillInfo } from "#common/records/skill.ts"
import type { AgentInfoV2 } from "#common/records/v2/agent.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import { toRuleset } from "#server/config/permission/to-ruleset.ts"
import { SkillDiscovery } from "#server/config/skill/discovery.ts"
import { skillsIn } from "#server/config/skill/folder.ts"
import { cacheSuccess } from "#server/runtime/cache-success.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type Registry, State } from "#server/runtime/registry/state.ts"

export const SkillSource = Schema.Union([
  Schema.Struct({ type: Schema.Literal("directory"), path: Schema.String }).annotate({
    identifier: "SkillV2.DirectorySource"
  }),
  /** The address of an index of skills. */
  Schema.Struct({ type: Schema.Literal("url"), url: Schema.String }).annotate({ identifier: "SkillV2.UrlSource" }),
  Schema.Struct({ type: Schema.Literal("embedded"), skill: SkillInfo }).annotate({
    identifier: "SkillV2.EmbeddedSource"
  })
])
export type SkillSource = typeof SkillSource.Type

export interface SkillDraft {
  /** Adds a source unless it is registered. */
  readonly source: (source: SkillSource) => void
  readonly list: () => readonly SkillSource[]
}

export class SkillV2 extends Context.Service<
  SkillV2,
  Registry<SkillDraft> & {
    readonly sources: () => Effect.Effect<readonly SkillSource[]>
    /** Lists all skills. Later sources override earlier ones with the same name. Each source is loaded once. */
    readonly list: () => Effect.Effect<readonly SkillInfo[]>
    /** The skills that the agent's rules don't deny. */
    readonly available: (agent: Pick<AgentInfoV2, "permissions">) => Effect.Effect<readonly SkillInfo[]>
  }
>()("@kestrune/v2/Skill") {
  static readonly layer = Layer.effect(SkillV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: SkillV2,
    layer: SkillV2.layer,
    dependencies: [FSUtil.node, SkillDiscovery.node]
  })
}

function* make() {
  const discovery = yield* SkillDiscovery
  const services = yield* Effect.context<FSUtil>()
  const { get, transform, reload } = State.create({
    initial: () => new Map<string, SkillSource>(),
    draft: (sources): SkillDraft => ({
      source: (source) => void (sources.has(keyOf(source)) || sources.set(keyOf(source), source)),
      list: () => [...sources.values()]
    })
  })

  const load = (source: Exclude<SkillSource, { readonly type: "embedded" }>) => {
    const folders = source.type === "url" ? discovery.pull(source.url) : Effect.succeed([source.path])
    return Effect.map(
      Effect.flatMap(folders, (all) => Effect.forEach(all, (folder) => skillsIn(folder), { concurrency: 8 })),
      (found) => found.flatMap(({ skills }) => skills)
    )
  }

  const loadedSkills = new Map<string, Effect.Effect<readonly SkillInfo[]>>()
  const skillsOf = ([key, source]: readonly [string, SkillSource]) =>
    Effect.suspend(() => {
      // Embedded skills need no loading, and aren't cached, since a plugin may have changed the text.
      if (source.type === "embedded") return Effect.succeed([source.skill])
      const skills = loadedSkills.get(key) ?? cacheSuccess(services, load(source))
      loadedSkills.set(key, skills)
      return skills
    })

  const list = Effect.fn("Skill.list")(function* () {
    const found = yield* Effect.forEach(get(), skillsOf, { concurrency: "unbounded" })
    return [...new Map(found.flat().map((skill) => [skill.name, skill])).values()]
  })

  return SkillV2.of({
    transform,
    reload,
    sources: () => Effect.sync(() => [...get().values()]),
    list,
    available: ({ permissions }) =>
      Effect.map(list(), (skills) =>
        skills.filter(({ name }) => evaluate("skill", name, toRuleset(permissions)).action !== "deny")
      )
  })
}

function keyOf(source: SkillSource) {
  if (source.type === "directory") return `directory:${source.path}`
  return source.type === "url" ? `url:${source.url}` : `embedded:${source.skill.name}`
}
