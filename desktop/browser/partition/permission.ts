// The permissions of web pages in the research browser.

import type { Session, WebContents } from "electron"
import { RESEARCH_SITES } from "#common/research-sites.ts"
import { write } from "#desktop/shell/log/log.ts"

const ALLOWED = ["clipboard-sanitized-write", "fullscreen"]
/** The clipboard may contain a password, so a page can read it only for this long after an input by the user. */
const RECENT_INPUT_MS = 5000
const MAX_DENIALS = 8

const lastInputAt = new WeakMap<WebContents, number>()
const usedByAgentUntil = new WeakMap<WebContents, number>()

/** Whether the agent is using the page, or has used it within the last second. */
export const isUsedByAgent = (page: WebContents) => Date.now() <= (usedByAgentUntil.get(page) ?? 0)

/** Whether an input event is a click, a tap or a key press, and not only a movement of the mouse. */
export const isPress = (type: string) => /^(keyDown|rawKeyDown|mouseDown|gestureTap)$/.test(type)

export function followInput(page: WebContents) {
  page.on("input-event", (_event, { type }) => {
    if (!isUsedByAgent(page) && isPress(type)) lastInputAt.set(page, Date.now())
  })
}

export const hasUserInputSince = (page: WebContents, time: number) => (lastInputAt.get(page) ?? 0) > time

/** Runs an input of the agent, which must not count as an input by the user. */
export async function withAgentInput<Value>(page: WebContents, work: () => Promise<Value>) {
  usedByAgentUntil.set(page, Infinity)
  try {
    return await work()
  } finally {
    // The page may get the input events later than this function gets the result.
    usedByAgentUntil.set(page, Date.now() + 1000)
  }
}

export function guardPermissions(partition: Session) {
  let denials = 0

  function decide(page: WebContents | null, permission: string, phase: "request" | "check") {
    const hasRecentInput = page !== null && Date.now() - (lastInputAt.get(page) ?? 0) < RECENT_INPUT_MS
    if (ALLOWED.includes(permission) || (permission === "clipboard-read" && hasRecentInput)) return true
    const host = URL.parse(page?.getURL() ?? "")?.hostname
    if (host?.endsWith(`.${RESEARCH_SITES.cnki.domains[0]}`) && denials++ < MAX_DENIALS)
      write("research-browser", "permission denied", { permission, phase }, "warn")
    return false
  }

  partition.setPermissionRequestHandler((page, permission, answer) => answer(decide(page, permission, "request")))
  partition.setPermissionCheckHandler((page, permission) => decide(page, permission, "check"))
}
