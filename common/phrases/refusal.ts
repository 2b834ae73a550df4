// Reads why a provider has refused a request. The server decides by it whether to ask again, and the pages what to say.

import { isRecord, listOf, optionalText, parseJson, recordOf, textOf } from "#common/json.ts"

interface Refusal {
  readonly message: string
  readonly responseBody?: string | undefined
}

/** Whether the response is a web page, such as the error page of a gateway or the sign-in page of a network. */
export const isWebPage = (responseBody = "") => /^\s*<(!doctype|!--|html|head|body)/i.test(responseBody)

/** Parses the body of a response. Google puts its errors into a list. */
function bodyOf(responseBody: unknown): unknown {
  const body = typeof responseBody === "string" ? parseJson(responseBody) : responseBody
  return Array.isArray(body) ? body[0] : body
}

/** Returns what the provider says for people to read, which may stand in various fields, or undefined. */
export function explanationIn(responseBody: unknown): string | undefined {
  const body = bodyOf(responseBody)
  // Some gateways encode the body twice.
  if (typeof body === "string") return (explanationIn(body) ?? body) || undefined
  const { error, message, Message, detail } = recordOf(body)
  const { message: errorMessage, metadata } = recordOf(error)
  const explanation = [errorMessage, error, message, Message, detail].map(optionalText).find(Boolean)
  // OpenRouter says only "Provider returned error", and quotes the answer of the provider behind it.
  const quotedAnswer = textOf(recordOf(metadata)["raw"])
  if (quotedAnswer === "" || isWebPage(quotedAnswer)) return explanation ?? invalidFields(detail)
  const reason = explanationIn(quotedAnswer) ?? quotedAnswer
  return explanation?.includes(reason) ? explanation : [explanation, reason].filter(Boolean).join(": ")
}

/** Servers written with FastAPI list the fields that they refuse, each with its value, which may be the whole prompt. */
const invalidFields = (detail: unknown) =>
  listOf(detail)
    .map((field) => [listOf(recordOf(field)["loc"]).join("."), recordOf(field)["msg"]].filter(Boolean).join(": "))
    .join("\n") || undefined

/**
 * Returns the provider's message and codes, each on a line. Leaves out web pages, whose words are meant for people with
 * a browser, and whatever else a response holds, because some servers repeat the whole request in it.
 */
export function refusalText({ message, responseBody = "" }: Refusal): string {
  if (isWebPage(responseBody)) return message
  const body = bodyOf(responseBody)
  // A long body is stored without its end, and then it can't be parsed.
  if (!isRecord(body)) return /^\s*[[{]/.test(responseBody) ? message : `${message}\n${responseBody}`
  const { error, message: detail, type, code, status, details } = isRecord(body["error"]) ? body["error"] : body
  const words = [message, error, detail, type, code, status, ...exceededQuotas(details)].map(optionalText)
  return [...new Set(words.filter(Boolean))].join("\n")
}

/** Only these ids of Google say whether a limit is one per minute or per day. */
const exceededQuotas = (details: unknown) =>
  listOf(details)
    .flatMap((detail) => listOf(recordOf(detail)["violations"]))
    .map((violation) => recordOf(violation)["quotaId"])

/** A limit of requests at once or per minute also has a "额度", but is free again after a moment. */
const usedUpAccount =
  /insufficient.?(user.?)?(quota|balance|credits)|exceeded_current_quota|quota is not enough|(credit|account) balance is (too low|insufficient)|arrearage|in arrears|overdue (balance|payment)|free (tier|quota) .{0,40}exhausted|quota for free trial|TokenStatusExhausted|set inference limit|budget has been exceeded!|usage limit reached for \d+ hour|monthly limit exhausted|specified api usage limits|(package|subscription) has expired|小时 ?的使用上限|欠费|欠費|预扣费额度失败|(?<!并发|分钟)(余额|餘額|额度|額度)(已经?|已經)?(不足|用[完尽盡光]|耗[尽盡])/i
/** A limit per day, or of zero for models that aren't free. Some are renewed little by little, within minutes. */
const usedUpDay =
  /PerDay|free-models-per-day|limit per day'|daily request limit reached|free_tier\w+, limit: 0(?![.\d])|\b[RT]PD\b(?!.{0,160}again in (\dm)?[\d.]+m?s\b)|[今每][日天][\p{L}\d]{0,16}上限(?! ?[\d:：])/iu
/** Alibaba Cloud gives its limit of tokens per minute the code of a used-up account. */
const minuteQuota = /error-code#token-limit|(?<!free )allocated quota exceeded/i

/** Whether the user's balance or quota is used up. Providers report it like a rate limit, a wrong key or an outage. */
export const isAccountUsedUp = (text: string) =>
  (usedUpAccount.test(text) || usedUpDay.test(text)) && !minuteQuota.test(text)

/** Between "model" and "not found" stands at most its name, or the sentence may be about something else. */
const missingModel =
  /(model|deployment).?not.?(found|exist|open)|\bmodels?\b\W{0,3}(or endpoint |with \w+ )?(?!(is|was)\b)[\w./:@-]+\W? (is |was |does |could )?not (be )?(found|exist)|(unknown|invalid|no such|not found the|not activated the) model(?! (output|response))|^model: \S+$|model disabled|no available channel|^no (endpoints (found|available matching)|allowed providers) |模型不存在|无可用渠道/im

/** Whether the provider doesn't have the model. Some report it like a wrong address. */
export const lacksModel = (text: string) => missingModel.test(text)

/** Whether the provider refuses the user's region, and not one of its own data centres. */
export const isRegionRefused = (text: string) =>
  /unsupported_country|unsupported countries|country, region, or territory not supported|user location is not supported|not available in your (country|region)/i.test(
    text
  )
