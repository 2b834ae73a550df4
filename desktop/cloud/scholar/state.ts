// The current state of a discussion with the simulated scholars of the cloud, and how its events change it.

import { type JsonRecord, optionalText, recordOf, textOf } from "#common/json.ts"
import { firstText } from "#desktop/cloud/answer.ts"
import type { ServerEvent } from "#desktop/cloud/request/events.ts"
import { eventText, parseEventData } from "#desktop/cloud/scholar/question.ts"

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

interface ScholarTurn {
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

export interface ScholarEvent {
  event: string
  data: unknown
}

/** The limit for each text and each list. The whole state is stored again and again while it grows. */
const MAX_TEXT_LENGTH = 100_000
const MAX_ENTRIES = 500

type Change = (state: ScholarRunState, data: JsonRecord, text: string) => Partial<ScholarRunState>

const appendAnswer: Change = (state, _, text) => ({ answer: state.answer + text })

const CHANGES = new Map<string, Change>([
  ["content", appendAnswer],
  ["message", appendAnswer],
  ["final", appendAnswer],
  /** The first event of a turn adds the speaker, later ones append their `delta`, and the last has `live: false`. */
  ["speaker", ({ speakers }, data) => ({ speakers: withTurn(speakers, data) })],
  ["interjection", ({ interjections }, data) => ({ interjections: [...interjections, ...interjectionOf(data)] })],
  ["billing", ({ billing_events: earlier }, data) => ({ billing_events: [...earlier, data] })],
  ["evidence", ({ evidence }, data) => ({ evidence: [...evidence, data] })],
  ["notice", ({ notices }, _, text) => ({ notices: text ? [...notices, text] : notices })],
  ["error", ({ notices }, _, text) => ({ status: "failed", notices: text ? [...notices, text] : notices })],
  [
    "done",
    ({ status, speakers }) => ({
      status: status === "failed" ? status : "completed",
      speakers: speakers.map((speaker) => ({ ...speaker, live: false }))
    })
  ]
])

export const createRunState = (conversation_id: string): ScholarRunState => ({
  status: "interrupted",
  conversation_id,
  answer: "",
  speakers: [],
  interjections: [],
  billing_events: [],
  evidence: [],
  notices: [],
  truncated: false,
  simulated: true
})

/** Every event may contain the run's id. Events of unknown types change nothing else. */
export function applyEvent(state: ScholarRunState, { name, data }: ServerEvent): ScholarRunState {
  const record = recordOf(parseEventData(data))
  const run_id = optionalText(record["run_id"]) || state.run_id
  const status = state.status === "interrupted" ? "running" : state.status
  const change = CHANGES.get(name)?.({ ...state, status }, record, eventText(data)) ?? {}
  return { ...state, status, ...(run_id && { run_id }), ...(isTooLong(change) ? { truncated: true } : change) }
}

function isTooLong(change: Partial<ScholarRunState>) {
  const { answer = "", speakers = [], interjections = [], billing_events = [], evidence = [] } = change
  const texts = [answer, ...speakers.map(({ content }) => content)]
  const lists = [speakers, interjections, billing_events, evidence]
  return texts.some(({ length }) => length > MAX_TEXT_LENGTH) || lists.some(({ length }) => length > MAX_ENTRIES)
}

function withTurn(speakers: readonly ScholarTurn[], data: JsonRecord) {
  const { turn, name, content, delta, live } = data
  if (!isTurn(turn)) return [...speakers]
  const earlier = speakers.find((speaker) => speaker.turn === turn)
  const next = {
    turn,
    name: firstText(name, earlier?.name),
    content: optionalText(content) ?? (earlier?.content ?? "") + textOf(delta),
    live: live !== false
  }
  return earlier ? speakers.map((speaker) => (speaker === earlier ? next : speaker)) : [...speakers, next]
}

function interjectionOf({ message_id, msg_id, text, before_turn }: JsonRecord) {
  const id = firstText(message_id, msg_id)
  return id && isTurn(before_turn) ? [{ message_id: id, text: firstText(text), before_turn }] : []
}

const isTurn = (value: unknown): value is number => Number.isInteger(value) && Number(value) >= 0
