// Moves a conversation to another directory of its project. The uncommitted changes of its files may come along.

import { relative, sep } from "node:path"
import { Context, Effect, Layer, Schema } from "effect"
import { SessionEvent } from "#common/v2/event.ts"
import { announceIn } from "#server/history/v2/announce.ts"
import { SessionNotFoundError, SessionStore } from "#server/history/v2/store.ts"
import { Git } from "#server/project/git/git.ts"
import { ProjectV2 } from "#server/project/v2/project.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"

const text = Schema.String

class DestinationNotFoundError extends Schema.TaggedError<DestinationNotFoundError>()(
  "MoveSession.DestinationNotFoundError",
  { directory: text }
) {
  override get message() {
    return `No such folder: ${this.directory}`
  }
}

class DestinationProjectMismatchError extends Schema.TaggedError<DestinationProjectMismatchError>()(
  "MoveSession.DestinationProjectMismatchError",
  { expected: text, actual: text }
) {}

class CaptureChangesError extends Schema.TaggedError<CaptureChangesError>()("MoveSession.CaptureChangesError", {
  message: text
}) {}

class ApplyChangesError extends Schema.TaggedError<ApplyChangesError>()("MoveSession.ApplyChangesError", {
  message: text
}) {}

class ResetSourceChangesError extends Schema.TaggedError<ResetSourceChangesError>()(
  "MoveSession.ResetSourceChangesError",
  { directory: text, message: text, cause: Schema.optionalKey(Schema.Defect()) }
) {}

export type MoveSessionError =
  | SessionNotFoundError
  | DestinationNotFoundError
  | DestinationProjectMismatchError
  | CaptureChangesError
  | ApplyChangesError
  | ResetSourceChangesError

export interface MoveSessionInput {
  readonly sessionID: string
  readonly destination: { readonly directory: string }
  /** Changes go from one working tree to another; within one they stay where they are. */
  readonly moveChanges?: boolean
}

export class ControlPlaneMoveSession extends Context.Service<
  ControlPlaneMoveSession,
  { readonly moveSession: (input: MoveSessionInput) => Effect.Effect<void, MoveSessionError> }
>()("@kestrune/ControlPlaneMoveSession") {
  static readonly layer = Layer.effect(ControlPlaneMoveSession, Effect.gen(make))
  static readonly node = LayerNode.makeGlobalNode({
    service: ControlPlaneMoveSession,
    layer: ControlPlaneMoveSession.layer,
    dependencies: [EventV2.node, FSUtil.node, Git.node, ProjectV2.node, SessionStore.node]
  })
}

const notGit = (place: "Source" | "Destination") => ({ message: `${place} is not a Git repository` })

function* make() {
  const events = yield* EventV2
  const fs = yield* FSUtil
  const { change, repo } = yield* Git
  const projects = yield* ProjectV2
  const sessions = yield* SessionStore

  const capture = Effect.fnUntraced(function* (path: string) {
    const repository = yield* repo.discover(path)
    if (repository === undefined) return yield* new CaptureChangesError(notGit("Source"))
    return yield* Effect.mapError(
      change.capture({ repository, path }),
      ({ message }) => new CaptureChangesError({ message })
    )
  })

  const apply = Effect.fnUntraced(function* (path: string, changes: string) {
    const repository = yield* repo.discover(path)
    if (repository === undefined) return yield* new ApplyChangesError(notGit("Destination"))
    yield* Effect.mapError(
      change.apply({ repository, path, changes }),
      ({ message }) => new ApplyChangesError({ message })
    )
  })

  /** Only what has arrived is deleted. */
  const discard = Effect.fnUntraced(function* (directory: string, copied: string) {
    const failed = (reason: { readonly message: string; readonly cause?: unknown }) =>
      new ResetSourceChangesError({ directory, ...reason })
    const repository = yield* repo.discover(directory)
    if (repository === undefined) return yield* failed(notGit("Source"))
    const folder = { repository, path: directory }
    const refuse = Effect.mapError(({ message, cause }: Effect.Error<ReturnType<typeof change.capture>>) =>
      failed({ message, cause })
    )
    if ((yield* refuse(change.capture(folder))) !== copied) {
      return yield* failed({ message: `Files in ${directory} have changed since they were copied, so all were kept` })
    }
    yield* refuse(change.discard({ ...folder, index: "preserve", untracked: "remove" }))
  })

  const moveSession = Effect.fn("MoveSession.moveSession")(function* (input: MoveSessionInput) {
    const { sessionID, moveChanges = false } = input
    const session = yield* sessions.get(sessionID)
    if (session === undefined) return yield* new SessionNotFoundError({ sessionID })
    const source = session.location.directory
    // An open folder goes by this name.
    const directory = yield* Effect.orElseSucceed(fs.realPath(input.destination.directory), () => undefined)
    if (directory === undefined || !(yield* fs.isDir(directory))) {
      return yield* new DestinationNotFoundError(input.destination)
    }
    if (directory === source) return

    const [from, to] = yield* Effect.all([projects.resolve(source), projects.resolve(directory)], { concurrency: 2 })
    if (session.projectID !== to.id) {
      return yield* new DestinationProjectMismatchError({ expected: session.projectID, actual: to.id })
    }
    const changes = moveChanges && from.directory !== to.directory ? yield* capture(source) : ""
    const subdirectory = relative(to.directory, directory).split(sep).join("/")

    // Whoever hangs up now would leave the conversation in one place and its files in another.
    yield* Effect.gen(function* () {
      if (changes !== "") yield* apply(directory, changes)
      const announce = announceIn(events, { id: sessionID, location: { directory } })
      yield* announce(SessionEvent.Moved, { location: { directory }, subdirectory })
      if (changes !== "") yield* discard(source, changes)
    }).pipe(Effect.uninterruptible)
  })

  return ControlPlaneMoveSession.of({ moveSession })
}
