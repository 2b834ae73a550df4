// What the user has chosen for one question, and the answer that this makes.

import type { QuestionInfo } from "#common/question.ts"

export interface Choice {
  /** The selected labels, in the order of selection. */
  picked: string[]
  /** The custom answer. Kept even if it isn't selected. */
  custom: string
  customOn: boolean
}

export const emptyChoice = (): Choice => ({ picked: [], custom: "", customOn: false })

export function answerOf({ picked, custom, customOn }: Choice) {
  const own = customOn ? custom.trim() : ""
  return own && !picked.some((label) => label.trim() === own) ? [...picked, own] : [...picked]
}

export function pick(choice: Choice, question: QuestionInfo, label: string) {
  if (!question.multiple) return void Object.assign(choice, { picked: [label], customOn: false })
  const others = choice.picked.filter((other) => other !== label)
  choice.picked = others.length < choice.picked.length ? others : [...others, label]
}

export function pickCustom(choice: Choice, question: QuestionInfo) {
  choice.customOn = true
  if (!question.multiple) choice.picked = []
}

/** A question without custom answers needs a selection, because the server would take an empty answer as a yes. */
export const isMissing = (choice: Choice, question: QuestionInfo) =>
  question.custom === false && answerOf(choice).length === 0
