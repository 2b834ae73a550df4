// Summarises imports of local files.

import { recordOf } from "#common/json.ts"
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { firstText, recordsOf } from "#renderer/workbench/tool/call.ts"
import { COMMA, type Label, localize } from "#renderer/workbench/tool/label.ts"
import { summarizeGeneric } from "#renderer/workbench/tool/summary/generic.ts"

const MISSING: Label = ["Missing files", "缺少的文件", "缺少的檔案"]

export function summarizeImport(output: unknown, locale: string): ToolSummary {
  // The note tells the model how to go on.
  const { note: _, missing_files, outside_references, ...facts } = recordOf(output)
  const summary = summarizeGeneric(facts, locale)
  const unresolved = [...recordsOf(missing_files), ...recordsOf(outside_references)]
  // The set spans both lists, so a file that is named twice appears once. Entries without a usable
  // `target` drop out through the empty array.
  const missing = [...new Set(unresolved.flatMap(({ target }) => firstText(target) ?? []))]
  if (missing.length === 0) return summary
  const value = missing.join(localize(COMMA, locale))
  // The row is added after `summarizeGeneric` has cut its fields to eight, so the missing files
  // show even when the other facts fill the limit.
  return { ...summary, fields: [...summary.fields, { label: localize(MISSING, locale), value }] }
}
