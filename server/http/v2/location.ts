// Middleware that runs routes under "/api/" in the location of their request.

import { type Context, Effect, Layer, Schema } from "effect"
import { HttpApiMiddleware } from "effect/http-api"
import { LocationRef } from "#common/records/v2/session.ts"
import type { AgentV2 } from "#server/config/v2/agent.ts"
import type { CommandV2 } from "#server/config/v2/command.ts"
import type { ReferenceV2 } from "#server/config/v2/reference/reference.ts"
import type { SkillV2 } from "#server/config/v2/skill.ts"
import type { SessionStore } from "#server/history/v2/store.ts"
import { InvalidRequestError } from "#server/http/error.ts"
import { findFolder, Folder } from "#server/http/folder.ts"
import { requestedLocation } from "#server/http/workspace/routing.ts"
import type { CatalogV2 } from "#server/provider/v2/catalog.ts"
import type { Integration } from "#server/provider/v2/integration.ts"
import { Location, LocationServiceMap } from "#server/runtime/location.ts"
import type { SessionCommandV2 } from "#server/session/v2/command.ts"
import type { SessionExecution } from "#server/session/v2/execution.ts"
import type { SessionRevertV2 } from "#server/session/v2/revert.ts"
import type { SessionV2 } from "#server/session/v2/session.ts"
import type { PermissionV2 } from "#server/tool/v2/permission/permission.ts"
import type { PermissionSaved } from "#server/tool/v2/permission/saved.ts"
import type { QuestionV2 } from "#server/tool/v2/question/question.ts"

/** The services that all locations share. */
export type SharedServices = PermissionSaved | SessionExecution | SessionStore | SessionV2

/** The services that routes of a location can use. */
export type LocationServices =
  | AgentV2
  | CatalogV2
  | CommandV2
  | Integration
  | Location
  | PermissionV2
  | QuestionV2
  | ReferenceV2
  | SkillV2
  | SessionCommandV2
  | SessionRevertV2
  | SharedServices

/** Runs a route in the location of its request. */
export class LocationMiddleware extends HttpApiMiddleware.Service<LocationMiddleware, { provides: LocationServices }>()(
  "@kestrune/HttpApiLocation",
  { error: InvalidRequestError }
) {
  static readonly layer = Layer.effect(
    LocationMiddleware,
    Effect.map(LocationServiceMap, (locations) =>
      Effect.fnUntraced(function* (route) {
        const place = yield* requestedFolder
        return yield* Effect.provideContext(route, withServices(yield* locations.runtime(place)))
      })
    )
  )
}

/** Runs a route that only reads files, without opening the location. */
export class LocationFilesMiddleware extends HttpApiMiddleware.Service<LocationFilesMiddleware, { provides: Folder }>()(
  "@kestrune/HttpApiLocationFiles",
  { error: InvalidRequestError }
) {
  static readonly layer = Layer.succeed(LocationFilesMiddleware, (route) =>
    Effect.flatMap(requestedFolder, (folder) => Effect.provideService(route, Folder, folder))
  )
}

const requestedFolder = Effect.gen(function* () {
  const { directory, workspace: workspaceID } = yield* requestedLocation
  const found = yield* findFolder(directory)
  if (found !== undefined) return { directory: found, workspaceID }
  const message = `No such folder: ${directory}`
  return yield* new InvalidRequestError({ message, kind: "Query", field: "location[directory]", folder: directory })
})

/**
 * The type checker can't know the services of the second runtime. If one is missing, the request that needs it fails.
 */
export const withServices = (context: Context.Context<never>) => context as Context.Context<LocationServices>

/** The schema of a response that includes the location. */
export const Located = <Data extends Schema.Top>(data: Data) => Schema.Struct({ location: LocationRef, data })

export const withLocationOf =
  <R>(place: Effect.Effect<{ readonly directory: string; readonly workspaceID?: string | undefined }, never, R>) =>
  <Data, E, R2>(data: Effect.Effect<Data, E, R2>) =>
    Effect.gen(function* () {
      const { directory, workspaceID } = yield* place
      return { location: { directory, ...(workspaceID !== undefined && { workspaceID }) }, data: yield* data }
    })

export const withLocation = withLocationOf(Location)
