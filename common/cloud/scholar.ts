// The current state of a discussion with the simulated scholars of the cloud.

import type { JsonRecord } from "#common/json.ts"

/** Stored in the tool part as `metadata.quorvel_scholar`, during the call and at its end. */
export interface ScholarRunState {
  /** "interrupted" means that the outcome is unknown. */
  status: "pending" | "running" | "completed" | "failed" | "interrupted"
  conversation_id: string
  /** Set once the stream has named the run. From then on, the run accepts interjections. */
  run_id?: string
  /** The answer of a chat, or the conclusion of a roundtable. */
  answer: string
  speakers: ScholarTurn[]
  interjections: ScholarInterjection[]
  billing_events: JsonRecord[]
  evidence: JsonRecord[]
  /** Messages for both the user and the agent. */
  notices: string[]
  /** Some of the text was too long to be stored here. The conversation in the cloud contains all of it. */
  truncated: boolean
  /** Always true: these are generated texts, not words of a real scholar. */
  simulated: true
}

export interface ScholarTurn {
  turn: number
  name: string
  content: string
  /** The scholar is still speaking. */
  live: boolean
}

interface ScholarInterjection {
  message_id: string
  text: string
  /** The number of the turn that follows the interjection. */
  before_turn: number
}
