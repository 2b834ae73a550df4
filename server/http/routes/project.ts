// Routes for all known projects, and for that of an open folder.

import { Effect, Schema } from "effect"
import { HttpApiBuilder, HttpApiEndpoint, HttpApiGroup, OpenApi } from "effect/http-api"
import { ProjectDirectory, Project as ProjectRecord, ProjectUpdate } from "#common/records/project.ts"
import { errorWithStatus } from "#server/http/error.ts"
import { InstanceContextMiddleware, markInstanceForReload, requireFolder } from "#server/http/instance-context.ts"
import { api, operation } from "#server/http/route.ts"
import { WorkspaceRoutingMiddleware, WorkspaceRoutingQuery } from "#server/http/workspace/routing.ts"
import { NewRepositoryError } from "#server/project/git/new-repository.ts"
import { GitError } from "#server/project/git/run.ts"
import { ProjectIdentity } from "#server/project/identity/identity.ts"
import { Project } from "#server/project/project.ts"
import { Pty } from "#server/project/pty/pty.ts"
import { currentInstance } from "#server/runtime/instance/instance.ts"
import { SessionStatus } from "#server/session/status.ts"

const query = WorkspaceRoutingQuery
/**
 * Spread into the error class below as well, so that the path parameter and the field of the error
 * keep the same name and type.
 */
const params = { projectID: Schema.String }

/**
 * `update` builds it from the service's own error. Its status of 404 is set here and not at the
 * endpoint.
 */
class ProjectNotFoundError extends Schema.TaggedError<ProjectNotFoundError>()(
  "ProjectNotFoundError",
  { ...params, message: Schema.String },
  { httpApiStatus: 404 }
) {}

/**
 * The statuses of `initGit` separate two cases: 500 when git itself fails, and 409 when the new
 * repository is refused.
 */
export const ProjectGroup = HttpApiGroup.make("project")
  .add(
    HttpApiEndpoint.get("list", "/project", {
      query,
      success: Schema.Array(ProjectRecord).annotate({ description: "List of projects" })
    }).annotateMerge(operation("project.list", "List all projects")),
    HttpApiEndpoint.get("current", "/project/current", {
      query,
      success: ProjectRecord.annotate({ description: "Current project information" })
    }).annotateMerge(operation("project.current", "Get current project")),
    HttpApiEndpoint.post("initGit", "/project/git/init", {
      query: { ...query, message: Schema.optionalKey(Schema.String) },
      success: ProjectRecord.annotate({ description: "Project information after git initialization" }),
      error: [errorWithStatus(GitError, 500), errorWithStatus(NewRepositoryError, 409)]
    }).annotateMerge(
      operation(
        "project.initGit",
        "Initialize git repository",
        'With a "message", the files of the folder are committed.'
      )
    ),
    HttpApiEndpoint.patch("update", "/project/:projectID", {
      params,
      query,
      payload: ProjectUpdate,
      success: ProjectRecord.annotate({ description: "Updated project information" }),
      error: ProjectNotFoundError
    }).annotateMerge(operation("project.update", "Update project")),
    HttpApiEndpoint.get("directories", "/project/:projectID/directories", {
      params,
      query,
      success: Schema.Array(ProjectDirectory).annotate({
        identifier: "Project.Directories",
        description: "Project directories"
      })
    }).annotateMerge(operation("project.directories", "List project directories"))
  )
  .middleware(InstanceContextMiddleware)
  .middleware(WorkspaceRoutingMiddleware)
  .annotateMerge(OpenApi.annotations({ title: "project", description: "Experimental HttpApi project routes." }))

/**
 * `current` answers from the open instance, while `list` asks the project service. In `update` the
 * path parameters are spread after the payload, so the id in the path would win over one in the
 * body.
 */
export const ProjectHandlers = HttpApiBuilder.group(api.add(ProjectGroup), "project", (handlers) =>
  handlers.handleAll({
    list: Effect.fn("ProjectHttpApi.list")(() => Project.use((projects) => projects.list())),
    current: Effect.fn("ProjectHttpApi.current")(() => Effect.map(currentInstance, ({ project }) => project)),
    // Uninterruptible: if the client disconnects, the open folder must still learn of its new repository.
    initGit: Effect.fn("ProjectHttpApi.initGit")(function* ({ query: { message } }) {
      // Comes first, so that git is never started for a folder that doesn't exist.
      yield* requireFolder
      // The project as the open instance knows it, from before the repository is created. The
      // comparison below needs this old state.
      const { directory, project } = yield* currentInstance
      // Without a `message` in the query, undefined is passed on, and by the endpoint's
      // description no files are committed then.
      const next = yield* Project.use((projects) => projects.initGit({ directory, project, message }))
      // Only these three fields decide whether the instance is out of date. If, say, the id and
      // the worktree stay the same but `vcs` changes, the project counts as changed. A difference
      // in some other field of the record doesn't lead to a reload.
      const isSame = next.id === project.id && next.vcs === project.vcs && next.worktree === project.worktree
      // A reload would stop them. The old instance finds the repository too.
      const answers = yield* SessionStatus.use((statuses) => statuses.list())
      // Terminals count like running answers, because both would be lost with the instance.
      const terminals = yield* Pty.use((terminals) => terminals.list())
      // The statuses are an object with one key for each entry, so its keys are counted. With no
      // answer and one terminal the sum is 1, which already counts as busy; only 0 allows the
      // reload.
      const isBusy = Object.keys(answers).length + terminals.length > 0
      // A reload needs both conditions, a changed project and an idle instance. A second call that
      // changes nothing therefore leaves the instance alone.
      if (!isSame && !isBusy) yield* markInstanceForReload
      // The response describes the project after the initialization in either case, even if the
      // instance wasn't marked.
      return next
    }, Effect.uninterruptible),
    update: Effect.fn("ProjectHttpApi.update")(({ params, payload }) =>
      Effect.mapError(
        Project.use((projects) => projects.update({ ...payload, ...params })),
        ({ projectID }) => new ProjectNotFoundError({ projectID, message: `Project not found: ${projectID}` })
      )
    ),
    directories: Effect.fn("ProjectHttpApi.directories")(({ params }) =>
      ProjectIdentity.use((projects) => projects.directories(params))
    )
  })
)
