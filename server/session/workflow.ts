// Supports models whose agent loop runs at the provider, which asks us to run tools and to approve them while it
// answers.

import { Deferred, Effect, FiberSet, Stream } from "effect"
import { generateID } from "#common/identifier.ts"
import { isRecord, parseJson } from "#common/json.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import type { LocalTools } from "#server/llm/tool-runtime.ts"
import type { WorkflowCall, WorkflowHost, WorkflowResult } from "#server/provider/workflow.ts"
import { errorMessage } from "#server/runtime/error/text.ts"
import { perInstance } from "#server/runtime/instance/instance.ts"
import { Permission } from "#server/session/permission.ts"

export const makeWorkflowHost = Effect.gen(function* () {
  const permission = yield* Permission
  const approvals = yield* perInstance(Effect.sync(() => new Map<string, string[]>()))

  /**
   * Returns the host for one answer, which has to pass through `trackStoredCalls`. The end of the scope aborts its tools and
   * withdraws its questions.
   */
  return Effect.fnUntraced(function* (sessionID: string, tools: LocalTools) {
    const run = yield* FiberSet.makeRuntimePromise()
    const bySession = yield* approvals
    const approved = bySession.get(sessionID) ?? []
    bySession.set(sessionID, approved)

    const calls = new Map<string, Deferred.Deferred<void>>()
    const partStored = (id: string) => calls.get(id) ?? calls.set(id, Deferred.makeUnsafe()).get(id)!

    const execute = Effect.fnUntraced(function* (name: string, args: string, id: string) {
      if (!Object.hasOwn(tools, name)) return yield* Effect.fail(`Unknown tool: ${name}`)
      // The provider asks for the tool while it announces the call, whose part isn't stored yet.
      yield* Deferred.await(partStored(id))
      const call = async (signal: AbortSignal) => tools[name]!.execute(JSON.parse(args), { id, signal })
      return resultOf(yield* Effect.tryPromise({ try: call, catch: errorMessage }))
    })

    const approve = Effect.fnUntraced(function* (requestedCalls: readonly WorkflowCall[]) {
      const names = [...new Set(requestedCalls.map(({ name }) => name))].filter((name) => !approved.includes(name))
      if (names.length === 0) return
      const patterns = [...new Set(requestedCalls.map(patternOf))]
      yield* permission.ask({
        id: generateID("permission"),
        sessionID,
        permission: "workflow_tool_approval",
        patterns,
        metadata: { tools: requestedCalls },
        always: patterns,
        ruleset: []
      })
      approved.push(...names)
    })

    const host: WorkflowHost = {
      sessionID,
      approved,
      execute: (name, args, id) =>
        run(execute(name, args, id)).catch((error) => ({ result: "", error: errorMessage(error) })),
      approve: (asked) =>
        run(approve(asked)).then(
          () => ({ approved: true }),
          () => ({ approved: false })
        )
    }

    /**
     * Notes that the part of a call is stored once the consumer pulls the next event, because it has handled the call
     * by then.
     */
    const trackStoredCalls = <E, R>(answer: Stream.Stream<LLMEvent, E, R>) =>
      Stream.flatMap(answer, (event): Stream.Stream<LLMEvent> =>
        event.type === "tool-call"
          ? Stream.onEnd(Stream.succeed(event), Deferred.succeed(partStored(event.id), undefined))
          : Stream.succeed(event)
      )

    return { host, trackStoredCalls }
  })
})

function patternOf({ name, args }: WorkflowCall) {
  const input = parseJson(args)
  const title = isRecord(input) ? (input["title"] ?? input["name"]) : undefined
  return title ? `${name}: ${title}` : name
}

function resultOf(value: unknown): WorkflowResult {
  if (typeof value === "string") return { result: value }
  const { output, metadata, title } = isRecord(value) ? value : ({} as Record<string, unknown>)
  return {
    result: typeof output === "string" ? output : (JSON.stringify(value) ?? ""),
    ...(isRecord(metadata) && { metadata }),
    ...(typeof title === "string" && { title })
  }
}
