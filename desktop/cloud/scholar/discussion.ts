// Runs a chat with one simulated scholar, or a roundtable of several. A discussion costs money, so all input is checked
// first, and it is never started again after a failure.

import * as z from "zod/mini"
import { optionalText, recordOf, textOf } from "#common/json.ts"
import { type CallOptions, ecosystem } from "#desktop/cloud/capability/call.ts"
import { QuorvelError } from "#desktop/cloud/error.ts"
import { parseInput } from "#desktop/cloud/parse-input.ts"
import { serverEvents } from "#desktop/cloud/request/events.ts"
import { discardBody } from "#desktop/cloud/request/stream.ts"
import { createConversation, type Discussion, ensureDiscussionScope } from "#desktop/cloud/scholar/conversation.ts"
import { EVENT_STREAM_HEADERS, postWithSession } from "#desktop/cloud/scholar/post.ts"
import { parseEventData } from "#desktop/cloud/scholar/question.ts"
import { applyEvent, createRunState, type ScholarEvent, type ScholarRunState } from "#desktop/cloud/scholar/state.ts"
import { currentSession } from "#desktop/cloud/session/saved.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

const scholarID = z.guid()
/**
 * The pattern asks for one character that isn't whitespace, and the schema trims nothing: " a "
 * passes unchanged, while "   " is refused.
 */
const textSchema = (maxLength: number) => z.string().check(z.regex(/\S/, "不能为空"), z.maxLength(maxLength))

export const scholarChatSchema = z.strictObject({
  scholar_id: scholarID,
  prompt: textSchema(20_000),
  conversation_id: z.optional(z.guid())
})

/**
 * These bounds are only the outer ones. `scholarRoundtable` compares the numbers again with the
 * limits that the cloud's configuration gives. Unknown keys are refused, which matters because the
 * parsed input is spread into the payload.
 */
export const scholarRoundtableSchema = z.strictObject({
  scholar_ids: z.array(scholarID).check(z.minLength(1), z.maxLength(100)),
  topic: textSchema(4000),
  rounds: z.int().check(z.minimum(1), z.maximum(100)),
  style: textSchema(100),
  conversation_id: z.optional(z.guid())
})

type ScholarReport = (event: ScholarEvent, state: ScholarRunState) => void

/**
 * `scholars` binds the conversation, while `payload` is what the agent receives. Nothing compares
 * the two, so a caller must put the same ids in both.
 */
interface ScholarRun extends Discussion {
  prompt: string
  /** The conversation's id from an earlier run. */
  conversation?: string | undefined
  path: string
  payload: object
}

const TIMEOUT_MS = 20 * 60_000
const UNCONFIRMED = "学者请求未获得完整确认，请核对原会话和账单，不自动重开付费讨论"

export async function scholarChat(
  cloud: Cloud,
  input: z.input<typeof scholarChatSchema>,
  report: ScholarReport,
  options?: CallOptions
) {
  const { scholar_id, prompt, conversation_id } = parse(scholarChatSchema, input)
  options?.signal?.throwIfAborted()
  const answer = recordOf(await ecosystem(cloud, "scholar.profile", { scholar_id }, options))
  // The profile may be wrapped in `data` or be the answer itself.
  const profile = recordOf(answer["data"] ?? answer)
  // With `||`, an empty id also falls back to the requested one. The result is parsed again,
  // because an id from the answer hasn't been checked yet.
  const id = parse(scholarID, profile["scholar_id"] || scholar_id)
  const details = recordOf(profile["scholar_profile"])
  const name = optionalText(details["name"])
  // The nested record wins, because it is spread last: "A" in the profile and "B" in its details
  // give "B".
  const institution = { ...profile, ...details }["current_institution"]
  if (!name?.trim()) throw new Error("学者身份信息不完整，已停止对话")
  const payload = {
    query: prompt,
    collection_ids: [],
    page_context: "scholar",
    scholar_id: id,
    scholar_name: name,
    scholar_institution: textOf(institution)
  }
  // The conversation is bound to the id from the profile. If two ids lead to the same profile, a
  // chat begun with one can therefore be continued with the other.
  const run = { kind: "chat", scholars: [id], prompt, conversation: conversation_id } as const
  return runDiscussion(cloud, { ...run, path: "/agent/os-search/react", payload }, report, options)
}

export async function scholarRoundtable(
  cloud: Cloud,
  input: z.input<typeof scholarRoundtableSchema>,
  report: ScholarReport,
  options?: CallOptions
) {
  const { conversation_id, ...discussion } = parse(scholarRoundtableSchema, input)
  const { scholar_ids, topic, rounds, style } = discussion
  options?.signal?.throwIfAborted()
  const config = recordOf(await ecosystem(cloud, "scholar.roundtable_config", {}, options))
  const { max_participants: maxParticipants, max_rounds: maxRounds, styles } = config
  // The configuration is untyped, so a missing or odd value stops the run here instead of lifting
  // a limit. `Number.isInteger` doesn't narrow the type, hence the conversions below.
  if (
    !Number.isInteger(maxParticipants) ||
    !Number.isInteger(maxRounds) ||
    !Array.isArray(styles) ||
    !styles.includes(style)
  )
    throw new Error("圆桌配置暂时无法核验，已停止付费启动")
  if (scholar_ids.length > Number(maxParticipants) || rounds > Number(maxRounds))
    throw new Error("人数或轮数超过原产品上限，请缩小讨论规模")

  const scholars: string[] = []
  // The scholars are looked up one after another, and the first who isn't eligible ends the run.
  // Anything but `true` counts as not eligible, even a text such as "yes".
  for (const scholar_id of scholar_ids) {
    const participant = recordOf(await ecosystem(cloud, "scholar.participant", { scholar_id }, options))
    if (participant["eligible"] !== true)
      throw new Error("选定学者暂时不能参与圆桌，请核对 scholar.participant 后调整人选")
    scholars.push(parse(scholarID, participant["scholar_id"]))
  }
  // Ids that differ in the input may resolve to one scholar: two ids that both become A leave a
  // set of 1, which is less than 2. An id that was given twice is caught here too.
  if (new Set(scholars).size < scholars.length) throw new Error("不同主页编号指向同一位学者，请去重后再启动圆桌")
  // The resolved ids must come after the spread, or the given ones would be sent.
  const payload = { ...discussion, scholar_ids: scholars }
  const run = { kind: "roundtable", scholars, prompt: topic, conversation: conversation_id } as const
  return runDiscussion(cloud, { ...run, path: "/agent/scholar-roundtable/stream", payload }, report, options)
}

const parse = <Schema extends z.ZodMiniType>(schema: Schema, value: unknown) =>
  parseInput(schema, value, "学者请求参数无效")

/** Throws only before anything was sent. Later failures are returned as the state, and also reported as events. */
async function runDiscussion(cloud: Cloud, run: ScholarRun, report: ScholarReport, options: CallOptions = {}) {
  const { signal, userID } = options
  // The session is read once and then used for the conversation, its scope and the request, so
  // that all three belong to one account.
  const session = await currentSession(cloud, signal)
  if (userID !== undefined && userID !== session.userID)
    throw new QuorvelError("account-changed", "账号已切换，讨论未提交")
  const id = run.conversation ?? (await createConversation(cloud, session, run.prompt, { signal }))
  // This has to finish before the request to the agent. If the scholars or the account don't
  // match, it rejects, and no discussion is started.
  await ensureDiscussionScope(cloud, session, run, { id, isNew: !run.conversation }, signal)

  let state = createRunState(id)
  // Keeps the text that has arrived and adds the notice. The state is replaced and not modified,
  // so a state that was reported earlier stays as it was.
  const fail = (status: ScholarRunState["status"], notice: string) => {
    state = { ...state, status, notices: [...state.notices, notice] }
    report({ event: "error", data: notice }, state)
    return state
  }
  // The caller learns the conversation's id before the agent is asked, and can find the
  // conversation again even if no answer comes.
  report({ event: "admitted", data: { conversation_id: id } }, state)
  try {
    const payload = { ...run.payload, conversation_id: id }
    const call = { payload, headers: EVENT_STREAM_HEADERS, signal, timeoutMs: TIMEOUT_MS }
    const response = await postWithSession(cloud, session, cloud.backend + run.path, call)
    if (!response.ok) {
      discardBody(response)
      // Returning skips the `catch` below, so the notice names the refusal and not an unconfirmed
      // outcome.
      return fail("failed", refusalOf(response.status))
    }
    if (!response.body) throw new Error("The answer is empty")
    for await (const event of serverEvents(response.body, { signal })) {
      // The event is applied before it is reported, so the report gets a state that includes it.
      state = applyEvent(state, event)
      report({ event: event.name, data: parseEventData(event.data) }, state)
      if (event.name === "done") return state
    }
    // Reached when the body ends without "done". The `catch` below then treats it like a broken
    // connection. An exception from `report` inside the loop ends there as well.
    throw new Error("The stream has ended without saying how")
  } catch (error) {
    console.warn("A discussion with scholars was cut off", error)
    // The answer for one account must not be shown to the next.
    if (error instanceof QuorvelError && error.code === "account-changed") state = createRunState(id)
    // A failure that the stream itself has announced stays "failed". Otherwise the outcome is
    // unknown, hence "interrupted".
    return fail(state.status === "failed" ? "failed" : "interrupted", UNCONFIRMED)
  }
}

const refusalOf = (status: number) =>
  status === 401
    ? "登录已失效，请重新登录；未自动重试"
    : `学者请求被拒绝（HTTP ${status}），请核对额度、权限及原会话；未自动重试`
