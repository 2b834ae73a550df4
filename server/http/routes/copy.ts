// Routes for copies of a project's working directory.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { NamedError } from "#common/records/named-error.ts"
import { ProjectCopyInput, ProjectCopyRemoval, ProjectDirectory } from "#common/records/project.ts"
import { errorWithStatus } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import {
  LocationQuery,
  requestedLocation,
  WorkspaceRoutingMiddleware,
  WorkspaceRoutingQuery
} from "#server/http/workspace/routing.ts"
import { type CopyError, ProjectCopy } from "#server/project/copy.ts"
import { generateCopyName } from "#server/session/copy-name.ts"

const optional = Schema.optionalKey
const params = { projectID: Schema.String }
const path = "/experimental/project/:projectID/copy"
const query = LocationQuery

class ProjectCopyError extends NamedError.create("ProjectCopyError", {
  message: Schema.String,
  forceRequired: optional(Schema.Boolean)
}) {}
const error = errorWithStatus(ProjectCopyError, 400)

export const ProjectCopyGroup = HttpApiGroup.make("projectCopy")
  .add(
    HttpApiEndpoint.post("generateName", `${path}/generate-name`, {
      params,
      query: WorkspaceRoutingQuery,
      payload: [Schema.Struct({ context: optional(Schema.String) }), HttpApiSchema.NoContent],
      success: Schema.Struct({ name: Schema.String })
    }).annotateMerge(operation("experimental.projectCopy.generateName", "Generate project copy name"))
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .add(
    HttpApiEndpoint.post("create", path, {
      params,
      query,
      payload: [ProjectCopyInput, HttpApiSchema.NoContent],
      success: ProjectDirectory,
      error
    }).annotateMerge(operation("v2.projectCopy.create", "Make a copy of the project")),
    HttpApiEndpoint.delete("remove", path, { params, query, payload: ProjectCopyRemoval, error }).annotateMerge(
      operation("v2.projectCopy.remove", "Remove a copy of the project")
    ),
    HttpApiEndpoint.post("refresh", `${path}/refresh`, { params, query, error }).annotateMerge(
      operation("v2.projectCopy.refresh", "Look for the project's copies again")
    )
  )
  .annotateMerge(OpenApi.annotations({ title: "projectCopy", description: "Project copy management routes." }))

export const ProjectCopyHandlers = HttpApiBuilder.group(api.add(ProjectCopyGroup), "projectCopy", (handlers) =>
  handlers.handleAll({
    generateName: Effect.fn("ProjectCopyHttpApi.generateName")(function* ({ params, payload }) {
      return { name: yield* generateCopyName(params.projectID, payload?.context) }
    }),
    create: Effect.fn("ProjectCopyHttpApi.create")(function* ({ params, payload }) {
      const { directory: sourceDirectory } = yield* requestedLocation
      return yield* withCopies((copies) => copies.create({ ...payload, ...params, sourceDirectory }))
    }),
    remove: Effect.fn("ProjectCopyHttpApi.remove")(({ params, payload }) =>
      withCopies((copies) => copies.remove({ ...payload, ...params }))
    ),
    refresh: Effect.fn("ProjectCopyHttpApi.refresh")(({ params }) => withCopies((copies) => copies.refresh(params)))
  })
)

const withCopies = <A>(work: (copies: ProjectCopy["Service"]) => Effect.Effect<A, CopyError>) =>
  Effect.mapError(
    ProjectCopy.use(work),
    ({ _tag, message }) =>
      new ProjectCopyError({ message, ...(_tag === "ProjectCopy.ForceRequiredError" && { forceRequired: true }) })
  )
