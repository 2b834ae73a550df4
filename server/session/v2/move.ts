// Moves a conversation to another directory of its project, optionally with the uncommitted changes.

import { isAbsolute, relative } from "node:path"
import { Context, Effect, Layer, Option, Schema } from "effect"
import { SessionEvent } from "#common/records/v2/event.ts"
import { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { SessionNotFoundError, SessionStore } from "#server/history/v2/store.ts"
import { Git } from "#server/project/git/git.ts"
import { ProjectIdentity } from "#server/project/identity/identity.ts"
import { WorkspaceService } from "#server/project/workspace/workspace.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { withSlashes } from "#server/runtime/file/path.ts"
import { InstanceStore } from "#server/runtime/instance/store.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { LocationServiceMap } from "#server/runtime/location.ts"
import { type SessionBusyError, SessionRunState } from "#server/session/run-state.ts"
import { makeWhileStopped } from "#server/session/while-stopped.ts"

const text = Schema.String

class DestinationNotFoundError extends Schema.TaggedError<DestinationNotFoundError>()(
  "MoveSession.DestinationNotFoundError",
  { directory: text }
) {
  override get message() {
    return `No such folder: ${this.directory}`
  }
}

class SessionElsewhereError extends Schema.TaggedError<SessionElsewhereError>()("MoveSession.SessionElsewhereError", {
  workspaceID: text
}) {
  override get message() {
    return `The session lives on another server, in the workspace ${this.workspaceID}. Bring it back first.`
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

/**
 * Raised after the move was published: whoever receives it must treat the conversation as being in
 * the new place already.
 */
class ResetSourceChangesError extends Schema.TaggedError<ResetSourceChangesError>()(
  "MoveSession.ResetSourceChangesError",
  { directory: text, message: text, cause: Schema.optionalKey(Schema.Defect()) }
) {}

export type MoveSessionError =
  | SessionNotFoundError
  | SessionElsewhereError
  | DestinationNotFoundError
  | DestinationProjectMismatchError
  | CaptureChangesError
  | ApplyChangesError
  | ResetSourceChangesError
  | SessionBusyError

/**
 * The destination must be an absolute path to an existing folder in the conversation's project.
 */
export interface MoveSessionInput {
  readonly sessionID: string
  readonly destination: { readonly directory: string }
  /** Moves the uncommitted changes to the other working tree. Within the same one they stay where they are. */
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
    dependencies: [
      Database.node,
      EventV2.node,
      FSUtil.node,
      Git.node,
      InstanceStore.node,
      LocationServiceMap.node,
      ProjectIdentity.node,
      SessionRunState.node,
      SessionStore.node,
      WorkspaceService.node
    ]
  })
}

const notGit = (place: "Source" | "Destination") => ({ message: `${place} is not a Git repository` })

/**
 * A function declaration, so that the static `layer` of the class above can use it while the class
 * is being set up.
 */
function* make() {
  const events = yield* EventV2
  const fs = yield* FSUtil
  const { change, repo } = yield* Git
  const instances = yield* InstanceStore
  const projects = yield* ProjectIdentity
  const sessions = yield* SessionStore
  const workspaces = yield* WorkspaceService
  const whileStopped = yield* makeWhileStopped

  // An unknown workspace, or one whose target can't be determined, counts as not remote, so it
  // doesn't block the move.
  const isRemote = Effect.fnUntraced(function* (workspaceID: string) {
    const workspace = yield* workspaces.get(workspaceID)
    if (workspace === undefined) return false
    const target = yield* Effect.option(workspaces.target(workspace))
    return Option.exists(target, ({ type }) => type === "remote")
  })

  // The result is a string that `applyChanges` and `removeFromSource` take unchanged. "" means
  // that there is nothing to move.
  const captureChanges = Effect.fnUntraced(function* (path: string) {
    const repository = yield* repo.discover(path)
    if (repository === undefined) return yield* new CaptureChangesError(notGit("Source"))
    return yield* Effect.mapError(
      change.capture({ repository, path }),
      ({ message }) => new CaptureChangesError({ message })
    )
  })

  const applyChanges = Effect.fnUntraced(function* (path: string, changes: string) {
    const repository = yield* repo.discover(path)
    if (repository === undefined) return yield* new ApplyChangesError(notGit("Destination"))
    yield* Effect.mapError(
      change.apply({ repository, path, changes, skipApplied: true }),
      ({ message }) => new ApplyChangesError({ message })
    )
  })

  /** Deletes the moved changes from their old place, but only what has arrived at the new one. */
  const removeFromSource = Effect.fnUntraced(function* (directory: string, to: string, changes: string) {
    const resetError = (reason: { readonly message: string; readonly cause?: unknown }) =>
      new ResetSourceChangesError({ directory, ...reason })
    const repository = yield* repo.discover(directory)
    if (repository === undefined) return yield* resetError(notGit("Source"))
    // Gets the same changes that were applied, and returns the files it did not delete. An empty
    // list means that the old place needs no further mention.
    const leftBehind = yield* Effect.mapError(
      change.removeCopied({ repository, path: directory, to, changes }),
      ({ message, cause }) => resetError({ message, cause })
    )
    if (leftBehind.length === 0) return
    // Keeps the message short: seven files become the first five names and "2 more", while five
    // files are all named.
    const names = leftBehind.length > 5 ? [...leftBehind.slice(0, 5), `${leftBehind.length - 5} more`] : leftBehind
    yield* resetError({
      message: `The session has moved, but these files stay in ${repository.worktree} too, as they were written to meanwhile or can't be copied whole: ${names.join(", ")}`
    })
  })

  // The checks come first, before the session is stopped or a file is touched, so a move refused
  // by them changes nothing.
  const moveSession = Effect.fn("MoveSession.moveSession")(function* (input: MoveSessionInput) {
    const { sessionID, moveChanges = false } = input
    const session = yield* sessions.get(sessionID)
    if (session === undefined) return yield* new SessionNotFoundError({ sessionID })
    const { directory: source, workspaceID } = session.location
    if (workspaceID !== undefined && (yield* isRemote(workspaceID))) {
      return yield* new SessionElsewhereError({ workspaceID })
    }
    // Open folders are identified by their real path.
    const directory = yield* Effect.orElseSucceed(fs.realPath(input.destination.directory), () => undefined)
    // A relative path is refused, as it would depend on the server's own working directory. A path
    // that can't be resolved gives the same error, which names the folder as the caller wrote it.
    if (!isAbsolute(input.destination.directory) || directory === undefined || !(yield* fs.isDir(directory))) {
      return yield* new DestinationNotFoundError(input.destination)
    }
    // Already there, perhaps through a link that leads to the same folder. This succeeds without
    // stopping the session or publishing an event.
    if (directory === source) return

    const [from, to] = yield* Effect.all([projects.resolve(source), projects.resolve(directory)], { concurrency: 2 })
    // Compares with the project stored in the session, not with the one resolved from the old
    // folder. `from` serves only to tell the working trees apart.
    if (session.projectID !== to.id) {
      return yield* new DestinationProjectMismatchError({ expected: session.projectID, actual: to.id })
    }
    // Only describes the work. It runs in the last statement: while the session is stopped, or
    // directly if the old folder no longer exists, since the instance is opened for that folder.
    const move = Effect.gen(function* () {
      // Going from `/repo/a` to `/repo/b` stays within the working tree `/repo`, so nothing is
      // captured. The empty string then skips both applying and removing.
      const changes = moveChanges && from.directory !== to.directory ? yield* captureChanges(source) : ""
      // Applied before the move is announced. If this fails, the conversation and its files are
      // still in the old place.
      if (changes !== "") yield* applyChanges(directory, changes)
      // The new folder relative to the root of its working tree: `/copy/pkg/api` in `/copy` gives
      // `pkg/api`, and the root itself gives "".
      const subdirectory = withSlashes(relative(to.directory, directory))
      // Takes the new location, because `session` still holds the old one.
      const announce = makeSessionPublisher(events, { id: sessionID, location: { directory } })
      yield* announce(SessionEvent.Moved, { location: { directory }, subdirectory })
      // Comes last, when the changes have been applied and the move is published. A failure here
      // leaves files in both places rather than in neither.
      if (changes !== "") yield* removeFromSource(source, to.directory, changes)
      // Uninterruptible: a client that disconnects must not leave the conversation in one place and its files in
      // another.
    }).pipe(Effect.uninterruptible)
    // Stop the session first. From the new place, its run couldn't be stopped, nor its questions answered.
    yield* (yield* fs.isDir(source)) ? instances.provide({ directory: source }, whileStopped(sessionID, move)) : move
  })

  return ControlPlaneMoveSession.of({ moveSession })
}
