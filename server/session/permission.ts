// Lets tool calls through, refuses them, or lets them wait for the user's word.

import { Context, Deferred, Effect, Exit, Layer, Schema } from "effect"
import { Event } from "#common/event.ts"
import { generateID } from "#common/identifier.ts"
import {
  type PermissionReply,
  type PermissionRequest,
  type PermissionRule,
  type PermissionRuleset
} from "#common/permission.ts"
import {
  PermissionCorrectedError,
  PermissionDeniedError,
  type PermissionError,
  PermissionRejectedError
} from "#server/config/permission/error.ts"
import { about, evaluate, evaluateFile } from "#server/config/permission/rule.ts"
import { redact } from "#server/history/redact.ts"
import { EventV2Bridge } from "#server/runtime/event/bridge.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { LayerNode } from "#server/runtime/layer-node.ts"
import { type ToolAsk } from "#server/tool/tool.ts"

export class PermissionNotFoundError extends Schema.TaggedError<PermissionNotFoundError>()("Permission.NotFoundError", {
  requestID: Schema.String
}) {}

export class Permission extends Context.Service<
  Permission,
  {
    readonly ask: (
      input: Omit<PermissionRequest, "id"> & ToolAsk & { readonly id?: string; readonly ruleset: PermissionRuleset }
    ) => Effect.Effect<void, PermissionError>
    readonly reply: (input: {
      readonly requestID: string
      readonly reply: PermissionReply
      readonly message?: string
    }) => Effect.Effect<void, PermissionNotFoundError>
    readonly list: () => Effect.Effect<ReadonlyArray<PermissionRequest>>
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
  const state = yield* perInstance(
    Effect.acquireRelease(
      Effect.sync(() => ({ waiting: new Map<string, Ask>(), approved: new Array<PermissionRule>() })),
      ({ waiting }) =>
        Effect.sync(() => {
          for (const { answer } of waiting.values()) Deferred.doneUnsafe(answer, rejected)
          waiting.clear()
        })
    )
  )

  /** The ask is no longer waiting; now everybody hears of it, and then the call goes on. */
  const settle = ({ request, answer }: Ask, reply: PermissionReply, result: Answer) => {
    const { id: requestID, sessionID } = request
    return events
      .publish(Event.PermissionReplied, { sessionID, requestID, reply })
      .pipe(Effect.ignoreCause({ log: "Error" }), Effect.andThen(Deferred.done(answer, result)))
  }

  return Permission.of({
    ask: Effect.fn("Permission.ask")(function* ({ ruleset, root, id = generateID("permission"), ...asked }) {
      const { waiting, approved } = yield* state
      const { permission, patterns } = asked
      let needsAsk = false
      for (const pattern of patterns) {
        // The rules come first: an approval speaks for what was asked about, and lifts no prohibition.
        const given =
          root === undefined ? evaluate(permission, pattern, ruleset) : evaluateFile(permission, pattern, root, ruleset)
        const rule = given.action === "ask" ? (approval(permission, pattern, approved) ?? given) : given
        yield* Effect.logInfo("evaluated", { permission, pattern: redact(pattern), rule })
        if (rule.action === "deny") return yield* new PermissionDeniedError({ ruleset: about(permission, ruleset) })
        needsAsk ||= rule.action === "ask"
      }
      if (!needsAsk) return

      const ask: Ask = { request: { id, ...asked }, answer: Deferred.makeUnsafe() }
      yield* Effect.logInfo("asking", { id, permission, patterns: patterns.map(redact) })
      yield* Effect.suspend(() => {
        waiting.set(id, ask)
        return Effect.andThen(events.publish(Event.PermissionAsked, ask.request), Deferred.await(ask.answer))
      }).pipe(Effect.ensuring(Effect.sync(() => waiting.delete(id))))
    }),

    reply: Effect.fn("Permission.reply")(function* ({ requestID, reply, message }) {
      const { waiting, approved } = yield* state
      const ask = waiting.get(requestID)
      if (ask === undefined) return yield* new PermissionNotFoundError({ requestID })
      const { sessionID, permission, always } = ask.request
      if (reply === "always") {
        approved.push(...always.map((pattern) => ({ permission, pattern, action: "allow" as const })))
      }
      waiting.delete(requestID)
      const others = [...waiting.values()].filter(
        ({ request }) =>
          request.sessionID === sessionID &&
          (reply === "reject" || (reply === "always" && isApproved(approved, request)))
      )
      for (const { request } of others) waiting.delete(request.id)

      const corrected = message ? Exit.fail(new PermissionCorrectedError({ feedback: message })) : rejected
      yield* settle(ask, reply, reply === "reject" ? corrected : Exit.void)
      for (const other of others) yield* settle(other, reply, reply === "reject" ? rejected : Exit.void)
    }, Effect.uninterruptible),

    list: Effect.fn("Permission.list")(function* () {
      return [...(yield* state).waiting.values()].map(({ request }) => request)
    })
  })
}

type Answer = Exit.Exit<void, PermissionError>

interface Ask {
  readonly request: PermissionRequest
  readonly answer: Deferred.Deferred<void, PermissionError>
}

const rejected: Answer = Exit.fail(new PermissionRejectedError())

const approval = (permission: string, pattern: string, approved: PermissionRuleset) => {
  const rule = evaluate(permission, pattern, approved)
  return rule.action === "allow" ? rule : undefined
}

const isApproved = (approved: PermissionRuleset, { permission, patterns }: PermissionRequest) =>
  patterns.every((pattern) => approval(permission, pattern, approved) !== undefined)
