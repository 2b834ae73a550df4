// A discussion with the simulated scholars of the cloud, as far as it has come.

import type { JsonRecord } from "#common/json.ts"

/** The tool's part carries this as `metadata.quorvel_scholar` while the call runs, and at its end. */
export interface ScholarRunState {
  /** "interrupted" when the outcome is not known. */
  status: "pending" | "running" | "completed" | "failed" | "interrupted"
  conversation_id: string
  /** Once the stream has named the run, which then takes interjections. */
  run_id?: string
  /** Of a chat, or what a roundtable has come to. */
  answer: string
  speakers: ScholarTurn[]
  interjections: ScholarInterjection[]
  billing_events: JsonRecord[]
  evidence: JsonRecord[]
  /** For the user and the agent. */
  notices: string[]
  /** Some of the text was too long to be kept here. The conversation has all of it. */
  truncated: boolean
  /** No scholar has said any of this. */
  simulated: true
}

export interface ScholarTurn {
  turn: number
  name: string
  content: string
  /** Still speaking. */
  live: boolean
}

interface ScholarInterjection {
  message_id: string
  text: string
  /** The turn that comes after it. */
  before_turn: number
}
