// Messages for tests.

import type { AssistantMessage, Part, StoredMessage, UserMessage } from "#common/records/message.ts"
import { EmptyTokens } from "#common/records/session.ts"

/**
 * All defaults are fixed values, so two calls with the same arguments give equal messages.
 */
export const question = (id: string, sessionID = "s", created = 1): UserMessage => ({
  id,
  sessionID,
  role: "user",
  time: { created },
  agent: "build",
  model: { providerID: "p", modelID: "m" }
})

/**
 * The caller's fields come last and replace the defaults, except `created`, which is taken out and
 * put into `time`.
 */
export const answer = (
  id: string,
  parentID: string,
  { sessionID = "s", created = 1, ...fields }: Partial<AssistantMessage> & { readonly created?: number } = {}
): AssistantMessage => ({
  id,
  sessionID,
  role: "assistant",
  parentID,
  mode: "build",
  agent: "build",
  path: { cwd: "/", root: "/" },
  cost: 0,
  tokens: EmptyTokens,
  modelID: "m",
  providerID: "p",
  time: { created },
  ...fields
})

/**
 * The conditional type treats each kind of part on its own; a plain `Omit` on the union would keep
 * just the keys that all kinds share.
 */
type Details = Part extends infer Kind
  ? Kind extends Part
    ? Omit<Kind, "id" | "sessionID" | "messageID">
    : never
  : never

/**
 * A string becomes a text part. Ids follow the position: the second part of `m1` is `m1.1`.
 */
export const stored = <Info extends UserMessage | AssistantMessage>(
  info: Info,
  ...parts: readonly (Details | string)[]
): StoredMessage<Info> => ({
  info,
  parts: parts.map((part, index) => ({
    id: `${info.id}.${index}`,
    sessionID: info.sessionID,
    messageID: info.id,
    ...(typeof part === "string" ? { type: "text", text: part } : part)
  }))
})
