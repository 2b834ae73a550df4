// The location of a request under "/api/", and the answers that name it.

import { type Context, Effect, Layer, Schema } from "effect"
import { HttpApiMiddleware } from "effect/http-api"
import { LocationRef } from "#common/v2/session.ts"
import type { AgentV2 } from "#server/config/v2/agent/agent.ts"
import type { CommandV2 } from "#server/config/v2/command/command.ts"
import type { ReferenceV2 } from "#server/config/v2/reference/reference.ts"
import type { SkillV2 } from "#server/config/v2/skill/skill.ts"
import type { SessionStore } from "#server/history/v2/store.ts"
import { InvalidRequestError } from "#server/http/error.ts"
import { requestedLocation } from "#server/http/workspace/routing.ts"
import type { FileSystem } from "#server/project/file/file-system.ts"
import type { CatalogV2 } from "#server/provider/v2/catalog.ts"
import type { Integration } from "#server/provider/v2/integration.ts"
import { isDirectory } from "#server/runtime/file/file-util.ts"
import { Location, LocationServiceMap } from "#server/runtime/location.ts"
import type { SessionCommandV2 } from "#server/session/v2/command.ts"
import type { SessionExecution } from "#server/session/v2/execution.ts"
import type { SessionRevertV2 } from "#server/session/v2/revert.ts"
import type { SessionV2 } from "#server/session/v2/session.ts"
import type { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import type { PermissionSaved } from "#server/tool/v2/permission/saved.ts"
import type { QuestionV2 } from "#server/tool/v2/question/question.ts"

/** What all locations share. */
export type SharedServices = PermissionSaved | SessionExecution | SessionStore | SessionV2

/** What the routes of a location may use. */
export type LocationServices =
  | AgentV2
  | CatalogV2
  | CommandV2
  | FileSystem
  | Integration
  | Location
  | PermissionV2
  | QuestionV2
  | ReferenceV2
  | SkillV2
  | SessionCommandV2
  | SessionRevertV2
  | SharedServices

export const LocationQuery = {
  "location[directory]": Schema.optionalKey(Schema.String),
  "location[workspace]": Schema.optionalKey(Schema.String)
}

/** Runs a route in the location that its request names. */
export class LocationMiddleware extends HttpApiMiddleware.Service<LocationMiddleware, { provides: LocationServices }>()(
  "@kestrune/HttpApiLocation",
  { error: InvalidRequestError }
) {
  static readonly layer = Layer.effect(
    LocationMiddleware,
    Effect.map(LocationServiceMap, (locations) =>
      Effect.fnUntraced(function* (route) {
        const { directory, workspace: workspaceID } = yield* requestedLocation
        if (!(yield* Effect.promise(() => isDirectory(directory)))) {
          const message = `No such folder: ${directory}`
          return yield* new InvalidRequestError({ message, kind: "Query", field: "location[directory]" })
        }
        return yield* Effect.provideContext(route, withServices(yield* locations.runtime({ directory, workspaceID })))
      })
    )
  )
}

/** The compiler can't follow what the second runtime consists of; a missing service fails the request that needs it. */
export const withServices = (context: Context.Context<never>) => context as Context.Context<LocationServices>

/** The answer of a route that works on a location. */
export const Located = <Data extends Schema.Top>(data: Data) => Schema.Struct({ location: LocationRef, data })

export const located = <Data, E, R>(data: Effect.Effect<Data, E, R>) =>
  Effect.gen(function* () {
    const { directory, workspaceID } = yield* Location
    return { location: { directory, ...(workspaceID !== undefined && { workspaceID }) }, data: yield* data }
  })
