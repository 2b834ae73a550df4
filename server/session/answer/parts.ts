// Writes the events of an answer into the parts of its message.

import { Clock, Effect, Exit, type Scope } from "effect"
import { generateID } from "#common/identifier.ts"
import { isRecord } from "#common/json.ts"
import type { AssistantMessage } from "#common/records/message.ts"
import type { ProviderModel } from "#common/records/provider.ts"
import type { Session } from "#server/history/session/session.ts"
import { getUsage, type StepUsage } from "#server/history/usage.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { type GrowingPart, makeGrowingPart } from "#server/session/answer/growing-part.ts"
import { findThoughts } from "#server/session/answer/misplaced-text.ts"
import { makeToolCalls } from "#server/session/tool/calls.ts"
import type { Attachment, ToolResult } from "#server/tool/tool.ts"

type EventOf<Type extends LLMEvent["type"]> = Extract<LLMEvent, { readonly type: Type }>
type Kind = "text" | "reasoning"

/** How long a page may need to draw the first word of an answer. */
const drawMs = 300

interface PartsContext {
  readonly sessions: Session["Service"]
  readonly scope: Scope.Scope
}

/** What the model has written in answer to one request. */
interface Attempt {
  /** Its text and reasoning, open or finished. */
  readonly parts: GrowingPart[]
  /** Without reasoning. */
  text: string
  /** With reasoning and the arguments of calls, as far as they have arrived. */
  length: number
  hasReasoning: boolean
  hasCalls: boolean
  isIgnored: boolean
}

export function makeAnswerParts(
  { sessions, scope }: PartsContext,
  { sessionID, id: messageID }: AssistantMessage,
  model: ProviderModel
) {
  const ids = { sessionID, messageID }
  const calls = makeToolCalls(sessions, scope, ids)
  const openParts = { text: new Map<string, GrowingPart>(), reasoning: new Map<string, GrowingPart>() }
  let hasStarted = false
  let attempt = newAttempt()
  /** The attempt that broke off before this one. The user sees it until this one has replaced it. */
  let earlier: Attempt | undefined
  let stepEnd: (StepUsage & { readonly finish: string }) | undefined

  const write = (event: LLMEvent): Effect.Effect<unknown> => {
    if (!hasStarted) return Effect.andThen(startStep(), () => write(event))
    if ("text" in event) attempt.length += event.text.length
    switch (event.type) {
      case "text-start":
      case "reasoning-start":
        return findOrCreatePart(kindOf(event.type), event.id)
      case "text-delta":
        attempt.text += event.text
        return Effect.andThen(separateThoughts(event) ?? append("text", event), replaceEarlier)
      case "reasoning-delta":
        attempt.hasReasoning ||= event.text.trim() !== ""
        return Effect.andThen(append("reasoning", event), replaceEarlier)
      case "text-end":
      case "reasoning-end":
        return Effect.flatMap(findOrCreatePart(kindOf(event.type), event.id), (part) =>
          Effect.map(part.finish(event.providerMetadata), () => openParts[kindOf(event.type)].delete(event.id))
        )
      case "tool-input-start":
        attempt.hasCalls = true
        return Effect.andThen(calls.open(event), replaceEarlier)
      case "tool-call":
        attempt.hasCalls = true
        return Effect.andThen(calls.run(event), replaceEarlier)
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

  /** Makes a part of their own of thoughts that the server has left in the text, once their end arrives. */
  const separateThoughts = ({ id, text: piece }: { readonly id: string; readonly text: string }) => {
    const found = attempt.hasReasoning || !piece.includes(">") ? undefined : findThoughts(attempt.text)
    if (found === undefined) return undefined
    const thoughts = attempt.text.slice(0, found.end).trim()
    const text = attempt.text.slice(found.answer).trimStart()
    attempt.text = text
    attempt.hasReasoning = true
    return Effect.gen(function* () {
      const written = openParts.text.get(id)
      openParts.text.delete(id)
      if (written !== undefined) yield* written.remove
      const part = yield* findOrCreatePart("reasoning", id)
      yield* part.append(thoughts)
      yield* part.finish()
      openParts.reasoning.delete(id)
      if (text !== "") yield* append("text", { id, text })
    })
  }

  /** Returns the part that an event belongs to, and creates it if necessary. */
  const findOrCreatePart = (type: Kind, id: string) =>
    Effect.map(Clock.currentTimeMillis, (start) => {
      const known = openParts[type].get(id)
      if (known !== undefined) return known
      const part = makeGrowingPart(sessions, scope, { ...ids, id: generateID("part"), type, text: "", time: { start } })
      openParts[type].set(id, part)
      attempt.parts.push(part)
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

  /** Hides the earlier attempt as soon as this one has text or a call. Reasoning alone replaces only reasoning. */
  const replaceEarlier = Effect.suspend(() => {
    if (earlier === undefined || earlier.isIgnored) return Effect.void
    const hasAsMuch = hasAnswer(attempt) || (attempt.hasReasoning && earlier.text.trim() === "")
    // Without the delay, the user would see no text for a moment.
    return hasAsMuch ? Effect.delay(setIgnored(earlier, true), drawMs) : Effect.void
  }).pipe(Effect.uninterruptible)

  return {
    calls,
    write,
    /** Ends all open parts and calls. */
    finish: Effect.gen(function* () {
      for (const part of takeOpenParts()) yield* part.finish()
      yield* calls.finish
    }).pipe(Effect.uninterruptible),
    /** Ends a failed attempt before the request is repeated. What it has written stays until there is something new. */
    endAttempt: Effect.gen(function* () {
      for (const part of takeOpenParts()) yield* part.finish()
      yield* calls.removeAll
      if (hasBegun(attempt)) earlier = attempt
      else yield* setIgnored(attempt, true)
      attempt = newAttempt()
    }).pipe(Effect.uninterruptible),
    /** Shows the earlier attempt again if this one has failed too, and with less text. */
    keepLongerAttempt: Effect.gen(function* () {
      if (earlier === undefined || calls.hasStarted() || earlier.text.length <= attempt.text.length) return
      yield* setIgnored(earlier, false)
      yield* setIgnored(attempt, true)
      yield* calls.removeAll
    }).pipe(Effect.uninterruptible),
    /** Whether the model has written anything, in this attempt or in an earlier one. */
    hasBegun: () => earlier !== undefined || hasBegun(attempt),
    /** Whether the model has begun to write for the second time. */
    hasBegunAgain: () => earlier !== undefined && hasBegun(attempt),
    text: () => attempt.text,
    length: () => attempt.length,
    /** Whether the only text is that of the earlier attempt. */
    hasOnlyEarlierWords: () => earlier !== undefined && earlier.text.trim() !== "" && !hasAnswer(attempt),
    /** Why the answer ended and what it used; undefined until the model has reported it. */
    end: () => stepEnd
  }
}

const newAttempt = (): Attempt => ({
  parts: [],
  text: "",
  length: 0,
  hasReasoning: false,
  hasCalls: false,
  isIgnored: false
})

const hasAnswer = ({ text, hasCalls }: Attempt) => text.trim() !== "" || hasCalls

const hasBegun = (attempt: Attempt) => hasAnswer(attempt) || attempt.hasReasoning

const setIgnored = (attempt: Attempt, ignored: boolean) =>
  Effect.suspend(() => {
    attempt.isIgnored = ignored
    return Effect.forEach(attempt.parts, (part) => part.setIgnored(ignored), { discard: true })
  }).pipe(Effect.uninterruptible)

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
