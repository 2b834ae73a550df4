// Writes the events of an answer into the parts of its message.

import { Clock, Effect, Exit, type Scope } from "effect"
import { generateID } from "#common/identifier.ts"
import { isRecord } from "#common/json.ts"
import type { AssistantMessage } from "#common/message.ts"
import type { ProviderModel } from "#common/provider.ts"
import type { Session } from "#server/history/session/session.ts"
import { getUsage, type StepUsage } from "#server/history/usage.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { type GrowingPart, makeGrowingPart } from "#server/session/answer/growing-part.ts"
import { makeToolCalls } from "#server/session/tool/calls.ts"
import type { Attachment, ToolResult } from "#server/tool/tool.ts"

type EventOf<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>
type Kind = "text" | "reasoning"

interface PartsContext {
  readonly sessions: Session["Service"]
  readonly scope: Scope.Scope
}

export function makeAnswerParts(
  { sessions, scope }: PartsContext,
  { sessionID, id: messageID }: AssistantMessage,
  model: ProviderModel
) {
  const ids = { sessionID, messageID }
  const calls = makeToolCalls(sessions, scope, ids)
  const openParts = { text: new Map<string, GrowingPart>(), reasoning: new Map<string, GrowingPart>() }
  /** All text and reasoning parts of this attempt, open or finished. */
  const allParts: GrowingPart[] = []
  let hasStarted = false
  let hasWords = false
  let stepEnd: (StepUsage & { readonly finish: string }) | undefined

  const write = (event: LLMEvent): Effect.Effect<unknown> => {
    if (!hasStarted) return Effect.andThen(startStep(), () => write(event))
    switch (event.type) {
      case "text-start":
      case "reasoning-start":
        return findOrCreatePart(kindOf(event.type), event.id)
      case "text-delta":
        hasWords ||= event.text.trim() !== ""
        return append("text", event)
      case "reasoning-delta":
        return append("reasoning", event)
      case "text-end":
      case "reasoning-end":
        return Effect.flatMap(findOrCreatePart(kindOf(event.type), event.id), (part) =>
          Effect.map(part.finish(event.providerMetadata), () => openParts[kindOf(event.type)].delete(event.id))
        )
      case "tool-input-start":
        return calls.open(event)
      case "tool-call":
        return calls.run(event)
      // Our own tools have already reported their results. This is for calls that never ran, or ran at the provider.
      case "tool-result": {
        const result = toolResultOutput(event)
        return calls.settle(event.id, event.result.type === "error" ? Exit.fail(result.output) : Exit.succeed(result))
      }
      case "tool-error":
        return calls.settle(event.id, Exit.fail(event.error ?? event.message))
      case "step-finish":
        return finishStep(event)
      default:
        return Effect.void
    }
  }

  const startStep = () => {
    hasStarted = true
    return sessions.updatePart({ ...ids, id: generateID("part"), type: "step-start" })
  }

  const append = (type: Kind, { id, text }: { readonly id: string; readonly text: string }) =>
    openParts[type].get(id)?.append(text) ?? Effect.flatMap(findOrCreatePart(type, id), (part) => part.append(text))

  /** Returns the part that an event belongs to, and creates it if necessary. */
  const findOrCreatePart = (type: Kind, id: string) =>
    Effect.map(Clock.currentTimeMillis, (start) => {
      const known = openParts[type].get(id)
      if (known !== undefined) return known
      const part = makeGrowingPart(sessions, scope, { ...ids, id: generateID("part"), type, text: "", time: { start } })
      openParts[type].set(id, part)
      allParts.push(part)
      return part
    })

  const finishStep = Effect.fnUntraced(function* ({ reason, usage = {}, providerMetadata }: EventOf<"step-finish">) {
    const stepUsage = getUsage({ usage, model, ...(providerMetadata !== undefined && { metadata: providerMetadata }) })
    const part = { ...ids, id: generateID("part"), type: "step-finish", reason } as const
    yield* sessions.updatePart({ ...part, ...stepUsage })
    stepEnd = { ...stepUsage, finish: reason }
  })

  const takeOpenParts = () => {
    const parts = [...openParts.reasoning.values(), ...openParts.text.values()]
    openParts.reasoning.clear()
    openParts.text.clear()
    return parts
  }

  return {
    calls,
    write,
    /** Ends all open parts and calls. */
    finish: Effect.gen(function* () {
      for (const part of takeOpenParts()) yield* part.finish()
      yield* calls.finish
    }).pipe(Effect.uninterruptible),
    /** Discards a failed attempt before the request is repeated. */
    abandon: Effect.gen(function* () {
      takeOpenParts()
      hasWords = false
      for (const part of allParts.splice(0)) yield* part.abandon
      yield* calls.removeAll
    }).pipe(Effect.uninterruptible),
    hasWords: () => hasWords,
    /** Why the answer ended and what it used; undefined until the model has reported it. */
    end: () => stepEnd
  }
}

const kindOf = (type: `${Kind}-${string}`): Kind => (type.startsWith("text") ? "text" : "reasoning")

/** Converts the result of any tool into the form that our own tools return. */
export function toolResultOutput({ name, result }: Pick<EventOf<"tool-result">, "name" | "result">): ToolResult {
  const value: unknown = result.value
  if (!isRecord(value) || typeof value["output"] !== "string") {
    const output = typeof value === "string" ? value : (JSON.stringify(value) ?? "")
    return { title: name, metadata: result.type === "json" && isRecord(value) ? value : {}, output }
  }
  const { title, metadata, output, attachments } = value
  return {
    title: typeof title === "string" ? title : name,
    metadata: isRecord(metadata) ? metadata : {},
    output,
    ...(Array.isArray(attachments) && { attachments: attachments.filter(isAttachment) })
  }
}

const isAttachment = (value: unknown): value is Attachment =>
  isRecord(value) && value["type"] === "file" && typeof value["mime"] === "string" && typeof value["url"] === "string"
