// The tool that loads a skill into the conversation.

import { basename, dirname } from "node:path"
import { Effect, Schema } from "effect"
import type { SkillInfo } from "#common/records/skill.ts"
import { skillFile } from "#server/config/skill/discovery.ts"
import { SkillV2 } from "#server/config/v2/skill.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { description, fileTag, formatSkillContent, sampleSize } from "#server/tool/skill.ts"
import { assertPermission, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"

const input = Schema.Struct({
  name: Schema.String.annotate({ description: "The name of the skill from the available skills list" })
})

export const skillTool = LayerNode.makeLocationNode({
  name: "tool/skill",
  layer: toolLayer("skill", Effect.gen(make)),
  dependencies: [FSUtil.node, PermissionV2.node, SkillV2.node, ToolsV2.node]
})

function* make() {
  const fs = yield* FSUtil
  const permission = yield* PermissionV2
  const skills = yield* SkillV2

  /** Lists the other files of a skill that has its own folder. */
  const filesOf = Effect.fnUntraced(function* ({ location }: SkillInfo) {
    if (basename(location) !== skillFile) return []
    const found = yield* fs.glob("**/*", { cwd: dirname(location), absolute: true, dot: true, include: "file" })
    return found
      .filter((path) => basename(path) !== skillFile)
      .toSorted()
      .slice(0, sampleSize)
  })

  return ToolV2.make({
    description,
    input,
    output: Schema.Struct({ name: Schema.String, directory: Schema.String, output: Schema.String }),
    toModelOutput: ({ output }) => [{ type: "text", text: output.output }],
    execute: ({ name }, context) =>
      Effect.gen(function* () {
        const skill = (yield* skills.list()).find((one) => one.name === name)
        if (skill === undefined) return yield* Effect.fail(new Error("There is no such skill"))
        yield* assertPermission(context, permission, { action: "skill", resources: [name], save: [name] })
        const directory = dirname(skill.location)
        const files = (yield* filesOf(skill)).map(fileTag)
        return { name, directory, output: formatSkillContent(skill, directory, files) }
      }).pipe(withFailureMessage(`Unable to load the skill "${name}"`))
  })
}
