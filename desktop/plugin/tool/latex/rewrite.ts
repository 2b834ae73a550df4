// Turns the new text that the agent has written for a file into proposed edits. The file itself is not replaced.

import { diffArrays } from "diff"
import { type JsonRecord, recordOf } from "#common/json.ts"
import { changesOfDelta, smallestChange, type TextChange } from "#common/latex/change.ts"
import { codePointCount, offsetByCodePoints } from "#common/latex/place.ts"
import { toolFailure } from "#common/tool/tool-failure.ts"
import { MAX_OPERATIONS, type NativeOperation } from "#desktop/cloud/latex/native-schema.ts"
import { rememberProposal } from "#desktop/plugin/tool/latex/decisions.ts"
import type { ToolScope } from "#desktop/plugin/tool/tool.ts"

const DIFF_TIMEOUT_MS = 3000
/** Splits at line ends too, so that the last sentence of a paragraph can be removed alone. */
const SENTENCES = /(?<=\n|[。！？；]|[.!?] )/

/** Proposes the edits. The parameters are those of the capability "latex.write". */
export async function proposeText(parameters: JsonRecord, scope: ToolScope) {
  const { client, requestID, options } = scope
  const projectID = String(parameters["project_id"])
  const path = String(parameters["path"])
  const { version, content } = recordOf(await client.latexRead(projectID, path, options))
  if (typeof content !== "string") throw toolFailure("binary", `不是文本文件：${path}`)
  if (typeof version !== "number" || version !== parameters["expected_version"])
    throw toolFailure("changed", `${path} 已被修改，请重新读取后再试`)
  const operations = editsBetween({ path, expected_version: version }, content, String(parameters["content"]))
  if (operations.length === 0)
    return { ok: true, pending: false, path, message: "内容与原文相同，没有需要修改的地方。" }
  const request = { request_id: requestID, operations, active_path: path }
  const receipt = await client.latexNativeExecute(projectID, request, options)
  const message = "文件还没有改变：不同之处已列为修改建议，等用户在编辑器中接受或拒绝。不要重复提交。"
  if (receipt["pending"] !== true) return receipt
  await rememberProposal(scope, projectID, receipt)
  return { ...receipt, applied: false, message }
}

/** Returns the edits that turn the stored text into the written one when all are accepted. */
export function editsBetween(
  file: { path: string; expected_version: number },
  stored: string,
  written: string
): NativeOperation[] {
  // Models always write "\n", even if the file uses "\r\n".
  const text = stored.includes("\r\n") ? written.replace(/\r?\n/g, "\r\n") : written
  return mergeClosestChanges(stored, changedSentences(stored, text)).map(({ from, to, insert }) => {
    const isAtLineStart = from === 0 || stored[from - 1] === "\n"
    if (from === to && isAtLineStart && (insert.endsWith("\n") || stored === "")) {
      const after_line = stored.slice(0, from).split("\n").length - 1
      return { operation: "insert_latex_text", arguments: { ...file, after_line, text: insert } }
    }
    // Only whole lines can be inserted. Any other insertion replaces the character beside it.
    const [start, end] =
      from < to
        ? [from, to]
        : isAtLineStart
          ? [from, offsetByCodePoints(stored, to, 1)]
          : [offsetByCodePoints(stored, from, -1), to]
    const offset = codePointCount(stored.slice(0, start))
    const old_text = stored.slice(start, end)
    const new_text = stored.slice(start, from) + insert + stored.slice(to, end)
    const range = { start: offset, end: offset + codePointCount(old_text) }
    return { operation: "replace_latex_range", arguments: { ...file, ...range, old_text, new_text } }
  })
}

function changedSentences(before: string, after: string) {
  const [old, wanted] = [before, after].map((text) => text.split(SENTENCES).filter(Boolean)) as [string[], string[]]
  const steps = diffArrays(old, wanted, { timeout: DIFF_TIMEOUT_MS })
  if (!steps) return [smallestChange(before, after)].filter((change) => change !== undefined)
  return changesOfDelta(
    steps.map(({ added, removed, value }) => {
      const text = value.join("")
      if (added) return { insert: text }
      return removed ? { delete: text.length } : { retain: text.length }
    })
  )
}

/** Merges the closest changes until they fit into one request. */
function mergeClosestChanges(text: string, changes: TextChange[]) {
  while (changes.length > MAX_OPERATIONS) {
    const gaps = changes.slice(1).map(({ from }, index) => from - changes[index]!.to)
    const nearest = gaps.indexOf(Math.min(...gaps))
    const [left, right] = changes.slice(nearest, nearest + 2) as [TextChange, TextChange]
    const insert = left.insert + text.slice(left.to, right.from) + right.insert
    changes.splice(nearest, 2, { from: left.from, to: right.to, insert })
  }
  return changes
}
