// Converts a second-generation conversation to messages and parts. Pure functions.

import { isRecord, type JsonRecord, withoutAbsent } from "#common/json.ts"
import type { AssistantMessage, Part, StoredMessage, TextPart, ToolPart, UserMessage } from "#common/records/message.ts"
import type { SessionModel } from "#common/records/session.ts"
import type { WireItem, WireMessage, WireTool } from "#common/records/v2/wire.ts"

export type Item<Type extends WireMessage["type"]> = Extract<WireMessage, { type: Type }>

/**
 * The agent and the model in force at some point of the list. Assistant items have both fields and
 * can be assigned directly.
 */
interface Choice {
  readonly agent: string
  readonly model: SessionModel
}

const emptyModel: SessionModel = { id: "", providerID: "" }
/**
 * Converted messages share this object and `emptyPath`, so neither may be changed in place.
 */
const emptyTokens = { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
const emptyPath = { cwd: "", root: "" }

/** With `changedIDs`, returns only the messages of these items, and the prompts of their turns. */
export function normalizeSessionMessages(
  sessionID: string,
  list: readonly WireMessage[],
  changedIDs?: ReadonlySet<string>
): StoredMessage[] {
  // State of a single pass from the oldest item to the newest. `choice` is what the next prompt
  // gets, and `turn` is the prompt that following answers belong to. The list must therefore be in
  // order.
  let choice: Choice = { agent: "", model: emptyModel }
  let turn: Draft<UserMessage> | undefined
  const drafts: Draft[] = []
  // Registers a message and returns its draft, because later items of the turn can still change
  // the prompt.
  const add = <Info extends Draft["info"]>(item: WireMessage, info: Info, parts: () => readonly Part[]) => {
    const draft: Draft<Info> = { info, parts, additions: [], isWanted: !changedIDs || changedIDs.has(item.id) }
    drafts.push(draft)
    return draft
  }

  for (const item of list) {
    switch (item.type) {
      case "agent-switched":
        // A switch creates no message. It only affects the prompts and shell lines after it.
        choice = { ...choice, agent: item.agent }
        break
      case "model-switched":
        choice = { ...choice, model: item.model }
        break
      case "user":
        turn = add(item, userMessage(sessionID, item, choice), () => userParts(sessionID, item))
        break
      case "synthetic": {
        const { id, description = "" } = item
        // A note without a description stays hidden and doesn't start a turn.
        if (description.trim() === "") break
        // The description is shown instead of the note's own text, and answers after it belong to
        // the note.
        turn = add(item, userMessage(sessionID, item, choice), () => [textPart(sessionID, id, 0, description)])
        break
      }
      case "shell": {
        // The command takes the role of a prompt and its run that of the answer. Both follow the
        // item's id in `changedIDs`.
        const [command, run] = shellMessages(sessionID, item, choice)
        add(item, command, () => [textPart(sessionID, item.id, 0, item.command)])
        add(item, run, () => [shellPart(sessionID, item)])
        // Answers that follow without a new prompt have no turn and are left out.
        turn = undefined
        break
      }
      case "assistant": {
        // Set before the check for a turn, so that even an answer that isn't shown determines the
        // agent and the model of the next prompt.
        choice = item
        if (!turn) break
        // The prompt shows what really answered it. With several answers the last one wins.
        turn.info = { ...turn.info, ...choiceFields(choice) }
        const answer = add(item, assistantMessage(sessionID, turn.info.id, item), () => assistantParts(sessionID, item))
        // The prompt's info depends on its answers, so a changed answer returns the prompt too.
        turn.isWanted ||= answer.isWanted
        break
      }
      case "compaction": {
        if (!turn) break
        // A summary has no message of its own. It becomes a part of the current prompt, which then
        // has to be returned when the summary changes.
        const { id: messageID } = turn.info
        const auto = item.reason === "auto"
        turn.additions.push({ id: `${item.id}:compaction`, sessionID, messageID, type: "compaction", auto })
        turn.isWanted ||= changedIDs?.has(item.id) === true
        break
      }
      default:
        break
    }
  }
  // Runs after the pass, when the infos and additions are final, and creates parts just for wanted
  // messages.
  return drafts.flatMap(({ info, parts, additions, isWanted }) =>
    isWanted ? { info, parts: [...parts(), ...additions] } : []
  )
}

interface Draft<Info = UserMessage | AssistantMessage> {
  /**
   * Replaced when an answer sets the agent and the model of its prompt.
   */
  info: Info
  /** Only called for returned messages, because most events change a single one. */
  readonly parts: () => readonly Part[]
  readonly additions: Part[]
  isWanted: boolean
}

const modelOf = ({ id: modelID, providerID, variant }: SessionModel) => ({
  providerID,
  modelID,
  ...withoutAbsent({ variant })
})
const choiceFields = ({ agent, model }: Choice) => ({ agent, model: modelOf(model) })

/**
 * The agent and the model are provisional for prompts and notes, because an answer in the same
 * turn overwrites them.
 */
function userMessage(sessionID: string, item: Item<"user" | "synthetic" | "shell">, choice: Choice): UserMessage {
  return { id: item.id, sessionID, role: "user", time: { created: item.time.created }, ...choiceFields(choice) }
}

/**
 * Parts are shown in the order of their ids. "!" sorts texts before tool calls, whose ids come from the provider,
 * because a model calls its tools at the end of a step.
 */
const sessionMessagePartID = (messageID: string, kind: "text" | "reasoning", ordinal: number) =>
  `!${messageID}:${String(ordinal).padStart(4, "0")}:${kind}`

/**
 * The padded number keeps the text order numeric: 2 and 10 become "0002" and "0010", whereas "10"
 * would sort before "2".
 */
const textPart = (sessionID: string, messageID: string, ordinal: number, text: string): TextPart => ({
  id: sessionMessagePartID(messageID, "text", ordinal),
  sessionID,
  messageID,
  type: "text",
  text
})

function userParts(sessionID: string, { id: messageID, text, files = [], agents = [] }: Item<"user">): Part[] {
  const owner = { sessionID, messageID }
  return [
    textPart(sessionID, messageID, 0, text),
    ...files.map(({ mime, name, source, data = "", mention }, index): Part => {
      const path = mention && (mention.text.startsWith("@") ? mention.text.slice(1) : (name ?? mention.text))
      return {
        id: `${messageID}:file:${index}`,
        ...owner,
        type: "file",
        mime,
        url: source.type === "uri" ? source.uri : `data:${mime};base64,${data}`,
        ...withoutAbsent({ filename: name }),
        ...(mention && path !== undefined && { source: { type: "file", text: sourceOf(mention), path } })
      }
    }),
    ...agents.map(({ name, mention }, index): Part => ({
      id: `${messageID}:agent:${index}`,
      ...owner,
      type: "agent",
      name,
      ...(mention && { source: sourceOf(mention) })
    }))
  ]
}

const sourceOf = ({ text: value, start, end }: { text: string; start: number; end: number }) => ({ value, start, end })

/**
 * The id with ":assistant" must match the `messageID` in `shellPart`, and also the id that
 * `projectV2` removes together with the item.
 */
function shellMessages(sessionID: string, item: Item<"shell">, choice: Choice) {
  const { agent, model } = choice
  const run: AssistantMessage = {
    id: `${item.id}:assistant`,
    sessionID,
    role: "assistant",
    parentID: item.id,
    time: item.time,
    ...modelOf(model),
    mode: agent,
    agent,
    path: emptyPath,
    cost: 0,
    tokens: emptyTokens
  }
  return [userMessage(sessionID, item, choice), run] as const
}

/**
 * Every status except "running" is shown as completed, and the original one is kept in the
 * metadata. Without a completion time, the run ends at its start.
 */
function shellPart(sessionID: string, item: Item<"shell">): ToolPart {
  const { id, command, shellID: callID, status, output, exit, time } = item
  const input = { command }
  const start = time.created
  return {
    id: `${id}:tool`,
    sessionID,
    messageID: `${id}:assistant`,
    type: "tool",
    callID,
    tool: "bash",
    state:
      status === "running"
        ? { status, input, time: { start } }
        : {
            status: "completed",
            input,
            output: output.output,
            title: "Shell",
            metadata: { status, truncated: output.truncated, ...withoutAbsent({ exit }) },
            time: { start, end: time.completed ?? start }
          }
  }
}

/**
 * `parentID` is the prompt of the turn, not the item directly before. Cost and tokens are zero as
 * long as the item has none.
 */
function assistantMessage(sessionID: string, parentID: string, item: Item<"assistant">): AssistantMessage {
  const { id, agent, model, time, error, cost = 0, tokens = emptyTokens, finish } = item
  return {
    id,
    sessionID,
    role: "assistant",
    parentID,
    time,
    ...modelOf(model),
    mode: agent,
    agent,
    path: emptyPath,
    cost,
    tokens,
    ...withoutAbsent({ finish }),
    ...(error && { error: errorOf(error) })
  }
}

/**
 * Looks for the words anywhere in the type and in any case, so "Session.Interrupted" counts as
 * aborted.
 */
const errorOf = ({ type, message }: { type: string; message: string }): NonNullable<AssistantMessage["error"]> => ({
  name: /abort|interrupt/i.test(type) ? "MessageAbortedError" : "UnknownError",
  data: { message }
})

function assistantParts(sessionID: string, { id: messageID, content, time }: Item<"assistant">): Part[] {
  /** Blank texts are counted too, so that ids don't change while an answer is streaming. */
  const counts = { text: 0, reasoning: 0 }
  return content.flatMap((item): Part[] => {
    if (item.type === "tool") return [toolPart(sessionID, messageID, item)]
    // Texts and reasoning are counted separately, and tools not at all. [reasoning, text, tool,
    // text] gives reasoning 0, text 0 and text 1.
    const ordinal = counts[item.type]++
    if (item.text.trim() === "") return []
    if (item.type === "text") return [textPart(sessionID, messageID, ordinal, item.text)]
    return [reasoningPart(sessionID, messageID, ordinal, item, time.created)]
  })
}

function reasoningPart(
  sessionID: string,
  messageID: string,
  ordinal: number,
  { text, state: metadata, time }: Extract<WireItem, { type: "reasoning" }>,
  startedAt: number
): Part {
  // Without a time of its own, the reasoning starts when its message was created. The end is
  // absent while it is still running.
  return {
    id: sessionMessagePartID(messageID, "reasoning", ordinal),
    sessionID,
    messageID,
    type: "reasoning",
    text,
    ...withoutAbsent({ metadata }),
    time: { start: time?.created ?? startedAt, ...withoutAbsent({ end: time?.completed }) }
  }
}

/**
 * The part takes over the id of the call, so it stays the same part through all states.
 */
export function toolPart(sessionID: string, messageID: string, tool: WireTool): ToolPart {
  const { id, name, providerState, providerResultState } = tool
  return {
    id,
    sessionID,
    messageID,
    type: "tool",
    callID: id,
    tool: name,
    state: toolState(sessionID, messageID, tool),
    metadata: withoutAbsent({ providerState, providerResultState })
  }
}

function toolState(sessionID: string, messageID: string, { id, name, time, state }: WireTool): ToolPart["state"] {
  // In this state the input is still raw text. In the later ones it is a parsed object.
  if (state.status === "streaming") {
    return { status: "pending", input: normalizeToolInput(name, decodeToolInput(state.input)), raw: state.input }
  }
  // Time spent waiting before the run isn't counted. Created at 1, run at 2 and completed at 3
  // gives a span from 2 to 3.
  const start = time.ran ?? time.created
  const span = { start, end: time.completed ?? start }
  const shared = {
    input: normalizeToolInput(name, state.input),
    // Servers other than ours leave out empty metadata.
    metadata: normalizeToolMetadata(name, (state as Partial<typeof state>).metadata ?? {})
  }
  if (state.status === "running") return { status: "running", ...shared, time: { start } }
  // Leaves only the completed state for the code below, which reads `content`.
  if (state.status === "error") return { status: "error", ...shared, error: state.error.message, time: span }

  // The index counts all content, not just files, so the file in [text, file, text] of call "c"
  // gets the id "c:file:1".
  const attachments = state.content.flatMap((item, index) => {
    if (item.type !== "file") return []
    const { mime, uri: url, name: filename } = item
    const file = { id: `${id}:file:${index}`, sessionID, messageID, type: "file", mime, url } as const
    return { ...file, ...withoutAbsent({ filename }) }
  })
  // Files are skipped here, since they are returned as attachments. Without any text the output is
  // empty.
  const output = state.content.flatMap((item) => (item.type === "text" ? item.text : [])).join("\n")
  const files = attachments.length > 0 && { attachments }
  return { status: "completed", ...shared, output, title: name, ...files, time: span }
}

/** Returns an empty object until the text is complete. */
function decodeToolInput(raw: string): JsonRecord {
  // Avoids an exception for most parts of a long input.
  if (!raw.trimEnd().endsWith("}")) return {}
  // A closing brace doesn't prove that the text is complete: `{"a":{"b":1}` ends with one but
  // can't be parsed yet.
  try {
    const input: unknown = JSON.parse(raw)
    return isRecord(input) ? input : {}
  } catch {
    return {}
  }
}

/** The views expect the name of the first generation for the path. */
const normalizeToolInput = (tool: string, input: JsonRecord): JsonRecord =>
  /^(read|write|edit)$/.test(tool) && typeof input["path"] === "string" ? { filePath: input["path"], ...input } : input

/**
 * Adds a `filediff` to the metadata of an edit and keeps the other fields. In all other cases the
 * same object is returned unchanged.
 */
export function normalizeToolMetadata(tool: string, metadata: JsonRecord): JsonRecord {
  const { files } = metadata
  // Entries that aren't records are skipped. Only the first record is used, even if its `file`
  // turns out not to be a string.
  const first: unknown = tool === "edit" && Array.isArray(files) ? files.find(isRecord) : undefined
  if (!isRecord(first) || typeof first["file"] !== "string") return metadata
  const { file, patch, additions, deletions } = first
  const count = (value: unknown) => (typeof value === "number" ? value : 0)
  // `{ file: "a.md", patch: 1, additions: 2 }` becomes `{ file: "a.md", additions: 2, deletions: 0
  // }`: a patch of the wrong type is left out, and a missing count is 0.
  const filediff = {
    file,
    ...(typeof patch === "string" && { patch }),
    additions: count(additions),
    deletions: count(deletions)
  }
  return { ...metadata, filediff }
}
