import { Effect, Schema } from "effect"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { ToolCallError } from "#server/tool/call-error.ts"
import { FileChangedError, UnreadFileError } from "#server/tool/file/replace-whole.ts"
import { callOf, passErrorsToModel, toolLayer, withFailureMessage } from "#server/tool/v2/call.ts"
import { LocationMutation } from "#server/tool/v2/file/location-mutation.ts"
import { FileMutationV2 } from "#server/tool/v2/file/mutation.ts"
import { assertEdit, assertFolders } from "#server/tool/v2/file/permission.ts"
import { fileRules } from "#server/tool/v2/file/rules.ts"
import { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import { ToolsV2 } from "#server/tool/v2/registry.ts"
import { ToolV2 } from "#server/tool/v2/tool.ts"

const description = `Creates a file, or replaces everything that a file holds; missing folders are created. Read all of an existing file first, and keep in content whatever is to stay. Relative paths resolve within the active Location, and absolute paths inside it are accepted. An absolute path outside of it needs an external_directory approval before the approval of the edit.`

const input = Schema.Struct({
  path: Schema.String.annotate({
    description:
      "File path to write. Relative paths resolve within the active Location. Absolute paths inside that Location are accepted; external absolute paths require external_directory approval."
  }),
  content: Schema.String.annotate({ description: "Content to write to the file" })
})

const output = Schema.Struct({
  operation: Schema.Literal("write"),
  target: Schema.String,
  resource: Schema.String,
  existed: Schema.Boolean
})

export const writeTool = LayerNode.makeLocationNode({
  name: "tool/write",
  layer: toolLayer("write", Effect.gen(make)),
  dependencies: [FileMutationV2.node, Location.node, LocationMutation.node, PermissionV2.node, ToolsV2.node]
})

function* make() {
  const { directory } = yield* Location
  const files = yield* FileMutationV2
  const places = yield* LocationMutation
  const permission = yield* PermissionV2

  return ToolV2.make({
    description,
    permission: "edit",
    input,
    output,
    toModelOutput: ({ output: { resource, existed } }) => [
      { type: "text", text: `${existed ? "Replaced" : "Created"} ${resource}.` }
    ],
    execute: ({ path, content }, context) =>
      Effect.gen(function* () {
        const target = yield* places.resolve(path)
        yield* assertFolders({ context, permission }, [target])
        const rules = yield* fileRules(context, permission, directory)
        if (yield* rules.isDenied("edit", target.canonical)) return yield* Effect.fail(new Error(`No edits of ${path}`))
        const askPermission = assertEdit({ context, permission }, [target.resource], { directory })
        return yield* files.writeTextPreservingBom({ call: callOf(context), target, content, askPermission })
      }).pipe(
        passErrorsToModel(FileChangedError, ToolCallError, UnreadFileError),
        withFailureMessage(`Unable to write ${path}`)
      )
  })
}
