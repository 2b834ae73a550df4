// Creates, changes and prompts the conversations of the second runtime.

import { resolve } from "node:path"
import { Clock, Context, Effect, Layer, Schema } from "effect"
import { generateID } from "#common/identifier.ts"
import { withoutAbsent } from "#common/json.ts"
import { Event } from "#common/records/event.ts"
import type { SessionModel } from "#common/records/session.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import { isSamePrompt, type Prompt } from "#common/records/v2/prompt.ts"
import type { Delivery, LocationRef, SessionInfoV2 } from "#common/records/v2/session.ts"
import { copyKnownFiles } from "#server/history/known-files.ts"
import { writeFork } from "#server/history/session/fork.ts"
import { newSession } from "#server/history/session/new.ts"
import { Session } from "#server/history/session/session.ts"
import { stopTree } from "#server/history/session/tree.ts"
import { forkedTitle, isDefaultTitle } from "#server/history/title.ts"
import { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { SessionHistory } from "#server/history/v2/history.ts"
import { SessionInput } from "#server/history/v2/input.ts"
import { markAborted } from "#server/history/v2/mark-aborted.ts"
import { SessionNotFoundError, SessionStore } from "#server/history/v2/store.ts"
import { Project } from "#server/project/project.ts"
import { Database } from "#server/runtime/database/database.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { FSUtil } from "#server/runtime/file/file-util.ts"
import { KeyedMutex } from "#server/runtime/keyed-mutex.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { SessionBusyError } from "#server/session/run-state.ts"
import { SessionExecution } from "#server/session/v2/execution.ts"

/** The identifier belongs to another message. */
export class InputConflictError extends Schema.TaggedError<InputConflictError>()("Session.InputConflictError", {
  inputID: Schema.String
}) {}

interface PromptInput {
  readonly sessionID: string
  /**
   * The identifier of the message that the prompt becomes. A prompt that is sent again with the same one is stored
   * once.
   */
  readonly id?: string
  readonly prompt: Prompt
  /** Becomes the session's agent, and `model` its model. */
  readonly agent?: string
  readonly model?: SessionModel
  readonly delivery?: Delivery
}

type Found<A, E = never> = Effect.Effect<A, SessionNotFoundError | E>

export class SessionV2 extends Context.Service<
  SessionV2,
  Pick<SessionStore["Service"], "list" | "messages"> & {
    /** Returns the session with this identifier, and creates it if there is none yet. */
    readonly create: (input: {
      readonly id?: string
      readonly location: LocationRef
      readonly title?: string
      readonly agent?: string
      readonly model?: SessionModel
    }) => Effect.Effect<SessionInfoV2>
    readonly get: (sessionID: string) => Found<SessionInfoV2>
    /** Copies the conversation up to, but not including, the given message. Reverted messages aren't copied. */
    readonly fork: (input: { readonly sessionID: string; readonly messageID?: string }) => Found<SessionInfoV2>
    readonly rename: (input: { readonly sessionID: string; readonly title: string }) => Found<void>
    /** Stops the session's run, and deletes the session with its child sessions. */
    readonly remove: (sessionID: string) => Found<void>

    /** Stores a prompt, and starts a run that answers it. Makes a staged revert final. */
    readonly prompt: (input: PromptInput) => Found<SessionInput, InputConflictError>
    /** Stops the session's run, and returns when it has ended. */
    readonly interrupt: (sessionID: string) => Found<void>
    /** Runs work that needs the session idle. Prompts that arrive meanwhile are stored after it. */
    readonly whileIdle: <A, E, R>(
      sessionID: string,
      work: (session: SessionInfoV2) => Effect.Effect<A, E, R>
    ) => Effect.Effect<A, E | SessionNotFoundError | SessionBusyError, R>
  }
>()("@kestrune/v2/Session") {
  static readonly layer = Layer.effect(SessionV2, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: SessionV2,
    layer: SessionV2.layer,
    dependencies: [
      Database.node,
      EventV2.node,
      FSUtil.node,
      Project.node,
      Session.node,
      SessionExecution.node,
      SessionStore.node
    ]
  })
}

function* make() {
  const database = yield* Database
  const { db } = database
  const events = yield* EventV2
  const execution = yield* SessionExecution
  const fs = yield* FSUtil
  const projects = yield* Project
  const records = yield* Session
  const store = yield* SessionStore
  const mutex = KeyedMutex.makeUnsafe<string>()

  const get = Effect.fn("SessionV2.get")(function* (sessionID: string) {
    return (yield* store.get(sessionID)) ?? (yield* notFoundError(sessionID))
  })

  const inTransaction = <A, E>(work: Effect.Effect<A, E>) =>
    Effect.catchTag(db.withTransaction(work), "SqlError", Effect.die)

  const create: SessionV2["Service"]["create"] = Effect.fn("SessionV2.create")(function* (input) {
    const { id = generateID("session"), location: givenLocation, ...fields } = input
    const known = yield* store.get(id)
    if (known !== undefined) return known
    // Lists find sessions by the real path of their folder.
    const directory = yield* Effect.orElseSucceed(fs.realPath(givenLocation.directory), () =>
      resolve(givenLocation.directory)
    )
    const location = { ...givenLocation, directory }
    const { project, sandbox } = yield* projects.fromDirectory(directory)
    const place = { directory, worktree: sandbox, projectID: project.id }
    const { workspaceID } = location
    const info = newSession(place, yield* Clock.currentTimeMillis, {
      id,
      ...(workspaceID && { workspaceID }),
      ...fields
    })
    const insert = Effect.gen(function* () {
      // Another request may have created it meanwhile.
      if ((yield* store.get(id)) !== undefined) return
      yield* events.publish(Event.SessionCreated, { sessionID: id, info }, { location })
    })
    yield* inTransaction(insert)
    return yield* Effect.orDie(get(id))
  })

  const fork = Effect.fnUntraced(function* (source: SessionInfoV2, messageID: string | undefined) {
    const { location, projectID, subpath: path = "", title, agent, model } = source
    const allMessages = yield* SessionHistory.loadAll(db, source.id)
    // Reverted messages aren't copied.
    const last = allMessages.findIndex(({ id }) => id === source.revert?.messageID)
    const history = last < 0 ? allMessages : allMessages.slice(0, last + 1)
    const end = history.findIndex(({ id }) => id === messageID)
    const place = { directory: location.directory, worktree: location.directory, projectID }
    const create = Effect.gen(function* () {
      const info = newSession(place, yield* Clock.currentTimeMillis, {
        path,
        ...withoutAbsent({ agent, model, workspaceID: location.workspaceID }),
        ...(!isDefaultTitle(title) && { title: yield* forkedTitle(db, title) })
      })
      return yield* events.publish(Event.SessionCreated, { sessionID: info.id, info }, { location, isQuiet: true })
    })
    const copies = new Map<string, string>()
    const steps = (id: string) => [
      ...(end < 0 ? history : history.slice(0, end)).map((message) => {
        // A tool call that still runs reports its result to the original only, so the copy records it as interrupted.
        const copy = { ...markAborted(message, message.time.created), id: generateID("message") }
        copies.set(message.id, copy.id)
        return makeSessionPublisher(events, { id, location })(
          SessionEvent.MessageCopied,
          { message: copy },
          { isQuiet: true }
        )
      }),
      copyKnownFiles(db, { from: source.id, to: id, copies })
    ]
    const { id } = yield* writeFork(database, events, { create, steps })
    return yield* Effect.orDie(get(id))
  })

  const admit = Effect.fnUntraced(function* (input: PromptInput) {
    const { sessionID, id = generateID("message"), prompt, agent, model, delivery = "steer" } = input
    const session = yield* get(sessionID)
    const known = yield* SessionInput.find(db, id)
    if (known !== undefined) {
      if (known.sessionID === sessionID && isSamePrompt(known.prompt, prompt)) return known
      return yield* new InputConflictError({ inputID: id })
    }
    // With the identifier of another message, the prompt could never become a message, and would block all later ones.
    const [taken] = yield* Effect.orDie(db`SELECT 1 FROM session_message WHERE id = ${id}`)
    if (taken !== undefined) return yield* new InputConflictError({ inputID: id })
    const announce = makeSessionPublisher(events, session)
    const messageID = generateID("message")
    if (session.revert !== undefined) {
      yield* announce(SessionEvent.RevertCommitted, { messageID: session.revert.messageID })
    }
    if (agent !== undefined && agent !== session.agent) {
      yield* announce(SessionEvent.AgentSwitched, { messageID, agent })
    }
    if (model !== undefined && !isSameModel(model, session.model)) {
      yield* announce(SessionEvent.ModelSwitched, { messageID: generateID("message"), model })
    }
    yield* announce(SessionEvent.InputAdmitted, { inputID: id, prompt, delivery })
    return (yield* SessionInput.find(db, id))!
  })

  /** Provides the location for the events of the first runtime, which changes the records of both runtimes. */
  const withLocation = ({ projectID, location }: SessionInfoV2) =>
    Effect.provideService(Location, { ...location, project: { id: projectID, directory: location.directory } })

  return SessionV2.of({
    create,
    get,
    list: store.list,
    messages: store.messages,

    fork: Effect.fn("SessionV2.fork")(function* ({ sessionID, messageID }) {
      return yield* fork(yield* get(sessionID), messageID)
    }),
    rename: Effect.fn("SessionV2.rename")(function* ({ sessionID, title }) {
      const session = yield* get(sessionID)
      yield* Effect.mapError(withLocation(session)(records.setTitle({ sessionID, title })), () =>
        notFoundError(sessionID)
      )
    }),
    remove: Effect.fn("SessionV2.remove")(function* (sessionID) {
      const session = yield* get(sessionID)
      yield* stopTree(records, sessionID, execution.interrupt)
      yield* Effect.mapError(withLocation(session)(records.remove(sessionID)), () => notFoundError(sessionID))
    }, Effect.uninterruptible),

    prompt: Effect.fn("SessionV2.prompt")(function* (input) {
      // Locked, so that work which needs the session idle can't start between the two.
      const admitted = Effect.tap(inTransaction(admit(input)), () => execution.wake(input.sessionID))
      return yield* mutex.withLock(input.sessionID)(admitted)
    }, Effect.uninterruptible),
    interrupt: Effect.fn("SessionV2.interrupt")(function* (sessionID) {
      yield* get(sessionID)
      yield* execution.interrupt(sessionID)
    }),
    whileIdle: (sessionID, work) =>
      Effect.gen(function* () {
        const session = yield* get(sessionID)
        if ((yield* execution.active()).has(sessionID)) return yield* new SessionBusyError({ sessionID })
        return yield* work(session)
      }).pipe(mutex.withLock(sessionID))
  })
}

const notFoundError = (sessionID: string) => new SessionNotFoundError({ sessionID })

const isSameModel = (one: SessionModel, other: SessionModel | undefined) =>
  one.id === other?.id &&
  one.providerID === other.providerID &&
  (one.variant ?? "default") === (other.variant ?? "default")
