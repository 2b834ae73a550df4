// Small server records and events, for tests of the code that mirrors and renders them.

import type { AssistantMessage, Part, TextPart, UserMessage } from "#common/records/message.ts"
import type { PermissionRequest } from "#common/records/permission.ts"
import type { Session } from "#common/records/session.ts"
import type { ServerEvent, ServerEventOf } from "#renderer/sync/server/event/event.ts"

/**
 * Makes complete records from a few arguments, with fixed values for everything else. The session
 * ID is "s" unless a function takes another one, so messages, parts and permissions fit together
 * without naming it. A part belongs to a message by the message's ID, and an answer to its user
 * message by `parentID`.
 */
export const session = (id: string, more: Partial<Session> = {}): Session => ({
  id,
  slug: id,
  projectID: "p",
  directory: "/论文",
  title: id,
  version: "1",
  time: { created: 1, updated: 1 },
  ...more
})

export const userMessage = (id: string, created: number, sessionID = "s"): UserMessage => ({
  id,
  sessionID,
  role: "user",
  time: { created },
  agent: "build",
  model: { providerID: "scripted", modelID: "m1" }
})

/**
 * It has a `created` time but no time of completion.
 */
export const answer = (id: string, created: number, parentID: string, sessionID = "s"): AssistantMessage => ({
  id,
  sessionID,
  parentID,
  role: "assistant",
  time: { created },
  mode: "build",
  agent: "build",
  providerID: "scripted",
  modelID: "m1",
  path: { cwd: "/论文", root: "/论文" },
  cost: 0,
  tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } }
})

export const textPart = (id: string, messageID: string, text: string, more: Partial<TextPart> = {}): TextPart => ({
  id,
  messageID,
  sessionID: "s",
  type: "text",
  text,
  ...more
})

export const permission = (id: string, sessionID = "s"): PermissionRequest => ({
  id,
  sessionID,
  permission: "bash",
  patterns: ["ls"],
  always: [],
  metadata: {}
})

/**
 * All events have the same ID, so tests can't tell them apart by it. The cast is needed because
 * TypeScript can't connect the generic type with its properties.
 */
export const event = <Type extends ServerEvent["type"]>(type: Type, properties: ServerEventOf<Type>["properties"]) =>
  ({ id: "evt", type, properties }) as ServerEventOf<Type>

/**
 * The output is stored as JSON, so an object { a: 1 } becomes {"a":1}, and a plain string gets
 * quotation marks around it.
 */
export const finishedToolPart = (id: string, messageID: string, tool: string, output: unknown): Part => ({
  id,
  messageID,
  sessionID: "s",
  type: "tool",
  tool,
  callID: id,
  state: {
    status: "completed",
    input: {},
    output: JSON.stringify(output),
    title: "",
    metadata: {},
    time: { start: 0, end: 1 }
  }
})
