// Adds the list of available skills to the system context.

import { Context, Effect, Layer, Schema } from "effect"
import type { AgentInfoV2 } from "#common/records/v2/agent.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import { toRuleset } from "#server/config/permission/to-ruleset.ts"
import { itemsWithDescription, skillText } from "#server/config/text/listing.ts"
import { SystemContext } from "#server/config/v2/context/context.ts"
import { SkillV2 } from "#server/config/v2/skill.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

/**
 * Only these two fields are stored and compared, so other changes to a skill cause no update.
 */
const Summaries = Schema.Array(Schema.Struct({ name: Schema.String, description: Schema.String }))

export class SkillGuidance extends Context.Service<
  SkillGuidance,
  { readonly load: (selection: { readonly agent?: AgentInfoV2 | undefined }) => Effect.Effect<SystemContext> }
>()("@kestrune/v2/SkillGuidance") {
  static readonly layer = Layer.effect(SkillGuidance, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: SkillGuidance,
    layer: SkillGuidance.layer,
    dependencies: [SkillV2.node]
  })
}

function* make() {
  const skills = yield* SkillV2
  return SkillGuidance.of({
    load: Effect.fnUntraced(function* ({ agent }) {
      // Without an agent there are no permissions to select by, so no source is made. A stored one
      // then counts as removed.
      if (agent === undefined) return SystemContext.empty
      const permitted = yield* skills.available(agent)
      const isDenied = evaluate("skill", "*", toRuleset(agent.permissions)).action === "deny"
      // Both conditions are needed. Despite a general denial, single skills may still be
      // available, and without the denial the source stays even if no skill is available, so that
      // a later skill is announced as an update.
      if (permitted.length === 0 && isDenied) return SystemContext.empty
      // The key is the same for all agents. A change of agent thus shows up as an update if the
      // lists differ, not as one source removed and another added.
      return SystemContext.make({
        key: "core/skill-guidance",
        codec: Summaries,
        load: Effect.succeed(itemsWithDescription(permitted).map(({ name, description }) => ({ name, description }))),
        baseline: skillText,
        // The whole current list is sent, so the previous one isn't needed.
        update: (_, current) =>
          `The available skills have changed. This list supersedes the previous available skills list.\n${skillText(current)}`,
        removed: () => "Skill guidance is no longer available. Do not use any previously listed skill."
      })
    })
  })
}
