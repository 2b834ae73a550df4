// Allows or denies tool calls according to the rules, or asks the user.

import { Context, Deferred, Effect, Exit, Layer, Schema } from "effect"
import { generateID } from "#common/identifier.ts"
import { Event } from "#common/records/event.ts"
import type {
  PermissionReply,
  PermissionRequest,
  PermissionRule,
  PermissionRuleset
} from "#common/records/permission.ts"
import { answerPermission } from "#server/config/permission/answer.ts"
import {
  PermissionCorrectedError,
  PermissionDeniedError,
  type PermissionError,
  PermissionRejectedError
} from "#server/config/permission/error.ts"
import { evaluateCall, isApproved, rulesFor } from "#server/config/permission/rule.ts"
import { redact } from "#server/history/redact.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { currentInstance, perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { makeWaitingFolders, requestsOf } from "#server/runtime/waiting.ts"
import { changedFilesOf, findChangedSince, findOutdated } from "#server/tool/changed-program.ts"
import type { ToolAsk } from "#server/tool/tool.ts"
import { whileWaiting } from "#server/tool/watch.ts"

export class PermissionNotFoundError extends Schema.TaggedError<PermissionNotFoundError>()("Permission.NotFoundError", {
  requestID: Schema.String
}) {}

export class Permission extends Context.Service<
  Permission,
  {
    readonly ask: (
      input: Omit<PermissionRequest, "id"> & ToolAsk & { readonly id?: string; readonly ruleset: PermissionRuleset }
    ) => Effect.Effect<void, PermissionError>
    /** The request may wait in any folder. */
    readonly reply: (input: {
      readonly requestID: string
      readonly reply: PermissionReply
      readonly message?: string
    }) => Effect.Effect<void, PermissionNotFoundError>
    readonly list: () => Effect.Effect<readonly PermissionRequest[]>
    /** Like `list`, for all open folders. */
    readonly listAll: () => Effect.Effect<readonly PermissionRequest[]>
  }
>()("@kestrune/Permission") {
  static readonly layer = Layer.effect(Permission, Effect.gen(make))
  static readonly node = LayerNode.make({
    service: Permission,
    layer: Permission.layer,
    dependencies: [EventV2Bridge.node]
  })
}

function* make() {
  const events = yield* EventV2Bridge
  const rejection = new PermissionRejectedError()
  const folders = makeWaitingFolders<PermissionRequest, void, PermissionError>()
  const state = yield* perInstance(
    Effect.map(folders.makeList(Exit.fail(rejection)), (waiting) => ({
      waiting,
      /** Each has the identifier of the request that the user has answered with "always". */
      approved: new Set<PermissionRule & { readonly id: string }>()
    }))
  )

  const ask: Permission["Service"]["ask"] = Effect.fn("Permission.ask")(function* (input) {
    const { ruleset, root, evenIfAllowed = false, id = generateID("permission"), ...fields } = input
    const { waiting, approved } = yield* state
    const { permission, patterns, always } = fields
    const instance = yield* currentInstance
    const approvedCommands = permission === "bash" ? [...approved] : []
    const outdated = yield* Effect.promise(() => findOutdated(approvedCommands, always, instance))
    for (const { approval } of outdated) approved.delete(approval)
    const call = { permission, patterns, root, openFolder: instance.directory, always }
    const rules = evaluateCall(call, ruleset, [...approved])
    yield* Effect.forEach(patterns, (pattern, index) =>
      Effect.logInfo("evaluated", { permission, pattern: redact(pattern), rule: rules[index] })
    )
    if (rules.some(({ action }) => action === "deny")) {
      return yield* new PermissionDeniedError({ ruleset: rulesFor(permission, ruleset) })
    }
    if (!evenIfAllowed && rules.every(({ action }) => action === "allow")) return

    const request = { id, ...fields, metadata: { ...fields.metadata, ...changedFilesOf(outdated) } }
    const entry = { request, answer: Deferred.makeUnsafe<void, PermissionError>() }
    yield* Effect.logInfo("asking", { id, permission, patterns: patterns.map(redact) })
    yield* Effect.suspend(() => {
      waiting.set(id, entry)
      return Effect.andThen(events.publish(Event.PermissionAsked, request), Deferred.await(entry.answer))
    }).pipe(Effect.ensuring(Effect.sync(() => waiting.delete(id))), whileWaiting)

    // Another conversation may have changed a file of the command while the user was thinking.
    if (permission !== "bash") return
    const changed = changedFilesOf(yield* Effect.promise(() => findChangedSince(id, patterns, instance)))
    if (!changed) return
    const { id: _, ...again } = input
    yield* ask({ ...again, metadata: { ...fields.metadata, ...changed } })
  })

  return Permission.of({
    ask,

    reply: Effect.fn("Permission.reply")(
      function* ({ requestID, reply, message }) {
        const { waiting, approved } = yield* state
        const ask = waiting.get(requestID)
        if (ask === undefined) return yield* new PermissionNotFoundError({ requestID })
        const { permission, always } = ask.request
        if (reply === "always") {
          for (const pattern of always) approved.add({ id: requestID, permission, pattern, action: "allow" })
        }
        yield* answerPermission(waiting, ask, {
          reply,
          isApproved: (request) => isApproved([...approved], request),
          refusal: message ? new PermissionCorrectedError({ feedback: message }) : rejection,
          otherRefusal: rejection,
          announce: ({ id, sessionID }) => events.publish(Event.PermissionReplied, { sessionID, requestID: id, reply })
        })
      },
      Effect.uninterruptible,
      (answer, { requestID }) => folders.inFolderOf(requestID, answer)
    ),

    list: Effect.fn("Permission.list")(function* () {
      return requestsOf((yield* state).waiting)
    }),
    listAll: folders.listAll
  })
}
