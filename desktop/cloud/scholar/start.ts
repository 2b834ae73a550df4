// A chat with one simulated scholar, and a roundtable of several. All that can be refused is refused before it is paid.

import * as z from "zod/mini"
import { recordOf, textOf } from "#desktop/cloud/answer.ts"
import { type CallOptions, ecosystem } from "#desktop/cloud/capability/call.ts"
import { checked } from "#desktop/cloud/check.ts"
import { type ScholarReport, scholarRun } from "#desktop/cloud/scholar/run.ts"
import type { Cloud } from "#desktop/cloud/settings.ts"

const scholarID = z.guid()
/**
 * Needs at least one character that isn't white space, and passes the text on untrimmed.
 */
const prose = (most: number) => z.string().check(z.regex(/\S/, "不能为空"), z.maxLength(most))

export const scholarChatSchema = z.strictObject({
  scholar_id: scholarID,
  prompt: prose(20_000),
  conversation_id: z.optional(z.guid())
})

export const scholarRoundtableSchema = z.strictObject({
  scholar_ids: z.array(scholarID).check(z.minLength(1), z.maxLength(100)),
  topic: prose(4000),
  rounds: z.int().check(z.minimum(1), z.maximum(100)),
  style: prose(100),
  conversation_id: z.optional(z.guid())
})

export async function scholarChat(
  cloud: Cloud,
  input: z.input<typeof scholarChatSchema>,
  report: ScholarReport,
  options?: CallOptions
) {
  const { scholar_id, prompt, conversation_id } = parse(scholarChatSchema, input)
  options?.signal?.throwIfAborted()
  const answer = recordOf(await ecosystem(cloud, "scholar.profile", { scholar_id }, options))
  const profile = recordOf(answer["data"] ?? answer)
  // The id that the service returns takes precedence over the requested one. With `||`, an empty
  // id falls back too, and the result is validated again before use.
  const id = parse(scholarID, profile["scholar_id"] || scholar_id)
  const details = recordOf(profile["scholar_profile"])
  // The details are spread last, so their `current_institution` wins over the one in the profile.
  const [name, institution] = [textOf(details["name"]), { ...profile, ...details }["current_institution"]]
  if (!name?.trim()) throw new Error("学者身份信息不完整，已停止对话")
  const payload = {
    query: prompt,
    collection_ids: [],
    page_context: "scholar",
    scholar_id: id,
    scholar_name: name,
    scholar_institution: textOf(institution) ?? ""
  }
  const run = { kind: "chat", scholars: [id], prompt, conversation: conversation_id } as const
  return scholarRun(cloud, { ...run, path: "/agent/os-search/react", payload }, report, options)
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
  const { max_participants: most, max_rounds: longest, styles } = config
  // Both limits must be whole numbers and the list must contain exactly this style, or the checks
  // below would mean nothing. A limit sent as the text "8" is refused too.
  if (!Number.isInteger(most) || !Number.isInteger(longest) || !Array.isArray(styles) || !styles.includes(style))
    throw new Error("圆桌配置暂时无法核验，已停止付费启动")
  // The schema's 100 is just an outer bound. If the service reports 6 participants, 7 ids pass the
  // schema but stop here, before the first participant lookup.
  if (scholar_ids.length > Number(most) || rounds > Number(longest))
    throw new Error("人数或轮数超过原产品上限，请缩小讨论规模")

  const scholars: string[] = []
  // The lookups run one after another, so `scholars` keeps the requested order and the first
  // ineligible scholar ends them.
  for (const scholar_id of scholar_ids) {
    const participant = recordOf(await ecosystem(cloud, "scholar.participant", { scholar_id }, options))
    if (participant["eligible"] !== true)
      throw new Error("选定学者暂时不能参与圆桌，请核对 scholar.participant 后调整人选")
    scholars.push(parse(scholarID, participant["scholar_id"]))
  }
  // Two different requested ids can resolve to one scholar. Two entries then give a set of size 1,
  // and 1 < 2 throws.
  if (new Set(scholars).size < scholars.length) throw new Error("不同主页编号指向同一位学者，请去重后再启动圆桌")
  // The resolved ids must follow the spread, or the requested ones would be sent.
  const payload = { ...discussion, scholar_ids: scholars }
  const run = { kind: "roundtable", scholars, prompt: topic, conversation: conversation_id } as const
  return scholarRun(cloud, { ...run, path: "/agent/scholar-roundtable/stream", payload }, report, options)
}

const parse = <Schema extends z.ZodMiniType>(schema: Schema, value: unknown) =>
  checked(schema, value, "学者请求参数无效")
