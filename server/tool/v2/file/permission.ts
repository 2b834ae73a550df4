// Asks for the permissions that a tool needs before it reads or changes files.

import { Effect } from "effect"
import type { JsonRecord } from "#common/json.ts"
import { approvalToRead, needsOwnPermission } from "#server/tool/file/rules.ts"
import { isSavedOutput } from "#server/tool/saved-output.ts"
import { assertPermission } from "#server/tool/v2/call.ts"
import { externalDirectoryPermission, type ResolvedTarget } from "#server/tool/v2/file/location-mutation.ts"
import type { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import type { ToolContextV2 } from "#server/tool/v2/tool.ts"

interface Asking {
  readonly context: ToolContextV2
  readonly permission: PermissionV2["Service"]
}

/** Asks for each folder outside the location once. Call this before `assertEdit`. */
export const assertFolders = Effect.fnUntraced(function* (
  { context, permission }: Asking,
  targets: readonly ResolvedTarget[]
) {
  const folders = new Map(targets.flatMap(({ externalDirectory: one }) => (one ? [[one.resource, one] as const] : [])))
  for (const folder of folders.values())
    yield* assertPermission(context, permission, externalDirectoryPermission(folder))
})

/** Asks for files whose content the model may see afterwards. */
export const assertRead = (
  { context, permission }: Asking,
  resources: readonly string[],
  { directory, metadata }: { readonly directory: string; readonly metadata: JsonRecord }
) =>
  assertPermission(context, permission, {
    action: "read",
    resources,
    save: approvalToRead(resources),
    root: directory,
    metadata
  })

/** Asks for the files. Some need a second permission, because the agent could run programs or grant itself rights. */
export const assertEdit = Effect.fnUntraced(function* (
  { context, permission }: Asking,
  resources: readonly string[],
  { directory, metadata }: { readonly directory: string; readonly metadata?: JsonRecord }
) {
  yield* assertPermission(context, permission, {
    action: "edit",
    resources,
    save: ["*"],
    root: directory,
    ...(metadata && { metadata })
  })
  const settings = resources.filter((resource) =>
    needsOwnPermission(resource, { root: directory, sessionID: context.sessionID })
  )
  if (settings.length === 0) return
  yield* assertPermission(context, permission, {
    action: "settings",
    resources: settings,
    save: settings,
    root: directory,
    metadata: { ...metadata, isSavedText: settings.every(isSavedOutput) }
  })
})
