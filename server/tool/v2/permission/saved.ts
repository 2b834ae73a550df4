// The permissions that the user has granted with "always", by project and folder.

import { Context, Effect, Layer } from "effect"
import { generateID } from "#common/identifier.ts"
import type { SavedPermission } from "#common/records/v2/permission.ts"
import { Database } from "#server/runtime/database/database.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import type { Location } from "#server/runtime/location.ts"

export class PermissionSaved extends Context.Service<
  PermissionSaved,
  {
    /** Lists those of all projects if no project is given. */
    readonly list: (input?: { readonly projectID?: string }) => Effect.Effect<readonly SavedPermission[]>
    /** Ignores permissions that are saved already. */
    readonly add: (input: {
      readonly projectID: string
      readonly action: string
      readonly resources: readonly string[]
    }) => Effect.Effect<void>
    readonly remove: (id: string) => Effect.Effect<void>
  }
>()("@kestrune/v2/PermissionSaved") {
  static readonly layer = Layer.effect(PermissionSaved, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: PermissionSaved,
    layer: PermissionSaved.layer,
    dependencies: [Database.node]
  })
}

/**
 * The key under which a location's approvals are saved. It includes the folder, because any folder can belong to the
 * same project: it only has to name the same remote repository.
 */
export const approvalScope = ({ directory, project }: Location["Service"]) => `${project.id}:${directory}`

function* make() {
  const { db } = yield* Database

  return PermissionSaved.of({
    list: Effect.fn("PermissionSaved.list")(function* ({ projectID } = {}) {
      return yield* db<SavedPermission>`
        SELECT id, project_id AS projectID, action, resource FROM permission
        WHERE ${projectID === undefined ? db`1` : db`project_id = ${projectID}`} ORDER BY id`
    }, Effect.orDie),

    add: Effect.fn("PermissionSaved.add")(
      function* ({ projectID, action, resources }) {
        const row = (resource: string) => ({ id: generateID("permission"), project_id: projectID, action, resource })
        const [first, ...others] = resources.map(row)
        if (first === undefined) return
        yield* db`INSERT INTO permission ${db.insert([first, ...others])} ON CONFLICT DO NOTHING`
      },
      db.withTransaction,
      Effect.orDie
    ),

    remove: Effect.fn("PermissionSaved.remove")(
      function* (id) {
        yield* db`DELETE FROM permission WHERE id = ${id}`
      },
      db.withTransaction,
      Effect.orDie
    )
  })
}
