// Errors of tool calls are written for the model, most of them in English. The user gets a translated reason, and the original text
// below.

import type { Translator } from "#renderer/kit/language/texts.ts"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import { capitalize } from "#renderer/timeline/tool/call.ts"

export function describeToolError({ t }: Translator, tool: string, error: string) {
  const fullText = translateMessage(t, error.replace(/^Error:\s*/, "").trim())
  const tail = fullText.startsWith(`${tool} `) ? fullText.slice(tool.length + 1) : fullText
  const colon = tail.indexOf(": ")
  const lead = tail.slice(0, Math.max(colon, 0)).trim()
  const rest = colon === -1 ? "" : tail.slice(colon + 2).trim()
  const reasonKey = reasons.find(([pattern]) => pattern.test(tail))?.[1]
  // Shows the text before the colon below, if it is too long for the line or the translated reason doesn't contain it.
  const isLeadShown = reasonKey ? lead === "File not found" : lead.length <= MAX_LEAD_LENGTH
  const reason = reasonKey ? t(`ui.toolErrorCard.${reasonKey}`) : isLeadShown ? capitalize(lead) : ""
  const body = ERRORS_WITHOUT_DETAILS.test(fullText) ? "" : (isLeadShown && rest) || fullText
  return { fullText, reason: reason || t("ui.toolErrorCard.failed"), body }
}

const MAX_LEAD_LENGTH = 40
const ERRORS_WITHOUT_DETAILS =
  /^(Tool execution aborted|The user dismissed this question|The user rejected permission to use this specific tool call\.|工具参数不符合要求.*)$/s

const reasons = [
  [/^Tool execution aborted/, "aborted"],
  [/^The user rejected/, "rejected"],
  [/^The user dismissed/, "dismissed"],
  [/^The user has specified a rule|a rule of the user forbids/, "forbidden"],
  [/^The \S+ tool was called with invalid arguments|^工具参数不符合要求/, "invalid"],
  [/^File not found|^There is no folder|: there is no such file/, "notFound"],
  [/^Could not find oldString|^Failed to find (context|expected lines)/, "noMatch"],
  [/^Found multiple matches/, "ambiguous"],
  [/was changed (by somebody else|in the meantime)|was moved or renamed meanwhile/, "changed"],
  [/^Cannot read binary file/, "binary"],
  [/^The text of .* can't be read\. It is a scan/s, "scan"],
  [/^The text of .* can't be read\. It has a password/s, "locked"],
  [/^The text of .* can't be read/s, "unreadable"],
  [/^The disk .*is full|: (ENOSPC|EDQUOT)\b/, "diskFull"],
  [/^\w+: FileSystem\..*: (EROFS|EACCES|EPERM)\b/, "noAccess"],
  [/^\w+: FileSystem\./, "failed"],
  [/^Response too large|is too large to be shown/, "tooLarge"],
  [/^Request timed out/, "timeout"],
  [/^Request failed/, "request"],
  [/is not set up: /, "notSetUp"],
  [/^Skill ".*" not found/, "noSkill"],
  [/^Unknown agent type/, "noAgent"],
  [/^Subagent failed/, "failed"]
] as const
