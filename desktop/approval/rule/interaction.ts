// The rules for actions in the research browser and in other applications.

import type { JsonRecord } from "#common/json.ts"
import { messageText } from "#common/native/message-text.ts"
import { isWebAddress } from "#common/network/web-address.ts"
import type { ApprovalEvidence, ToolOperation } from "#desktop/approval/evidence/evidence.ts"
import type { SurfaceTarget } from "#desktop/workbench/injected/research/contract.ts"

export const COMPUTER_USE = "open-computer-use_"

const READ_ONLY_ACTIONS = "snapshot inspect screenshot downloads wait_verification get_app_state list_apps".split(" ")
const INPUT_ROLES = "textbox searchbox combobox text search textarea select".split(" ")

/** A longer address or input could send text of the project to a website. */
const MAX_SENT_LENGTH = 300
const ADDRESS_WORDS = /logout|delete|remove|purchase|checkout|payment|authorize|oauth|token|password|captcha|verify/i

/** Words on a button, link or dialog that announce more than reading. */
const SENSITIVE_ENGLISH =
  /\b(delete|remove|erase|send|submit|purchase|pay|checkout|transfer|publish|upload|install|sudo|permission|password|credential|captcha|verification|sign.?in|log.?in)\b/i
const SENSITIVE_CHINESE =
  /删除|移除|清空|发送|提交|购买|付款|支付|转账|发布|上传|授权|密码|登录|验证码|人机验证|安全验证|安装/

/** Returns why the user has to decide, or undefined if the model may do it. */
export function approvalInteraction({ request, operation, surface }: ApprovalEvidence) {
  if (operation?.tool === request.action) {
    if (operation.tool === `${COMPUTER_USE}click` && !operation.input["element_index"])
      return messageText("approval.coordinates")
    if (/_(type_text|press_key)$/.test(operation.tool)) return messageText("approval.keys")
  }
  if (!operation || operation.tool !== request.action || !surface || surface.risky)
    return messageText("approval.unseen")
  const action = actionOf(operation)
  if (typeof action !== "string") return messageText("approval.unknownAction")

  const { kind, target } = surface
  if (READ_ONLY_ACTIONS.includes(action)) return undefined
  if ((action === "scroll" || action === "move") && (kind === "browser" || target)) return undefined
  if (action === "open" || action === "download") return addressFault(operation.input["url"])
  if (!target) return messageText("approval.noTarget")
  return targetFault(target) ?? (action === "click" ? undefined : inputFault(action, target, operation.input))
}

export const actionOf = ({ tool, input }: ToolOperation) =>
  tool.startsWith(COMPUTER_USE) ? tool.slice(COMPUTER_USE.length) : input["action"]

function addressFault(address: unknown) {
  const url = typeof address === "string" ? URL.parse(address) : null
  if (!url) return messageText("approval.badAddress")
  if (!isWebAddress(url.href) || url.username || url.password || isSensitiveAddress(url))
    return messageText("approval.sensitiveAddress")
  if (!isPublicName(url.hostname)) return messageText("approval.internalAddress")
  return decodeAddress(url.href).length > MAX_SENT_LENGTH ? messageText("approval.longAddress") : undefined
}

function targetFault({ label, href, search }: SurfaceTarget) {
  const link = href ? URL.parse(href) : undefined
  if (link === null || (link && !isWebAddress(link.href))) return messageText("approval.oddLink")
  const text = `${label} ${href ?? ""}`
  const isSensitive = approvalSensitiveAction(search ? text.replace(/\bsubmit\b|提交/gi, "") : text)
  // A click on a link opens its address, so that is checked too.
  if (isSensitive || (link && isSensitiveAddress(link))) return messageText("approval.sensitiveTarget")
  return link && !isPublicName(link.hostname) ? messageText("approval.internalLink") : undefined
}

function inputFault(action: string, { label, role, type, search }: SurfaceTarget, input: JsonRecord) {
  if (action !== "fill" && action !== "select" && action !== "set_value") return messageText("approval.gesture")
  if (type === "password" || type === "file" || !INPUT_ROLES.includes(role)) return messageText("approval.oddField")
  if (approvalSensitiveAction(label)) return messageText("approval.sensitiveField")
  // Each program reads another one of these two fields.
  const texts = [input["text"], input["value"]].map((text) => String(text ?? ""))
  // The research browser presses Enter if the text ends with a line break.
  if (texts.some((text) => /[\r\n]$/.test(text)) && !search) return messageText("approval.enter")
  return texts.some(({ length }) => length > MAX_SENT_LENGTH) ? messageText("approval.longText") : undefined
}

/**
 * Decodes the address first, since websites read "%6cogout" as "logout". The hash is included, because many websites
 * use it for their own addresses.
 */
const isSensitiveAddress = ({ pathname, search, hash }: URL) =>
  ADDRESS_WORDS.test((pathname + search + hash).replace(/%[2-7][\da-f]/gi, decodeURIComponent))

/** Returns false for this computer and for devices in the local network. */
const isPublicName = (host: string) => /\.(?!(local(host|domain)?|internal|lan)\.?$)[^.\d][^.]*\.?$/.test(host)

/** Decodes an address, so that a Chinese character counts as one and not as nine. */
function decodeAddress(address: string) {
  try {
    return decodeURIComponent(address)
  } catch {
    return address
  }
}

export const approvalSensitiveAction = (text: string) => SENSITIVE_ENGLISH.test(text) || SENSITIVE_CHINESE.test(text)
