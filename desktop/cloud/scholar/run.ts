// Runs one discussion with scholars, which is paid for and therefore never begun a second time.

import type { ScholarRunState } from "#common/cloud/scholar.ts"
import type { CallOptions } from "#desktop/cloud/capability/call.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { serverEvents } from "#desktop/cloud/request/events.ts"
import { discard } from "#desktop/cloud/request/stream.ts"
import { admitDiscussion, createConversation, type Discussion } from "#desktop/cloud/scholar/conversation.ts"
import { ask, EVENT_STREAM } from "#desktop/cloud/scholar/exchange.ts"
import { parseEventData } from "#desktop/cloud/scholar/question.ts"
import { advance, newDiscussion, type ScholarEvent } from "#desktop/cloud/scholar/state.ts"
import { snapshot } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

export type ScholarReport = (event: ScholarEvent, state: ScholarRunState) => void

/**
 * Besides the scholars and the text, a run names the agent's route and the fields for it.
 * `scholarRun` adds the conversation's id to those fields itself.
 */
interface ScholarRun extends Discussion {
  prompt: string
  /** As an earlier run answered it. */
  conversation?: string | undefined
  path: string
  payload: object
}

/**
 * 1,200,000 ms, passed along with the request.
 */
const TIMEOUT_MS = 20 * 60_000
const UNCONFIRMED = "学者请求未获得完整确认，请核对原会话和账单，不自动重开付费讨论"

/** Fails only as long as nothing was asked. After that every outcome is a state, and every failure also an event. */
export async function scholarRun(cloud: Cloud, run: ScholarRun, report: ScholarReport, options: CallOptions = {}) {
  const { signal, userID } = options
  const session = await snapshot(cloud, signal)
  // An absent `userID` means that the caller accepts whichever account is signed in. Otherwise a
  // mismatch throws before a conversation is created.
  if (userID !== undefined && userID !== session.userID)
    throw new QuorvelError("account-changed", "账号已切换，讨论未提交")
  const id = run.conversation ?? (await createConversation(cloud, session, run.prompt, { signal }))
  // `isNew` follows from whether the caller gave an id. A rejection here leaves `scholarRun` as an
  // exception, because the `try` begins later.
  await admitDiscussion(cloud, session, run, { id, isNew: !run.conversation }, signal)

  let state = newDiscussion(id)
  // Builds the final state from the latest one, so partial text survives a failure. The reported
  // state and the returned one are the same object.
  const fail = (status: ScholarRunState["status"], notice: string) => {
    state = { ...state, status, notices: [...state.notices, notice] }
    report({ event: "error", data: notice }, state)
    return state
  }
  report({ event: "admitted", data: { conversation_id: id } }, state)
  try {
    // The id comes last, so it replaces a `conversation_id` that `run.payload` may contain.
    const payload = { ...run.payload, conversation_id: id }
    const call = { payload, headers: EVENT_STREAM, signal, timeoutMs: TIMEOUT_MS }
    const response = await ask(cloud, session, cloud.backend + run.path, call)
    if (!response.ok) {
      discard(response)
      return fail("failed", refusalOf(response.status))
    }
    if (!response.body) throw new Error("The answer is empty")
    for await (const event of serverEvents(response.body, { signal })) {
      state = advance(state, event)
      report({ event: event.name, data: parseEventData(event.data) }, state)
      // Only this event ends a run normally. Without it, the end of the body leads to the
      // exception below.
      if (event.name === "done") return state
    }
    throw new Error("The stream has ended without saying how")
  } catch (error) {
    // Stopping through `signal`, a timeout and a broken stream can all end here, and none of them
    // leads to a second request.
    console.warn("A discussion with scholars was cut off", error)
    // What was obtained for one account is not handed to the next.
    if (error instanceof QuorvelError && error.code === "account-changed") state = newDiscussion(id)
    // Uses the status from before the cut: after an event that set "failed" it stays so, and any
    // other becomes "interrupted".
    return fail(state.status === "failed" ? "failed" : "interrupted", UNCONFIRMED)
  }
}

const refusalOf = (status: number) =>
  status === 401
    ? "登录已失效，请重新登录；未自动重试"
    : `学者请求被拒绝（HTTP ${status}），请核对额度、权限及原会话；未自动重试`
