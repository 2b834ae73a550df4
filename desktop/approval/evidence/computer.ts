// Reads what an application on the desktop shows, with the same program that the agent uses to control it.

import { execFile } from "node:child_process"
import { promisify } from "node:util"
import { isRecord, optionalText, parseJson } from "#common/json.ts"
import type { StoredMessage } from "#common/records/message.ts"
import type { ToolOperation } from "#desktop/approval/evidence/evidence.ts"
import { actionOf, approvalSensitiveAction, COMPUTER_USE } from "#desktop/approval/rule/interaction.ts"
import { recordsOf } from "#desktop/cloud/answer.ts"
import type { ApprovalSurface, SurfaceTarget } from "#desktop/workbench/injected/research/contract.ts"

/**
 * Applies to the state that the agent saw as well as to the current one, so both are cut at the
 * same place before they are compared.
 */
const MAX_TEXT_LENGTH = 6000
const MAX_LABEL_LENGTH = 300
const TIMEOUT_MS = 8000
const MAX_OUTPUT_BYTES = 8 * 1024 * 1024
const TREE_LIMITS = { text_limit: 4000, max_tree_nodes: 200, max_tree_depth: 12 }

/**
 * The dot doesn't match a line break, so both words must be on one line, as in "dialog Enter
 * password".
 */
const SENSITIVE_DIALOG = /dialog.*(password|payment|verification|登录|支付|验证码)/i

/**
 * Returns the application's last state that the agent saw before this call. Most of the program's tools return that
 * state.
 */
export function latestComputerObservation(messages: readonly StoredMessage[], app: unknown, startedAt: number) {
  const states = messages
    .flatMap(({ parts }) => parts)
    .flatMap((part) => {
      if (part.type !== "tool" || !part.tool.startsWith(COMPUTER_USE) || part.state.status !== "completed") return []
      const { input, output, time } = part.state
      // Any output of `get_app_state` counts unless it is empty. Other tools may return something
      // else, so theirs must begin with the lines for application and window.
      const isState = part.tool === `${COMPUTER_USE}get_app_state` ? output !== "" : /^App=.+\nWindow: /.test(output)
      // A call that ended after this one started can't have informed it, so its output is left
      // out.
      return isState && input["app"] === app && time.end <= startedAt ? [{ output, end: time.end }] : []
    })
  // The state that ended last wins, whatever the order of the messages: ends of 10, 30 and 20 give
  // the one of 30.
  const latest = states.reduce<(typeof states)[number] | undefined>(
    (best, each) => (best && best.end >= each.end ? best : each),
    undefined
  )
  return latest?.output.slice(0, MAX_TEXT_LENGTH)
}

/**
 * Returns the program's path if the agent server runs it exactly as the app has configured it. A changed entry could
 * run anything.
 */
export function bundledComputerUsePath(entry: unknown, program = process.env["QUORVEL_COMPUTER_USE_PATH"]) {
  if (!program || !isRecord(entry)) return undefined
  // A missing `enabled` counts as switched on, and a missing `environment` as empty.
  const { enabled = true, type, command, cwd, environment = {} } = entry
  const isOwn = Array.isArray(command) && command.length === 2 && command[0] === program && command[1] === "mcp"
  // Variables or another working directory could change what the same command does.
  const isPlain = isRecord(environment) && Object.keys(environment).length === 0 && !cwd
  return enabled !== false && type === "local" && isOwn && isPlain ? program : undefined
}

/**
 * Describes what the call would act on. Undefined means that this can't be established, as for
 * typed text or a click by coordinates.
 */
export async function readComputerApproval(
  program: string,
  operation: ToolOperation
): Promise<ApprovalSurface | undefined> {
  const { input, observation = "" } = operation
  const action = actionOf(operation)
  if (action === "list_apps")
    return {
      kind: "computer",
      identity: "running-apps",
      title: "Running applications",
      text: "Read-only application inventory"
    }
  const { app, element_index: index } = input
  // The name becomes part of the reviewed description. A line break could fake further lines, and
  // a wildcard could stand for several applications.
  if (typeof app !== "string" || !app.trim() || app.length > 160 || /[\r\n*?]/.test(app)) return undefined
  const surface = { kind: "computer", title: app } as const
  if (action === "get_app_state")
    return { ...surface, identity: app, text: "Read-only state of the user-requested application" }
  if (action !== "click" && action !== "set_value" && action !== "scroll") return undefined
  // Allows forms such as "12", "e12" and "1.2.3". The index becomes part of a regular expression,
  // so no other special characters may get through.
  if (typeof index !== "string" || !/^[a-z]?\d+(\.\d+)*$/i.test(index)) return undefined

  // If the agent never saw the element, this is undefined, and the program isn't started at all.
  const seenLines = identifyingLines(observation, index)
  const text = seenLines && (await readState(program, app))
  const currentLines = text && identifyingLines(text, index)
  // The interface has changed since the agent has read it.
  if (!currentLines || seenLines.join("\n") !== currentLines.join("\n")) return undefined
  const [_app, _window, element] = currentLines
  const target = targetOf(element)
  // The label alone isn't enough: a harmless button is risky too while a login or payment dialog
  // is visible anywhere in the state.
  const risky = approvalSensitiveAction(target.label) || SENSITIVE_DIALOG.test(text)
  // The identity contains the lines themselves, so it changes with the window title or the
  // element's text.
  return { ...surface, identity: JSON.stringify([app, index, ...currentLines]), text, target, risky }
}

/** Returns the lines that describe the application, its window and the element. */
function identifyingLines(text: string, index: string) {
  // Without the escape, the dot in "1.2" would match any character, and "132" would pass as the
  // same element.
  const number = index.replaceAll(".", "\\.")
  // The number may stand in brackets or be followed by one mark, as in "[2] button" or "2.
  // button". After it comes a space, a tab or the end of the line, so 1 doesn't match "12 button".
  const [app, window, element] = [
    /^App=.*/m,
    /^Window:.*/m,
    new RegExp(`^[ \\t]*(${number}|\\[${number}\\])[.:)]?([ \\t].*)?$`, "m")
  ].map((line) => line.exec(text)?.[0].trim())
  return app && window && element ? ([app, window, element] as const) : undefined
}

async function readState(program: string, app: string) {
  const args = ["call", "get_app_state", "--args", JSON.stringify({ app, ...TREE_LIMITS })]
  // Without the accessibility bridge, Linux applications don't expose their interface.
  const env = { ...process.env, ...(process.platform === "linux" && { NO_AT_BRIDGE: "0" }) }
  const options = { timeout: TIMEOUT_MS, maxBuffer: MAX_OUTPUT_BYTES, windowsHide: true, env }
  // A timeout, too much output or a failed start all end as undefined, and the request is then not
  // approved on the strength of this state.
  const output = await promisify(execFile)(program, args, options).catch(() => undefined)
  const state = output && parseJson(output.stdout)
  if (!isRecord(state) || state["isError"] === true || !Array.isArray(state["content"])) return undefined
  const texts = recordsOf(state["content"]).flatMap(({ type, text }) =>
    type === "text" ? (optionalText(text) ?? []) : []
  )
  return texts.join("\n").slice(0, MAX_TEXT_LENGTH)
}

function targetOf(line: string): SurfaceTarget {
  const label = line.slice(0, MAX_LABEL_LENGTH)
  // Search is tested first, so a "search text field" becomes a searchbox and not a textbox.
  // `\btext\b` matches only the whole word, not "context".
  const search = /search.?(box|field)|搜索|检索/i.test(label)
  const isInput = /text.?field|\btext\b|entry|editable|输入框/i.test(label)
  return {
    label,
    role: search ? "searchbox" : isInput ? "textbox" : "control",
    search,
    type: /password|密码/i.test(label) ? "password" : undefined
  }
}
