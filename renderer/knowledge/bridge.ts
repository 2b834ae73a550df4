// The part of the desktop bridge that the knowledge base's views use.

import type { KNOWLEDGE_REQUESTS } from "#common/bridge/knowledge.ts"

export type KnowledgeBridge = Members<"resources">
/** Available only with a cloud. */
export type MarketBridge = Members<"market">

type Requests = typeof KNOWLEDGE_REQUESTS

type Members<Group extends string> = {
  [Name in keyof Requests as Name extends `quorvel.${Group}.${infer Member}` ? Member : never]: Remote<
    NonNullable<Requests[Name]["call"]>
  >
}

type Remote<Call> = Call extends (...values: infer Values) => infer Answer
  ? (...values: Values) => Promise<Answer>
  : never
