// Routes for the branches and the uncommitted changes of an open folder.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, HttpApiSchema, OpenApi } from "effect/http-api"
import { NamedError } from "#common/records/named-error.ts"
import { VcsFileDiff, VcsFileStatus, VcsInfo, VcsMode } from "#common/records/vcs.ts"
import { errorWithStatus } from "#server/http/error.ts"
import { InstanceContextMiddleware } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { PatchError } from "#server/project/git/repository.ts"
import { GitError } from "#server/project/git/run.ts"
import { Vcs, VcsPatchApplyError } from "#server/project/vcs.ts"

/**
 * The diff route spreads this query and adds fields to it, while the other routes use it as it is.
 */
const query = WorkspaceRoutingQuery
const optional = Schema.optionalKey
const error = errorWithStatus(GitError, 500)

/**
 * The form in which a failed patch leaves the server. Its `reason` uses the schema of
 * `VcsPatchApplyError`, so both accept the same values. The route that warps a session returns
 * this error too.
 */
export class VcsApplyError extends NamedError.create("VcsApplyError", {
  message: Schema.String,
  reason: VcsPatchApplyError.fields.reason
}) {}

/**
 * Both middlewares stand after `add`, because they cover only endpoints that are in the group
 * already. An endpoint added below them would run without the instance that the handlers need.
 */
export const VcsGroup = HttpApiGroup.make("vcs")
  .add(
    HttpApiEndpoint.get("get", "/vcs", { query, success: VcsInfo, error }).annotateMerge(
      operation("vcs.get", "Get VCS info")
    ),
    HttpApiEndpoint.get("status", "/vcs/status", { query, success: Schema.Array(VcsFileStatus), error }).annotateMerge(
      operation("vcs.status", "Get VCS status")
    ),
    HttpApiEndpoint.get("diff", "/vcs/diff", {
      query: { ...query, mode: optional(VcsMode), context: optional(Schema.Natural), path: optional(Schema.String) },
      success: Schema.Array(VcsFileDiff),
      error
    }).annotateMerge(operation("vcs.diff", "Get VCS diff", "With `path`, of that file or folder alone.")),
    HttpApiEndpoint.get("raw", "/vcs/diff/raw", {
      query,
      success: Schema.String.pipe(HttpApiSchema.asText({ contentType: "text/x-diff; charset=utf-8" })),
      error: errorWithStatus(PatchError, 500)
    }).annotateMerge(operation("vcs.diff.raw", "Get raw VCS diff")),
    HttpApiEndpoint.post("apply", "/vcs/apply", {
      query,
      payload: Schema.Struct({ patch: Schema.String, skipApplied: optional(Schema.Boolean) }),
      success: Schema.Struct({ applied: Schema.Boolean }),
      error: errorWithStatus(VcsApplyError, 400)
    }).annotateMerge(
      operation(
        "vcs.apply",
        "Apply VCS patch",
        "With `skipApplied`, files that have their new content already don't make the patch fail."
      )
    )
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "vcs", description: "The version control of an open folder." }))

/**
 * The diff handler falls back to the mode `git` and hands on the whole query, from which
 * `vcs.diff` takes context and path. The raw handler turns a missing patch into an empty string,
 * since its route promises text. Only apply translates its error; the others fail with errors that
 * their routes declare as they are.
 */
export const VcsHandlers = HttpApiBuilder.group(api.add(VcsGroup), "vcs", (handlers) =>
  handlers.handleAll({
    get: Effect.fn("InstanceHttpApi.vcs")(function* () {
      const vcs = yield* Vcs
      // The two lookups don't depend on each other, so they run side by side. If one fails, the
      // whole request fails.
      const [branch, root] = yield* Effect.all([vcs.branch(), vcs.defaultBranch()], { concurrency: 2 })
      // A name that is missing or empty is left out. On branch `work` without a known default
      // branch, the answer is `{ branch: "work" }`; with neither it is an empty object.
      return { ...(branch && { branch }), ...(root && { default_branch: root }) }
    }),
    status: Effect.fn("InstanceHttpApi.vcsStatus")(() => Vcs.use((vcs) => vcs.status())),
    diff: Effect.fn("InstanceHttpApi.vcsDiff")(({ query }) => Vcs.use((vcs) => vcs.diff(query.mode ?? "git", query))),
    raw: Effect.fn("InstanceHttpApi.vcsDiffRaw")(() =>
      Effect.map(
        Vcs.use((vcs) => vcs.diffRaw()),
        (patch = "") => patch
      )
    ),
    apply: Effect.fn("InstanceHttpApi.vcsApply")(({ payload }) =>
      Effect.mapError(
        Vcs.use((vcs) => vcs.apply(payload)),
        ({ message, reason }) => new VcsApplyError({ message, reason })
      )
    )
  })
)
