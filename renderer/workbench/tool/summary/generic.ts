// Summarises answers of unknown structure.

import { type JsonRecord, listOf, recordOf } from "#common/json.ts"
import { payloadOf } from "#renderer/documents/created.ts"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { localize, rowOf, shorten } from "#renderer/workbench/tool/label.ts"
import { imageBillingReceipt, imageBillingText } from "#renderer/workbench/tool/summary/image-billing.ts"
import { FIELD_LABELS, TRUNCATED } from "#renderer/workbench/tool/summary/labels.ts"
import { formatValue, itemName } from "#renderer/workbench/tool/summary/value.ts"

const MAX_FIELDS = 8
const MAX_ITEMS = 12

/** The fields in which an answer may have its rows. */
const LIST_FIELDS = [
  "items",
  "results",
  "data",
  "projects",
  "documents",
  "files",
  "operations",
  "batches",
  "errors",
  "issues"
]

/** The field that represents a whole nested record. */
const MAIN_FIELDS = { billing_estimate: "spendable_coins", usage: "charged_coins" }

export function summarizeGeneric(output: unknown, locale: string): ToolSummary {
  if (typeof output === "string") return { fields: [], items: [], note: shorten(output, 400) || undefined }
  const record = Array.isArray(output) ? { items: output } : payloadOf(output)
  const listName = LIST_FIELDS.find((name) => Array.isArray(record[name]))
  const note = record["truncated"] ? localize(TRUNCATED, locale) : undefined
  if (!listName) return { fields: fieldsOf(record, locale), items: [], note }

  const { total, ...others } = record
  const rows = listOf(record[listName])
  // The number of errors would look like a number of results in the card's title.
  const isResult = listName !== "errors" && listName !== "issues"
  return {
    fields: fieldsOf(others, locale),
    items: rows.slice(0, MAX_ITEMS).map((row, index) => itemName(row, index, locale)),
    total: !isResult ? undefined : typeof total === "number" && total >= rows.length ? total : rows.length,
    note
  }
}

/** Skips fields without a label: ids, URLs and flags don't concern the user. */
function fieldsOf(record: JsonRecord, locale: string) {
  const billing = imageBillingReceipt(record) && {
    label: localize(["Billing", "费用", "費用"], locale),
    value: imageBillingText(record, locale)
  }
  const fields = Object.entries(record).flatMap(([key, content]) => {
    const mainField = rowOf(MAIN_FIELDS, key)
    const name = mainField ?? key
    const label = rowOf(FIELD_LABELS, name)
    const value = label && formatValue(name, mainField ? recordOf(content)[mainField] : content, locale)
    // An export has its file name in two fields.
    const isRepeated = name === "path" && content === record["destination"]
    return label && value && !isRepeated ? { label: localize(label, locale), value } : []
  })
  return [...(billing ? [billing] : []), ...fields].slice(0, MAX_FIELDS)
}
