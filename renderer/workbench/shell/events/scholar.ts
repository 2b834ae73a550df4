// Opens the scholars' pages, and sends the user's messages to a running roundtable.

import type { InterjectionAnswer } from "#common/bridge/views.ts"
import { validProductPath } from "#common/product.ts"
import { createFreshness } from "#renderer/kit/freshness.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { snapshot } from "#renderer/kit/state.ts"
import type { ConversationRecord, ConversationRecorder } from "#renderer/platform/event/session.ts"
import type { ScholarOpenEvent } from "#renderer/platform/event/tool.ts"
import { answerRequests, listenTo } from "#renderer/platform/event/window.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"
import type { ShellBridge } from "#renderer/workbench/shell/bridge.ts"
import { accountKey } from "#renderer/workbench/shell/state/account.ts"
import {
  isDismissed,
  isForVisibleConversation,
  revealPatch,
  type ShellStore
} from "#renderer/workbench/shell/state/shell-state.ts"

/**
 * Each report has two effects: it always updates the roundtable's state, but it opens the page at
 * most once per call.
 */
export function routeScholarPages({ state, setState }: ShellStore, native: ShellBridge | undefined) {
  /** A tool call reports its page again with every message, but must open it only once. */
  const openedPages = new Set<string>()
  /** Returns whether this is the page's first report. */
  function recordReport({ operationID }: ScholarOpenEvent, path: string) {
    // Without an id, repeated reports can't be told apart, so each counts as the first.
    if (operationID === undefined) return true
    // The path is part of the key, so one call can still open a second page.
    const page = `${operationID} ${path}`
    const isNew = !openedPages.has(page)
    openedPages.add(page)
    return isNew
  }

  function followRoundtable({ preview, sessionID = "", topic = "" }: ScholarOpenEvent, path: string) {
    if (!preview) return
    const conversationID = typeof preview["conversation_id"] === "string" ? preview["conversation_id"] : ""
    // The comparison runs before the new id is stored, so it sees the previous roundtable. A
    // different one clears the draft and its status; a repeated report keeps both.
    setState({
      scholarConversationID: conversationID,
      scholarSessionID: sessionID,
      scholarRunning: preview["status"] === "running" && Boolean(preview["run_id"]),
      ...(conversationID !== state.scholarConversationID && { scholarInterjection: "", scholarInterjectionStatus: "" })
    })
    // `topic` and `path` come last and replace fields of the same name in the preview.
    void native
      ?.scholarPreview?.({ ...snapshot(preview), topic, path })
      .catch(logFailure("show the roundtable's state"))
  }

  listenTo("quorvel:scholar-open", (event) => {
    const { id, path } = event.location
    if (id !== "chat" || !path || !isForVisibleConversation(state, event) || !validProductPath(id, path)) return
    // Has to come before the early returns, because repeated reports are how the shell learns that
    // the roundtable has ended.
    followRoundtable(event, path)
    // Recorded before the check for a dismissed call, so a page that was dismissed at its first
    // report isn't opened by a later one.
    const isFirstReport = recordReport(event, path)
    if (!isFirstReport || isDismissed(state, event)) return
    // The page is already visible, so its panel state is left alone.
    if (state.panel === "question" && state.scholarPath === path) return
    setState({
      ...revealPatch(state.panel !== "question"),
      panel: "question",
      panelDetail: null,
      panelOperationID: event.operationID ?? null,
      scholarPath: path
    })
  })
}

/**
 * Messages arrive in two ways, from the conversation's message box and from the panel's own field,
 * and both end in `interject`. A handler that returns `undefined` doesn't take the message.
 */
export function registerInterjections(
  { state, setState }: ShellStore,
  native: ShellBridge | undefined,
  t: Translator["t"]
) {
  const send = native?.scholarInterject
  if (!send) return
  // A status belongs to one roundtable and account; after a change of either, a late one is
  // dropped.
  const freshness = createFreshness({ scope: () => state.scholarConversationID, account: () => accountKey(state) })
  let recorder: ConversationRecorder | undefined

  const interject = async (text: string, record: ConversationRecord) => {
    if (state.scholarSending) throw new Error(t("quorvel.interjection.busy"))
    // Read before the first wait: while the note is being written, another roundtable could take
    // its place in the state.
    const conversationID = state.scholarConversationID
    const isFresh = freshness.capture()
    // Set before anything is awaited, so a second message in the meantime is refused. `finally`
    // resets it after failures too, or the roundtable would accept nothing more.
    setState({ scholarSending: true, scholarInterjectionStatus: "" })
    await sendScholarInterjection({
      t,
      text,
      record,
      // Runs once per message, so each one gets its own id.
      send: () => send(conversationID, text, crypto.randomUUID()),
      showStatus: (scholarInterjectionStatus) => isFresh() && setState({ scholarInterjectionStatus })
    }).finally(() => setState({ scholarSending: false }))
    return true
  }

  listenTo("quorvel:conversation-recorder", (offered) => (recorder = offered))
  // When conversations change, the new recorder may be offered before the old one is removed. Only
  // the current one may be cleared.
  listenTo("quorvel:conversation-recorder-remove", (removed) => removed === recorder && (recorder = undefined))

  answerRequests("quorvel:conversation-input", ({ input }) => {
    // In any other conversation, or after the roundtable has ended, the message isn't an
    // interjection.
    if (!state.account || !state.scholarRunning || input.sessionID !== state.scholarSessionID) return undefined
    if (input.hasAttachments) return Promise.reject(new Error(t("quorvel.interjection.textOnly")))
    return interject(input.text, input.record)
  })

  answerRequests("quorvel:scholar-interject", ({ text }) => {
    if (!state.scholarRunning) return undefined
    // The note belongs in the conversation that began the roundtable. Without a recorder the
    // message is rejected as well, before anything is sent.
    if (recorder?.sessionID !== state.scholarSessionID)
      return Promise.reject(new Error(t("quorvel.interjection.elsewhere")))
    return interject(text, recorder.create(text))
  })
}

/**
 * Compared with `length`, which counts UTF-16 units of the untrimmed text, so many emoji count
 * twice. The message texts state the limit separately.
 */
const MAX_LENGTH = 2000

/**
 * Sends a message to a running roundtable, and notes its status in the conversation. Rejects only if the roundtable
 * certainly hasn't got it, so that the text stays where it was typed. Never retries: the message may have arrived
 * although the answer was lost.
 */
async function sendScholarInterjection(options: {
  t: Translator["t"]
  text: string
  record: ConversationRecord
  send: () => Promise<InterjectionAnswer>
  showStatus: (text: string) => void
}) {
  const { t, text, record } = options
  if (!text.trim() || text.length > MAX_LENGTH) throw new Error(t("quorvel.interjection.length"))
  // Awaited first: if the note can't be written, the message isn't sent.
  await record(t("quorvel.interjection.note", { status: t("quorvel.interjection.sending") }))

  const answer = await options.send().catch(logFailure("send an interjection"))
  // The order matters, since `accepted` wins over `queued`. An answer of accepted false and queued
  // true gives "queued"; a failed request gives "unconfirmed". Each outcome is also the end of a
  // text key.
  const outcome = !answer ? "unconfirmed" : answer.accepted ? "accepted" : answer.queued ? "queued" : "refused"
  const status = t(`quorvel.interjection.${outcome}`)
  options.showStatus(status)

  // The message is already out, so a failed note only changes the status and doesn't reject.
  await record(t("quorvel.interjection.note", { status })).catch((error: unknown) => {
    logFailure("update the note of an interjection")(error)
    options.showStatus(t("quorvel.interjection.unrecorded", { status }))
  })
  // Comes last, so that status and note already show the refusal. "unconfirmed" doesn't throw,
  // because a message sent again could arrive twice.
  if (outcome === "refused") throw new Error(status)
}
