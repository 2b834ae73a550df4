// Summarises calls that read a LaTeX project or propose edits to it.

import { type JsonRecord, listOf, recordOf, textOf } from "#common/json.ts"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { firstText, isRefusal, recordsOf, textsOf } from "#renderer/workbench/tool/call.ts"
import { type Label, type Labels, localize, rowOf, shorten } from "#renderer/workbench/tool/label.ts"
import { FIELD_LABELS, INCOMPLETE, TRUNCATED } from "#renderer/workbench/tool/summary/labels.ts"

/** What one part of the answer contributes to the summary. */
interface Finding {
  /**
   * Values may be labels or finished text. `summarizeLatexNative` localizes them at the end, so
   * most helpers need no locale.
   */
  fields?: [label: Label, value: Label | string][]
  items?: string[]
  /**
   * Several findings can have a note, but the summary shows the last one.
   */
  note?: Label | string | undefined
}

const MAX_ITEMS = 12
/**
 * The order is a priority: the first of these fields that holds an array is the one that gets
 * counted and listed.
 */
const LIST_FIELDS = ["files", "edits", "entries", "inputs", "keys", "errors"]
const { status: STATUS, reason: REASON, count: COUNT } = FIELD_LABELS

const EDIT_STATES: Labels = {
  accepted: ["Accepted", "已接受", "已接受"],
  rejected: ["Rejected", "已拒绝", "已拒絕"],
  stale: ["Stale", "已失效", "已失效"],
  withdrawn: ["Withdrawn", "已撤回", "已撤回"]
}
const RESOLVED: Label = ["Resolved", "已处理", "已處理"]
const REPLAYED: Label = [
  "Original batch returned; no duplicate suggestions.",
  "已返回原批次，没有重复创建建议。",
  "已傳回原批次，沒有重複建立建議。"
]

/**
 * Collects findings from the parts of the answer, then joins their fields and items in order. A
 * refusal of the whole call is checked first and replaces everything else, so `{ ok: false,
 * pending: true }` reads as incomplete and not as suggestions made.
 */
export function summarizeLatexNative(output: unknown, locale: string): ToolSummary {
  const source = recordOf(output)
  const say = (words: Label | string) => (typeof words === "string" ? words : localize(words, locale))
  const findings = isRefusal(source) ? [summarizeRefusal(source)] : findingsOf(source, locale)
  const fields = findings.flatMap((finding) => finding.fields ?? [])
  // A successful read may yield items but no fields, for example when a result has just a `path`.
  // This gives it a status row.
  if (fields.length === 0 && source["ok"] === true) fields.push([STATUS, ["Read complete", "读取完成", "讀取完成"]])
  // `findLast` makes the order in `findingsOf` a ranking: the message, which comes last, wins over
  // a truncation note, and that one over the note of a replayed batch.
  const note = findings.findLast((finding) => finding.note)?.note
  return {
    fields: fields.map(([label, value]) => ({ label: say(label), value: shorten(say(value), 200) })),
    items: findings.flatMap((finding) => finding.items ?? []).map((item) => shorten(item, 200)),
    note: note && say(note)
  }
}

function findingsOf(source: JsonRecord, locale: string): Finding[] {
  const { withdrawn_count, results, truncated, message } = source
  return [
    summarizeBatch(source, locale),
    typeof withdrawn_count === "number" ? summarizeWithdrawal(withdrawn_count) : {},
    ...recordsOf(results).flatMap(({ operation, result }) => {
      // Each result is judged by itself, so one failed read adds its status and reason while the
      // others still show theirs.
      const row = recordOf(result)
      return isRefusal(row)
        ? summarizeRefusal(row)
        : [summarizeOperation(operation, row), truncationNote(row["truncated"])]
    }),
    truncationNote(truncated),
    // Describes what went wrong after the batch was created, while accepting it or compiling.
    { note: firstText(message) }
  ]
}

function summarizeRefusal({ message, error, details }: JsonRecord): Finding {
  // An answer without a message or error still gets a reason row, with general advice.
  const reason = firstText(message, error) ?? (["Check arguments", "请核对参数后重试", "請核對參數後重試"] as const)
  const issues = recordsOf(recordOf(details)["issues"])
  return {
    fields: [
      [STATUS, INCOMPLETE],
      [REASON, reason]
    ],
    items: issues.map((issue) => `${textOf(issue["path"])}：${textOf(issue["message"])}`)
  }
}

/**
 * `pending` has three cases. True means that suggestions were made; false together with an `edits`
 * list means that they were resolved; anything else adds nothing, as for a plain read. The first
 * case names each file once, the second lists each edit, because two edits of `a.tex` can end in
 * different states.
 */
function summarizeBatch({ pending, replayed, edits, path }: JsonRecord, locale: string): Finding {
  const rows = recordsOf(edits).filter((edit) => firstText(edit["path"]))
  if (pending === true)
    return {
      // Doesn't say that they are pending, because the card doesn't change after the user has decided.
      fields: [[STATUS, ["Suggestions made", "建议已提交", "建議已提交"]]],
      items: [...new Set(textsOf(rows.length > 0 ? rows.map((edit) => edit["path"]) : [path]))],
      note: replayed ? REPLAYED : undefined
    }
  if (pending !== false || !Array.isArray(edits)) return {}
  // An edit with no status, or with one that has no label, still counts as resolved, since the
  // batch as a whole is no longer pending.
  const stateOf = (edit: JsonRecord) => localize(rowOf(EDIT_STATES, edit["status"]) ?? RESOLVED, locale)
  return {
    fields: [[STATUS, ["Suggestions resolved", "该批建议已处理", "該批建議已處理"]]],
    items: rows.map((edit) => `${textOf(edit["path"])} · ${stateOf(edit)}`)
  }
}

function summarizeWithdrawal(count: number): Finding {
  const english = `${count} ${count === 1 ? "suggestion" : "suggestions"} withdrawn`
  return { fields: [[STATUS, [english, `已撤回 ${count} 条建议`, `已撤回 ${count} 則建議`]]] }
}

function summarizeOperation(operation: unknown, row: JsonRecord): Finding {
  if (operation === "find_latex_text") return summarizeSearch(row)
  // A result with a path is about that one file, so its lists aren't counted.
  const path = firstText(row["path"])
  if (path) return { items: [path] }
  const listName = LIST_FIELDS.find((name) => Array.isArray(row[name]))
  if (!listName) return {}
  const entries = listOf(row[listName])
  const nameOf = (entry: unknown) => {
    const { path, key, label, message } = recordOf(entry)
    return firstText(entry, path, key, label, message) ?? []
  }
  // The count covers all entries, even those that aren't listed. With the keys `["li2020", { key:
  // "wang" }, 5]` it is 3, while two names appear, because 5 yields no text.
  return { fields: [[COUNT, String(entries.length)]], items: entries.slice(0, MAX_ITEMS).flatMap(nameOf) }
}

function summarizeSearch({ matches, truncated }: JsonRecord): Finding {
  const rows = recordsOf(matches)
  const count = rows.length
  const found: Label = truncated
    ? [`${count} matches (truncated)`, `${count} 处（结果已裁剪）`, `${count} 處（結果已截短）`]
    : [`${count} ${count === 1 ? "match" : "matches"}`, `${count} 处`, `${count} 處`]
  // Gives `a.tex:3`, or `a.tex` without a line number. A match without a path is still listed, as
  // "LaTeX".
  const locationOf = ({ path, line }: JsonRecord) =>
    (firstText(path) ?? "LaTeX") + (typeof line === "number" ? `:${line}` : "")
  return { fields: [[["Matches", "命中", "命中"], found]], items: rows.slice(0, MAX_ITEMS).map(locationOf) }
}

const truncationNote = (truncated: unknown): Finding => (truncated ? { note: TRUNCATED } : {})
