// Switching smart approval on and off for a session, and remembering it for a draft that has none yet.

import { createSignal } from "solid-js"
import type { QuorvelApi } from "#common/bridge.ts"
import { sendEvent } from "#renderer/platform/event/window.ts"
import { failed } from "#renderer/platform/failed.ts"

export type ApprovalBridge = Pick<QuorvelApi["approval"], "state" | "setMode">

interface ApprovalSession {
  serverURL: string
  sessionID: string
  directory: string
}

/** Nothing when the desktop has not done it. Smart approval is off then. */
export async function setApprovalMode(bridge: ApprovalBridge, session: ApprovalSession, enabled: boolean) {
  const announce = (enabled: boolean) => sendEvent("quorvel:approval-mode", { ...session, enabled })
  // Asked first, so that the desktop knows of the mode before it gets the requests that the announcement hands over.
  const answer = bridge.setMode(session.sessionID, session.directory, enabled)
  announce(enabled)
  const state = await answer.catch(failed("change the approval mode"))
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

/** The drafts that have it on, for as long as the page lives. Each time that one is switched on is another choice. */
const [choices, setChoices] = createSignal<ReadonlyMap<string, symbol>>(new Map())

export const draftChoice = (place: DraftPlace) => choices().get(keyOf(place))

export function chooseForDraft(place: DraftPlace, enabled: boolean) {
  const others = [...choices()].filter(([key]) => key !== keyOf(place))
  const chosen = enabled ? [[keyOf(place), Symbol("smart approval")] as const] : []
  setChoices(new Map([...others, ...chosen].slice(-MAX_DRAFTS)))
}

const keyOf = ({ owner, serverURL, directory, draftID = "" }: DraftPlace) =>
  JSON.stringify([owner, serverURL, directory, draftID])
