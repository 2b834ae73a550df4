// Publishes what the model writes in one step as events of its conversation.

import { Effect } from "effect"
import { isRecord } from "#common/json.ts"
import type { EventData, EventDefinition } from "#common/records/event.ts"
import { SessionEvent } from "#common/records/v2/event.ts"
import type { SessionError } from "#common/records/v2/message.ts"
import { forgetText, rememberText } from "#server/history/live-text.ts"
import type { makeSessionPublisher } from "#server/history/v2/announce.ts"
import { liveTextKey } from "#server/history/v2/live-answer.ts"
import type { LLMEvent } from "#server/llm/event.ts"
import { type ProviderMetadata, ToolOutput, type ToolResultValue } from "#server/llm/tool-output.ts"
import { errorMessage } from "#server/runtime/error/text.ts"

/** The result of a call. If the tool ran here, `output` is the part of its output that is stored. */
export interface Settlement {
  readonly result: ToolResultValue
  readonly output?: ToolOutput
  readonly outputPaths?: readonly string[]
}

export function createLLMEventPublisher(announce: ReturnType<typeof makeSessionPublisher>, assistantMessageID: string) {
  const publish = <Definition extends EventDefinition>(
    definition: Definition,
    data: Omit<EventData<Definition>, "sessionID" | "timestamp" | "assistantMessageID">
  ) => Effect.asVoid(announce(definition, { assistantMessageID, ...data } as never))

  const forgetLiveText = (type: "text" | "reasoning", id: string) =>
    Effect.sync(() => forgetText(liveTextKey(assistantMessageID, type, id)))
  const texts = fragments("Text", (textID, text, metadata) =>
    Effect.andThen(
      publish(SessionEvent.TextEnded, { textID, text, ...metadataField(metadata) }),
      forgetLiveText("text", textID)
    )
  )
  const reasonings = fragments("Reasoning", (reasoningID, text, metadata) =>
    Effect.andThen(
      publish(SessionEvent.ReasoningEnded, { reasoningID, text, ...metadataField(metadata) }),
      forgetLiveText("reasoning", reasoningID)
    )
  )
  const inputs = fragments("Tool input", (callID, text) => publish(SessionEvent.ToolInputEnded, { callID, text }))
  /** Calls whose input has begun to arrive. */
  const startedInputs = new Set<string>()

  const startInput = (callID: string, name: string) => {
    startedInputs.add(callID)
    return Effect.andThen(inputs.start(callID), publish(SessionEvent.ToolInputStarted, { callID, name }))
  }
  const publishCall = Effect.fnUntraced(function* ({
    id,
    name,
    input,
    ...event
  }: LLMEvent & { readonly type: "tool-call" }) {
    // Not every protocol streams the input of a call.
    if (!startedInputs.delete(id)) yield* startInput(id, name)
    if (inputs.isOpen(id)) yield* inputs.end(id)
    startedInputs.delete(id)
    yield* publish(SessionEvent.ToolCalled, {
      callID: id,
      tool: name,
      input: isRecord(input) ? input : {},
      provider: providerOf(event)
    })
  })

  const settle = (callID: string, settlement: Settlement, provider: Provider = { executed: false }) => {
    const settled = settledOutput(settlement)
    // The results of the provider's own tools have to be sent back to it unchanged.
    const raw = provider.executed ? { result: settlement.result } : {}
    if ("error" in settled) return publish(SessionEvent.ToolFailed, { callID, ...settled, ...raw, provider })
    const { outputPaths = [] } = settlement
    const savedOutput = outputPaths.length > 0 ? { outputPaths } : {}
    return publish(SessionEvent.ToolSuccess, { callID, ...settled, ...savedOutput, ...raw, provider })
  }

  /**
   * Updates the text in memory before the event is published, so that a listener who reads the message finds it there.
   */
  const updateLiveText = (
    type: "text" | "reasoning",
    event: { readonly id: string; readonly text: string },
    whole: string
  ) => {
    rememberText(liveTextKey(assistantMessageID, type, event.id), whole)
    return { delta: event.text, offset: whole.length - event.text.length }
  }

  const write = (event: LLMEvent): Effect.Effect<void> => {
    switch (event.type) {
      case "text-start":
        return Effect.andThen(
          texts.start(event.id),
          publish(SessionEvent.TextStarted, { textID: event.id, ...metadataField(event.providerMetadata) })
        )
      case "text-delta":
        return Effect.flatMap(texts.append(event.id, event.text), (text) =>
          publish(SessionEvent.TextDelta, { textID: event.id, ...updateLiveText("text", event, text) })
        )
      case "text-end":
        return texts.end(event.id, event.providerMetadata)
      case "reasoning-start":
        return Effect.andThen(
          reasonings.start(event.id),
          publish(SessionEvent.ReasoningStarted, { reasoningID: event.id, ...metadataField(event.providerMetadata) })
        )
      case "reasoning-delta":
        return Effect.flatMap(reasonings.append(event.id, event.text), (text) =>
          publish(SessionEvent.ReasoningDelta, { reasoningID: event.id, ...updateLiveText("reasoning", event, text) })
        )
      case "reasoning-end":
        return reasonings.end(event.id, event.providerMetadata)
      case "tool-input-start":
        return startInput(event.id, event.name)
      case "tool-input-delta":
        return Effect.andThen(
          inputs.append(event.id, event.text),
          publish(SessionEvent.ToolInputDelta, { callID: event.id, delta: event.text })
        )
      case "tool-input-end":
        return inputs.end(event.id)
      case "tool-call":
        return publishCall(event)
      case "tool-result":
        return settle(event.id, event, providerOf(event))
      case "tool-error":
        return settle(event.id, { result: { type: "error", value: event.message } })
      default:
        return Effect.void
    }
  }

  return {
    write,
    settle,
    /** Stores the text that has arrived since the last call. */
    storeNewText: Effect.suspend(() =>
      Effect.all(
        [
          ...reasonings
            .takeNews()
            .map(({ id, text }) => publish(SessionEvent.ReasoningKept, { reasoningID: id, text })),
          ...texts.takeNews().map(({ id, text }) => publish(SessionEvent.TextKept, { textID: id, text }))
        ],
        { discard: true }
      )
    ),
    /** Ends everything that is still open, with the text so far. */
    flush: Effect.andThen(reasonings.flush, Effect.andThen(texts.flush, inputs.flush))
  }
}

interface Provider {
  readonly executed: boolean
  readonly metadata?: ProviderMetadata
}

const providerOf = ({
  providerExecuted: executed = false,
  providerMetadata: metadata
}: {
  readonly providerExecuted?: boolean
  readonly providerMetadata?: ProviderMetadata
}): Provider => ({ executed, ...(metadata && { metadata }) })

const metadataField = (providerMetadata: ProviderMetadata | undefined) =>
  providerMetadata === undefined ? {} : { providerMetadata }

function settledOutput({
  result,
  output = ToolOutput.fromResultValue(result)
}: Settlement): ToolOutput | { readonly error: SessionError } {
  if (result.type === "error" || output === undefined) {
    const { value } = result
    const message = typeof value === "string" ? value : errorMessage(value)
    return { error: { type: "unknown", message } }
  }
  return output
}

/** Joins the pieces of texts until each text ends. Events in the wrong order are a defect. */
function fragments(
  kind: string,
  ended: (id: string, text: string, metadata?: ProviderMetadata) => Effect.Effect<void>
) {
  const openTexts = new Map<string, { text: string; storedLength: number }>()
  const find = (id: string, what: string) =>
    Effect.suspend(() => {
      const fragment = openTexts.get(id)
      return fragment === undefined ? defect(`${kind} ${what} before start: ${id}`) : Effect.succeed(fragment)
    })
  const end = (id: string, metadata?: ProviderMetadata) =>
    Effect.flatMap(find(id, "end"), ({ text }) => {
      openTexts.delete(id)
      return ended(id, text, metadata)
    })

  return {
    start: (id: string) =>
      Effect.suspend(() => {
        if (openTexts.has(id)) return defect(`Duplicate ${kind} start: ${id}`)
        openTexts.set(id, { text: "", storedLength: 0 })
        return Effect.void
      }),
    /** Returns the whole text so far. */
    append: (id: string, piece: string) => Effect.map(find(id, "delta"), (fragment) => (fragment.text += piece)),
    /** Returns the text that has arrived since the last call. */
    takeNews: () =>
      [...openTexts].flatMap(([id, fragment]) => {
        const text = fragment.text.slice(fragment.storedLength)
        fragment.storedLength = fragment.text.length
        return text === "" ? [] : [{ id, text }]
      }),
    end,
    isOpen: (id: string) => openTexts.has(id),
    /** Ends all open texts, in the order in which they began. */
    flush: Effect.suspend(() => Effect.forEach([...openTexts.keys()], (id) => end(id), { discard: true }))
  }
}

const defect = (message: string) => Effect.die(new Error(message))
