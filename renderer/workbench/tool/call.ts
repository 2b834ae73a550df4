// Helpers for reading tool calls. Models write the input and services the output, so neither structure is reliable.

import { isRecord, type JsonRecord, listOf, parseJson, recordOf } from "#common/json.ts"
import { type NativeEffect, nativeEffectOf } from "#common/latex/native-operations.ts"

export const recordsOf = (value: unknown) => listOf(value).filter(isRecord)
export const textsOf = (value: unknown) => listOf(value).filter(hasContent)

/** Returns the first non-blank string. */
export const firstText = (...values: unknown[]) => values.find(hasContent)

/** The arguments of a capability are nested in `parameters`. */
export const argumentsOf = (input: JsonRecord) => (isRecord(input["parameters"]) ? input["parameters"] : input)

export interface Operation {
  /** Empty if the model has provided none. */
  name: string
  /** Only defined for LaTeX operations. */
  effect: NativeEffect | undefined
  args: JsonRecord
}

export const operationsOf = (input: JsonRecord): Operation[] =>
  recordsOf(input["operations"]).map((entry) => ({
    name: firstText(entry["operation"]) ?? "",
    effect: nativeEffectOf(entry["operation"]),
    args: recordOf(entry["arguments"])
  }))

/** Whether the operation shows a location to the user. */
export const isNavigation = ({ name }: Operation) => name === "goto_latex_input" || name === "locate_latex_pdf"

export type OperationsKind = NativeEffect | "search" | "other"

/** Returns the kind that all operations of a LaTeX call have in common, or else "other". */
export function latexKindOf(operations: readonly Operation[]): OperationsKind {
  const effect = operations[0]?.effect
  if (!effect || operations.some((operation) => operation.effect !== effect)) return "other"
  return operations.every(({ name }) => name === "find_latex_text") ? "search" : effect
}

/** Returns the parsed output, or the string itself if it isn't JSON. */
export const parseOutput = (output: string) => parseJson(output) ?? output

/** Services report a refusal as a normal answer, so that the model sees the reason. The call counts as completed. */
export function isRefusal(output: unknown) {
  const { ok, imported, error } = recordOf(output)
  return ok === false || imported === false || Boolean(error)
}

export function progressOf(metadata: JsonRecord) {
  const { steps, taskID } = recordOf(metadata["quorvel_progress"])
  return { steps: textsOf(steps), taskID: firstText(taskID) }
}

const hasContent = (value: unknown): value is string => typeof value === "string" && value.trim() !== ""
