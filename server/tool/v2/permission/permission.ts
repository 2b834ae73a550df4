// Permissions in the second runtime: allows or refuses a tool call by the rules, or asks the user.

import { Context, Deferred, Effect, Exit, Layer, Schema } from "effect"
import { generateID } from "#common/identifier.ts"
import type { PermissionAction, PermissionReply, PermissionRuleset } from "#common/records/permission.ts"
import { AskEvent } from "#common/records/v2/event.ts"
import type {
  PermissionAskResult,
  PermissionAssertInput,
  PermissionRequestV2,
  PermissionRulesetV2
} from "#common/records/v2/permission.ts"
import type { SessionInfoV2 } from "#common/records/v2/session.ts"
import { answerPermission } from "#server/config/permission/answer.ts"
import { evaluateCall, isApproved, rulesFor } from "#server/config/permission/rule.ts"
import { toRuleset } from "#server/config/permission/to-ruleset.ts"
import { AgentV2 } from "#server/config/v2/agent.ts"
import { SessionNotFoundError, SessionStore } from "#server/history/v2/store.ts"
import { EventV2 } from "#server/runtime/event/event.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { Location } from "#server/runtime/location.ts"
import { makeWaitingList, requestsOf } from "#server/runtime/waiting.ts"
import { changedFilesOf, findChangedSince, findOutdated } from "#server/tool/changed-program.ts"
import { isApprovable } from "#server/tool/external-directory.ts"
import {
  PermissionBlockedError,
  PermissionCorrectedError,
  PermissionDeclinedError
} from "#server/tool/v2/permission/error.ts"
import { approvalScope, PermissionSaved } from "#server/tool/v2/permission/saved.ts"
import { whileWaiting } from "#server/tool/watch.ts"

/**
 * Failure of `reply` for an id that isn't waiting: never announced, already answered, or dropped
 * because the waiting call was interrupted.
 */
class PermissionV2NotFoundError extends Schema.TaggedError<PermissionV2NotFoundError>()("PermissionV2.NotFoundError", {
  requestID: Schema.String
}) {}

type Refusal = PermissionDeclinedError | PermissionCorrectedError

/**
 * `root` and `agent` matter only while the rules are applied. `putBeforeUser` leaves both out, so
 * neither reaches the stored request or its event.
 */
interface Input extends PermissionAssertInput {
  /** Set if the resources are file names relative to this folder, so that rules with absolute paths match them too. */
  readonly root?: string
}

/**
 * `assert` and `ask` share one evaluation and one list of open requests. `assert` stays until the
 * answer arrives and then removes its request, whereas `ask` returns at once and leaves the
 * request open for a later `reply`.
 */
export class PermissionV2 extends Context.Service<
  PermissionV2,
  {
    /** The rules that `assert` applies, without saved approvals. They deny everything to an unknown agent. */
    readonly rules: (caller: Pick<Input, "sessionID" | "agent">) => Effect.Effect<PermissionRuleset>
    /** Asks the user if the rules say so. Fails if the action is refused. */
    readonly assert: (input: Input) => Effect.Effect<void, Refusal | PermissionBlockedError | SessionNotFoundError>
    /** Returns the decision of the rules at once. If it is "ask", the request is put before the user. */
    readonly ask: (input: Input) => Effect.Effect<PermissionAskResult, SessionNotFoundError>
    /**
     * Ends the wait for an open request. With "always", the patterns in the request's `save` are
     * stored before anything is answered.
     */
    readonly reply: (input: {
      readonly requestID: string
      readonly reply: PermissionReply
      readonly message?: string
    }) => Effect.Effect<void, PermissionV2NotFoundError>
    readonly get: (requestID: string) => Effect.Effect<PermissionRequestV2 | undefined>
    readonly forSession: (sessionID: string) => Effect.Effect<readonly PermissionRequestV2[]>
    readonly list: () => Effect.Effect<readonly PermissionRequestV2[]>
  }
>()("@kestrune/v2/Permission") {
  static readonly layer = Layer.effect(PermissionV2, Effect.gen(make))
  static readonly node = LayerNode.makeLocationNode({
    service: PermissionV2,
    layer: PermissionV2.layer,
    dependencies: [AgentV2.node, EventV2.node, Location.node, PermissionSaved.node, SessionStore.node]
  })
}

function* make() {
  const agents = yield* AgentV2
  const events = yield* EventV2
  const location = yield* Location
  const { directory } = location
  const saved = yield* PermissionSaved
  const sessions = yield* SessionStore
  const project = { directory, worktree: directory }
  const projectID = approvalScope(location)
  const declinedError = new PermissionDeclinedError()
  // The exit given here ends requests that are still open when the location closes, so a waiting
  // tool call fails as declined instead of hanging.
  const waiting = yield* makeWaitingList<PermissionRequestV2, void, Refusal>(Exit.fail(declinedError))

  // An effect rather than a value, so that each use reads the database again. `evaluate` thus
  // misses what `removeOutdated` has just deleted, and `reply` sees what `approve` has just added.
  const approvals = Effect.gen(function* () {
    const approved = yield* saved.list({ projectID })
    // Earlier versions have saved some that cover too much, such as the whole home directory.
    const valid = yield* Effect.filter(approved, ({ action, resource }) =>
      action === "external_directory" ? Effect.promise(() => isApprovable(project, resource)) : Effect.succeed(true)
    )
    // Saved rows use other names than the rules: `action` becomes `permission`, `resource` becomes
    // `pattern`, and the rule's own `action` is "allow", because nothing else is ever saved.
    return valid.map(({ action, resource }) => ({ permission: action, pattern: resource, action: "allow" as const }))
  })

  // An agent named by the caller wins over that of the session. A missing session or an unresolved
  // agent ends in `nothingAllowed`, so that a lack of rules means refusal.
  const rulesOf = (session: SessionInfoV2 | undefined, agent: string | undefined) =>
    Effect.map(
      session === undefined ? Effect.undefined : agents.resolve(agent ?? session.agent),
      (info) => info?.permissions ?? nothingAllowed
    )

  /** Removes those for commands that no longer do what the user has allowed. */
  const removeOutdated = Effect.fnUntraced(function* ({ action, save = [] }: Input) {
    if (action !== "bash") return []
    const approved = (yield* saved.list({ projectID })).map(({ id, resource }) => ({ id, pattern: resource }))
    const outdated = yield* Effect.promise(() => findOutdated(approved, save, project))
    yield* Effect.forEach(outdated, ({ approval }) => saved.remove(approval.id))
    return outdated
  })

  // Finds the decision, the agent's rules behind it and the request to show. Fails before touching
  // any approval if the session doesn't exist.
  const evaluate = Effect.fnUntraced(function* (input: Input) {
    const { sessionID, agent, action, resources, root, save } = input
    const session = yield* sessions.get(sessionID)
    if (session === undefined) return yield* new SessionNotFoundError({ sessionID })
    // Must run before `approvals` is read below. Otherwise an approval for a command whose files
    // have changed would still let this call through.
    const changed = changedFilesOf(yield* removeOutdated(input))
    const rules = yield* rulesOf(session, agent)
    const call = { permission: action, patterns: resources, root, always: save }
    const effects = evaluateCall(call, toRuleset(rules), yield* approvals).map((rule) => rule.action)
    // The strictest effect wins, whatever the order: "allow" with "ask" gives "ask", and "ask"
    // with "deny" gives "deny". Without either of the two the result is "allow".
    const effect: PermissionAction = (["deny", "ask"] as const).find((strict) => effects.includes(strict)) ?? "allow"
    // The changed files go into the metadata, so that the user can be told why a command approved
    // earlier comes up again. They replace entries of the caller with the same keys.
    return { effect, rules, request: changed ? { ...input, metadata: { ...input.metadata, ...changed } } : input }
  })

  /** Adds the request to the open ones and announces it, unless there is one with this id. */
  const putBeforeUser = ({ id = generateID("permission"), agent: _agent, root: _root, ...fields }: Input) =>
    Effect.suspend(() => {
      // A second call with the same id joins the open request and shares its answer, without a
      // second event.
      const known = waiting.get(id)
      if (known !== undefined) return Effect.succeed(known)
      // The deferred is created synchronously, so no other fiber can run between the lookup above
      // and the `set` below and add the same id.
      const entry = { request: { id, ...fields }, answer: Deferred.makeUnsafe<void, Refusal>() }
      // Stored before the event is published, so that a client that replies immediately finds the
      // request.
      waiting.set(id, entry)
      return Effect.as(events.publish(AskEvent.PermissionAsked, entry.request, { location }), entry)
    })

  const requests = () => requestsOf(waiting)

  // Decides by the rules first and waits only for "ask". The type is written out because the
  // function calls itself, which rules out inferring it.
  const assert: PermissionV2["Service"]["assert"] = Effect.fn("PermissionV2.assert")(function* (input) {
    const { effect, rules, request } = yield* evaluate(input)
    if (effect === "deny") {
      // Converts and tests each rule on its own, to keep those that concern this action. The error
      // then doesn't list the agent's whole rule set.
      const relevant = rules.filter((rule) => rulesFor(input.action, toRuleset([rule])).length > 0)
      return yield* new PermissionBlockedError({ rules: relevant })
    }
    if (effect === "allow") return
    // Only the wait for the answer can be interrupted. Adding the request and arranging its
    // removal form one unit, so an interrupted call can't leave a request behind that nobody waits
    // for. The id is handed on for the check below.
    const id = yield* Effect.uninterruptibleMask((restore) =>
      Effect.flatMap(putBeforeUser(request), ({ request, answer }) =>
        Effect.ensuring(
          Effect.as(restore(Deferred.await(answer)), request.id),
          Effect.sync(() => waiting.delete(request.id))
        )
      )
    ).pipe(whileWaiting)

    // Another conversation may have changed a file of the command while the user was thinking.
    if (input.action !== "bash") return
    const changed = changedFilesOf(yield* Effect.promise(() => findChangedSince(id, input.resources, project)))
    if (!changed) return
    // The repeat gets a new id, so clients see a new request and not one they have answered. It
    // passes through the rules again and may be allowed, refused or asked about; this goes on
    // until no file changes during a wait.
    const { id: _, ...again } = input
    yield* assert({ ...again, metadata: { ...input.metadata, ...changed } })
  })

  /** Leaves out the commands that no longer do what the user was asked about. */
  const approve = Effect.fnUntraced(function* ({ id, action, save = [] }: PermissionRequestV2) {
    // These patterns have no saved ids of their own here, so all carry the id of the request. That
    // is why the outdated ones are matched by pattern below, not by id.
    const approved = save.map((pattern) => ({ id, pattern }))
    const outdated = action === "bash" ? yield* Effect.promise(() => findOutdated(approved, save, project)) : []
    // With `save` ["a", "b"] and "a" outdated, only "b" is stored. If all are outdated, the list
    // is empty and `add` writes nothing.
    const resources = save.filter((pattern) => !outdated.some(({ approval }) => approval.pattern === pattern))
    yield* saved.add({ projectID, action, resources })
  })

  return PermissionV2.of({
    rules: Effect.fnUntraced(function* ({ sessionID, agent }) {
      return toRuleset(yield* rulesOf(yield* sessions.get(sessionID), agent))
    }),

    assert,

    ask: Effect.fn("PermissionV2.ask")(function* (input) {
      const { effect, request } = yield* evaluate(input)
      // An id is returned for "allow" and "deny" too, although no request is open under it then.
      // Being uninterruptible, the method can't stop between storing a request and announcing it.
      const id = effect === "ask" ? (yield* putBeforeUser(request)).request.id : (input.id ?? generateID("permission"))
      return { id, effect }
    }, Effect.uninterruptible),

    reply: Effect.fn("PermissionV2.reply")(function* ({ requestID, reply, message }) {
      const entry = waiting.get(requestID)
      if (entry === undefined) return yield* new PermissionV2NotFoundError({ requestID })
      if (reply === "always") yield* approve(entry.request)
      // Read after `approve`, so that an "always" given just now counts below.
      const approved = yield* approvals
      // The request may have been answered while the approval was being stored.
      if (waiting.get(requestID) !== entry) return yield* new PermissionV2NotFoundError({ requestID })
      // An empty message counts as none and gives `declinedError`, while "use the other folder"
      // gives a `PermissionCorrectedError` with that feedback. The feedback belongs to this
      // request alone, so `otherRefusal` carries none.
      yield* answerPermission(waiting, entry, {
        reply,
        // Judges a request by the saved approvals only, not by the agent's rules, which may differ
        // between sessions.
        isApproved: ({ action: permission, resources: patterns, save: always }) =>
          isApproved(approved, { permission, patterns, always }),
        refusal: message ? new PermissionCorrectedError({ feedback: message }) : declinedError,
        otherRefusal: declinedError,
        // Takes id and session from the request it is handed, which need not be the one replied
        // to.
        announce: ({ id, sessionID }) =>
          events.publish(AskEvent.PermissionReplied, { sessionID, requestID: id, reply }, { location })
      })
    }, Effect.uninterruptible),

    get: Effect.fn("PermissionV2.get")((requestID) => Effect.sync(() => waiting.get(requestID)?.request)),
    forSession: Effect.fn("PermissionV2.forSession")((sessionID) =>
      Effect.sync(() => requests().filter((request) => request.sessionID === sessionID))
    ),
    list: Effect.fn("PermissionV2.list")(() => Effect.sync(requests))
  })
}

/** The rules for an agent that doesn't exist. */
const nothingAllowed: PermissionRulesetV2 = [{ action: "*", resource: "*", effect: "deny" }]
