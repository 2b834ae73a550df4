// Reading a call of a product tool. A model has written its input and a service its output: neither has a sure shape.

import { isRecord, type JsonRecord, listOf, parseJson } from "#common/json.ts"
import { type NativeEffect, nativeEffectOf } from "#common/latex/native-operations.ts"
import { recordOf } from "#renderer/timeline/tool/call.ts"

export const recordsOf = (value: unknown) => listOf(value).filter(isRecord)
export const textsOf = (value: unknown) => listOf(value).filter(hasContent)

/** The first of them that is a text with content. */
export const firstText = (...values: unknown[]) => values.find(hasContent)

/** A capability's arguments stand one level down. */
export const argumentsOf = (input: JsonRecord) => (isRecord(input["parameters"]) ? input["parameters"] : input)

export interface Operation {
  /** Empty when the model gave none. */
  name: string
  /** Only LaTeX operations have one. */
  effect: NativeEffect | undefined
  args: JsonRecord
}

export const operationsOf = (input: JsonRecord): Operation[] =>
  recordsOf(input["operations"]).map((entry) => ({
    name: firstText(entry["operation"]) ?? "",
    effect: nativeEffectOf(entry["operation"]),
    args: recordOf(entry["arguments"])
  }))

/** A read that shows the user a place. */
export const navigates = ({ name }: Operation) => name === "goto_latex_input" || name === "locate_latex_pdf"

export type OperationsKind = NativeEffect | "search" | "other"

/** What all the operations of a LaTeX call have in common. */
export function latexKindOf(operations: readonly Operation[]): OperationsKind {
  const effect = operations[0]?.effect
  if (!effect || operations.some((operation) => operation.effect !== effect)) return "other"
  return operations.every(({ name }) => name === "find_latex_text") ? "search" : effect
}

/** An output that is no JSON stays text. */
export const parseOutput = (output: string) => parseJson(output) ?? output

/** A service that refuses still answers, so that the model reads the reason: the call itself ends as completed. */
export function isRefusal(output: unknown) {
  const { ok, imported, error } = recordOf(output)
  return ok === false || imported === false || Boolean(error)
}

export function progressOf(metadata: JsonRecord) {
  const { steps, taskID } = recordOf(metadata["quorvel_progress"])
  return { steps: textsOf(steps), taskID: firstText(taskID) }
}

const hasContent = (value: unknown): value is string => typeof value === "string" && value.trim() !== ""
