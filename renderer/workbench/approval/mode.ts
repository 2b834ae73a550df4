// Turns smart approval on or off for a session, and remembers the choice for a draft without a session.

import { createSignal } from "solid-js"
import type { QuorvelApi } from "#common/bridge/bridge.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

export type ApprovalBridge = Pick<QuorvelApi["approval"], "state" | "setMode">

interface ApprovalSession {
  serverURL: string
  sessionID: string
  directory: string
}

/** Returns undefined if the main process could not change the mode. Smart approval is off then. */
export async function setApprovalMode(bridge: ApprovalBridge, session: ApprovalSession, enabled: boolean) {
  const announce = (enabled: boolean) => sendEvent("quorvel:approval-mode", { ...session, enabled })
  // Called before the event, so that the main process knows the mode when it receives the first requests.
  const answer = bridge.setMode(session.sessionID, session.directory, enabled)
  announce(enabled)
  const state = await answer.catch(logFailure("change the approval mode"))
  announce(state?.enabled ?? false)
  return state ?? undefined
}

export interface DraftPlace {
  /** The signed-in account. */
  owner: string
  serverURL: string
  directory: string
  draftID?: string | undefined
}

const MAX_DRAFTS = 100

/** The drafts with smart approval, until the page closes. Turning it off and on again creates a new symbol. */
const [choices, setChoices] = createSignal<ReadonlyMap<string, symbol>>(new Map())

export const draftChoice = (place: DraftPlace) => choices().get(keyOf(place))

export function chooseForDraft(place: DraftPlace, enabled: boolean) {
  const others = [...choices()].filter(([key]) => key !== keyOf(place))
  const chosen = enabled ? [[keyOf(place), Symbol("smart approval")] as const] : []
  setChoices(new Map([...others, ...chosen].slice(-MAX_DRAFTS)))
}

const keyOf = ({ owner, serverURL, directory, draftID = "" }: DraftPlace) =>
  JSON.stringify([owner, serverURL, directory, draftID])
