/*
 * Picks the summarizer for a tool by its name. All of them take the parsed output and the locale
 * and return the same kind of summary, so the caller needn't know which one ran. A tool without an
 * entry falls back to `summarizeGeneric`, which some of the special ones also build on.
 */
import type { ToolSummary } from "#renderer/platform/event/tool.ts"
import { rowOf } from "#renderer/workbench/tool/label.ts"
import { summarizeGeneric } from "#renderer/workbench/tool/summary/generic.ts"
import { summarizeImport } from "#renderer/workbench/tool/summary/import.ts"
import { summarizeLatexNative } from "#renderer/workbench/tool/summary/latex.ts"
import { summarizePapers } from "#renderer/workbench/tool/summary/papers.ts"
import { summarizeTalk } from "#renderer/workbench/tool/summary/scholar.ts"
import {
  summarizeLambrekCreate,
  summarizeWordCreate,
  summarizeWordNative
} from "#renderer/workbench/tool/summary/writing.ts"

/**
 * The keys are full tool names, with the prefix.
 */
const SUMMARIZERS = {
  quorvel_latex_edit: summarizeLatexNative,
  quorvel_latex_import: summarizeImport,
  quorvel_papers: summarizePapers,
  quorvel_scholar_chat: summarizeTalk,
  quorvel_scholar_roundtable: summarizeTalk,
  quorvel_lambrek_create: summarizeLambrekCreate,
  quorvel_word_create: summarizeWordCreate,
  quorvel_word_edit: summarizeWordNative,
  quorvel_writing_import: summarizeImport
}

/** Returns the main facts of a finished call. `output` must be parsed already. */
export const summarizeTool = (tool: string, output: unknown, locale: string): ToolSummary =>
  (rowOf(SUMMARIZERS, tool) ?? summarizeGeneric)(output, locale)
