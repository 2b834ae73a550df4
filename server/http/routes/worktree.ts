// Routes for the git worktrees of a project.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { WorktreeCreateInput, WorktreeInfo, WorktreeTarget } from "#common/records/worktree.ts"
import { errorWithStatus } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import {
  CreateFailedError,
  ListFailedError,
  NotGitError,
  RemoveFailedError,
  ResetFailedError
} from "#server/project/worktree/error.ts"
import { Worktree } from "#server/project/worktree/worktree.ts"

/**
 * Every endpoint takes this query, as it tells the middlewares below which folder the request is
 * about.
 */
const query = WorkspaceRoutingQuery
const path = "/experimental/worktree"
/**
 * Shared by create, remove and reset. The list route declares only `ListFailedError`.
 */
const notGit = errorWithStatus(NotGitError, 400)

/**
 * The worktree to remove or reset is named in the body, also for the DELETE request, so these
 * routes have no path parameter. Create accepts a request without a body. As in the other groups,
 * the middlewares come after `add`, because they cover only what was added before.
 */
export const WorktreeGroup = HttpApiGroup.make("worktree")
  .add(
    HttpApiEndpoint.get("list", path, {
      query,
      success: Schema.Array(Schema.String),
      error: errorWithStatus(ListFailedError, 400)
    }).annotateMerge(operation("worktree.list", "List the directories of the project's worktrees")),
    HttpApiEndpoint.post("create", path, {
      query,
      payload: [WorktreeCreateInput, HttpApiSchema.NoContent],
      success: WorktreeInfo,
      error: [notGit, errorWithStatus(CreateFailedError, 400)]
    }).annotateMerge(
      operation(
        "worktree.create",
        "Create worktree",
        "Create a new git worktree for the current project and run any configured startup scripts."
      )
    ),
    HttpApiEndpoint.delete("remove", path, {
      query,
      payload: WorktreeTarget,
      success: Schema.Boolean,
      error: [notGit, errorWithStatus(RemoveFailedError, 400)]
    }).annotateMerge(operation("worktree.remove", "Remove a worktree and delete its branch")),
    HttpApiEndpoint.post("reset", `${path}/reset`, {
      query,
      payload: WorktreeTarget,
      success: Schema.Boolean,
      error: [notGit, errorWithStatus(ResetFailedError, 400)]
    }).annotateMerge(operation("worktree.reset", "Reset a worktree to the default branch"))
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "worktree", description: "Further checkouts of a project." }))

/**
 * The errors of the service are the ones the routes declare, so no handler translates them; a new
 * error class in the service has to be added to the route. Create copies its payload into a new
 * object, which turns a missing body into `{}`. Remove and reset hand on theirs directly, since
 * their body is required.
 */
export const WorktreeHandlers = HttpApiBuilder.group(api.add(WorktreeGroup), "worktree", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("ExperimentalHttpApi.worktreeList")(function* () {
      // The service returns records, but the route promises plain strings, so only the directory
      // of each worktree is kept. Without worktrees the answer is an empty list.
      return (yield* Worktree.use((worktrees) => worktrees.list())).map(({ directory }) => directory)
    }),
    create: Effect.fn("ExperimentalHttpApi.worktreeCreate")(({ payload }) =>
      Worktree.use((worktrees) => worktrees.create({ ...payload }))
    ),
    remove: Effect.fn("ExperimentalHttpApi.worktreeRemove")(({ payload }) =>
      Worktree.use((worktrees) => worktrees.remove(payload))
    ),
    reset: Effect.fn("ExperimentalHttpApi.worktreeReset")(({ payload }) =>
      Worktree.use((worktrees) => worktrees.reset(payload))
    )
  })
)
