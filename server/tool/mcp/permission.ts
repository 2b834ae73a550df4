// The permission request for a call of an MCP server's tool.

import { isRecord } from "#common/json.ts"
import type { PermissionRequest, PermissionRuleset } from "#common/records/permission.ts"
import { evaluate } from "#server/config/permission/rule.ts"
import { hasNonAscii } from "#server/mcp/key.ts"

const computerUse = "open-computer-use_"

const labels = new Map([
  ["list_apps", "列出桌面应用"],
  ["get_app_state", "读取应用界面"],
  ["click", "点击应用界面"],
  ["type_text", "在应用中输入文本"],
  ["press_key", "向应用发送按键"],
  ["scroll", "滚动应用界面"],
  ["screenshot", "截取应用画面"]
])

/**
 * The name under which permission rules judge a tool. Keys replace Chinese letters by a digest, but users write rules
 * like "知网_*". The name that the later rule matches wins. If one rule matches both, the readable name is used.
 */
export function permissionNameOf(key: string, originalKey: string, rules: PermissionRuleset) {
  const placeOfRule = (name: string) => rules.lastIndexOf(evaluate(name, "*", rules))
  const lead = placeOfRule(originalKey) - placeOfRule(key)
  return lead > 0 || (lead === 0 && hasNonAscii(originalKey)) ? originalKey : key
}

/** Tools that control the desktop need permission for each operation on each application. */
export function mcpToolPermission(
  key: string,
  args: unknown
): Pick<PermissionRequest, "permission" | "patterns" | "always" | "metadata"> {
  if (!key.startsWith(computerUse)) return { permission: key, metadata: { tool: key }, patterns: ["*"], always: ["*"] }
  const operation = key.slice(computerUse.length)
  const target = applicationOf(args)
  const patterns = [`${labels.get(operation) ?? `桌面操作：${operation}`} · ${target}`]
  return { permission: key, metadata: { tool: key, target }, patterns, always: patterns }
}

/** Removes wildcards from the name, which the model chooses, so that "always" allows this application only. */
function applicationOf(args: unknown) {
  const names = isRecord(args) ? [args["app"], args["app_name"], args["appName"]] : []
  const name = names.find((name): name is string => typeof name === "string" && name.trim() !== "")
  return name?.slice(0, 160).replace(/[\r\n*?[\]{}]/g, " ") ?? "桌面应用"
}
