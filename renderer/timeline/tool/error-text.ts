// Errors of tool calls are written for the model, most of them in English. The user gets a text for the reason, and the
// original below.

import type { ToolState } from "#common/records/message.ts"
import { isToolFailureReason, type ToolFailureReason } from "#common/tool/tool-failure.ts"
import type { Translator } from "#renderer/kit/language/texts.ts"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"

/**
 * Both fields come from the error variant of the union, so a change to that variant shows up here
 * as a type error.
 */
export type FailedState = Pick<Extract<ToolState, { readonly status: "error" }>, "error" | "reason">

/**
 * The message loses its prefix and is translated once, and that text serves both as `fullText` and
 * as `body`. "Error: The user dismissed it" without a stored reason gives "dismissed": `body` is
 * empty, while `fullText` still holds the message.
 */
export function describeToolError({ t }: Translator, failed: FailedState) {
  const reason = failureReasonOf(failed)
  const fullText = translateMessage(t, withoutPrefix(failed.error))
  return { fullText, reason: t(`ui.toolErrorCard.${reason}`), body: WITHOUT_DETAILS.has(reason) ? "" : fullText }
}

/**
 * "corrected" isn't in the set, so a rejection that came with feedback still shows its message.
 */
const WITHOUT_DETAILS: ReadonlySet<ToolFailureReason> = new Set(["aborted", "rejected", "dismissed"])

/**
 * A stored reason wins if it is a known one. A missing or unknown one is worked out from the
 * untranslated message, because the patterns match the original wording.
 */
export const failureReasonOf = ({ reason, error }: FailedState): ToolFailureReason =>
  isToolFailureReason(reason) ? reason : reasonOfMessage(withoutPrefix(error))

/**
 * Most patterns are anchored at the start, so with its prefix "Error: File not found" would end as
 * "failed" instead of "notFound".
 */
const withoutPrefix = (error: string) => error.replace(/^Error:\s*/, "").trim()

/** Only for calls that were stored without a reason. Don't add patterns: new errors say their reason. */
const reasonOfMessage = (message: string) => OLD_MESSAGES.find(([pattern]) => pattern.test(message))?.[1] ?? "failed"

/**
 * The first match wins, so narrow patterns must stay above wide ones: a rejection with feedback
 * before a plain one, and a scan or a password before the general "can't be read".
 */
const OLD_MESSAGES: readonly (readonly [pattern: RegExp, reason: ToolFailureReason])[] = [
  [/^Tool execution aborted/, "aborted"],
  [/^The user rejected .* with the following feedback/, "corrected"],
  [/^The user rejected/, "rejected"],
  [/^The user dismissed/, "dismissed"],
  [/^The user has specified a rule|a rule of the user forbids/, "forbidden"],
  [/^The \S+ tool was called with invalid arguments|^工具参数不符合要求/, "invalid"],
  [/^(\w+ )?File not found|^There is no folder|: there is no such file/, "notFound"],
  [/^Could not find oldString|^Failed to find (context|expected lines)/, "noMatch"],
  [/^Found multiple matches/, "ambiguous"],
  [/was changed (by somebody else|in the meantime)|was moved or renamed meanwhile/, "changed"],
  [/^Cannot read binary file/, "binary"],
  [/^The text of .* can't be read\. It is a scan/s, "scan"],
  [/^The text of .* can't be read\. It has a password/s, "locked"],
  [/^The text of .* can't be read/s, "unreadable"],
  [/^The disk .*is full|: (ENOSPC|EDQUOT)\b/, "diskFull"],
  [/^\w+: FileSystem\..*: (EROFS|EACCES|EPERM)\b/, "noAccess"],
  [/^Response too large|is too large to be shown/, "tooLarge"],
  [/^Request timed out/, "timeout"],
  [/^Request failed/, "request"],
  [/is not set up: /, "notSetUp"],
  [/^Skill ".*" not found/, "noSkill"],
  [/^Unknown agent type/, "noAgent"]
]
