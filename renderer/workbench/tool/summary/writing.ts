// Summarises calls that create or edit a writing document.

import { type JsonRecord, recordOf } from "#common/json.ts"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { firstText, recordsOf } from "#renderer/workbench/tool/call.ts"
import { type Label, localize, shorten } from "#renderer/workbench/tool/label.ts"
import { FIELD_LABELS, INCOMPLETE } from "#renderer/workbench/tool/summary/labels.ts"

export const summarizeLambrekCreate = summarizeCreation([
  "Created in Lambrek; content not written yet",
  "已在Lambrek新建，内容尚未写入",
  "已在Lambrek新增，內容尚未寫入"
])

export const summarizeWordCreate = summarizeCreation([
  "Blank document created; body not written",
  "空白文稿已创建，正文尚未写入",
  "空白文稿已建立，內文尚未寫入"
])

export function summarizeWordNative(output: unknown, locale: string): ToolSummary {
  const row = recordOf(output)
  const { ok, message, block_ids, results, notice } = row
  return {
    fields: nonEmptyFields(locale, [
      [FIELD_LABELS.status, localize(editStatus(row), locale)],
      [FIELD_LABELS.reason, ok === false && message],
      [["Changed blocks", "修改块数", "修改區塊數"], Array.isArray(block_ids) && String(block_ids.length)]
    ]),
    items: recordsOf(results).flatMap(({ result }) => excerpts(recordOf(result))),
    note: firstText(notice)
  }
}

function summarizeCreation(createdLabel: Label) {
  return (output: unknown, locale: string): ToolSummary => {
    const { created, title, message, notice } = recordOf(output)
    const status: Label = created === true ? createdLabel : ["Creation unconfirmed", "创建结果待核对", "建立結果待核對"]
    return {
      fields: nonEmptyFields(locale, [
        [FIELD_LABELS.status, localize(status, locale)],
        [FIELD_LABELS.title, title],
        [["Details", "说明", "說明"], message]
      ]),
      items: [],
      note: firstText(notice)
    }
  }
}

const nonEmptyFields = (locale: string, fields: [Label, unknown][]) =>
  fields.flatMap(([label, given]) => {
    const value = firstText(given)
    return value ? { label: localize(label, locale), value } : []
  })

function editStatus({ ok, pending, review_state, replayed }: JsonRecord): Label {
  if (ok === false) return INCOMPLETE
  if (pending) return ["Changes saved, awaiting review", "修改已保存，等待审阅", "修改已儲存，等待審閱"]
  if (review_state === "accepted") return ["Changes accepted", "修改已接受", "修改已接受"]
  if (review_state === "rejected") return ["Changes rejected and restored", "修改已拒绝并还原", "修改已拒絕並還原"]
  return replayed ? ["Changes reviewed", "该批修订已处理", "該批修訂已處理"] : ["Confirmed", "操作已确认", "操作已確認"]
}

const LIST_FIELDS = ["blocks", "matches", "footnotes", "figures", "tables", "images"]

function excerpts(result: JsonRecord) {
  const listed = LIST_FIELDS.flatMap((name) => recordsOf(result[name]).slice(0, 10)).flatMap(
    ({ text, body_preview, caption, block_id }) => firstText(text, body_preview, caption, block_id) ?? []
  )
  const fullText = firstText(result["text"])
  return [...listed.map((text) => shorten(text, 180)), ...(fullText ? [shorten(fullText, 400)] : [])]
}
