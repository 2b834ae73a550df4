// Lets tool calls through, refuses them, or lets them wait for the user's word.

import { Context, Effect, Schema } from "effect"
import { type PermissionReply, type PermissionRequest, type PermissionRuleset } from "#common/permission.ts"
import { type PermissionError } from "#server/config/permission-error.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

export class PermissionNotFoundError extends Schema.TaggedError<PermissionNotFoundError>()("Permission.NotFoundError", {
  requestID: Schema.String
}) {}

export class Permission extends Context.Service<
  Permission,
  {
    readonly ask: (
      input: Omit<PermissionRequest, "id"> & { readonly id?: string; readonly ruleset: PermissionRuleset }
    ) => Effect.Effect<void, PermissionError>
    readonly reply: (input: {
      readonly requestID: string
      readonly reply: PermissionReply
      readonly message?: string
    }) => Effect.Effect<void, PermissionNotFoundError>
    readonly list: () => Effect.Effect<ReadonlyArray<PermissionRequest>>
  }
>()("@kestrune/Permission") {
  static readonly node = LayerNode.unbound(Permission)
}
