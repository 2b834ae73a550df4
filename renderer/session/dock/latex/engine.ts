/*
 * Defines the two engines with their labels and text keys, and recognizes the agent's question
 * that offers exactly these.
 */
import { ENGINE_LABELS, LATEX_ENGINE_HEADER } from "#common/latex/engine.ts"
import type { QuestionRequest } from "#common/question.ts"

export const latexEngines = ["xelatex", "pdflatex"] as const
export type LatexEngine = (typeof latexEngines)[number]

/** The label is also the option of the agent's question, and the answer to it. */
export const ENGINES = {
  xelatex: { label: ENGINE_LABELS.xelatex, use: "quorvel.latex.engineXetex" },
  pdflatex: { label: ENGINE_LABELS.pdflatex, use: "quorvel.latex.enginePdftex" }
} as const

/**
 * The labels must match in the order of `latexEngines`, so reordering that list also changes which
 * question is recognized. No question, or several, gives false.
 */
export function isLatexEngineQuestion({ questions: [question, ...more] }: QuestionRequest) {
  if (more.length > 0 || question?.header !== LATEX_ENGINE_HEADER || question.custom !== false) return false
  return question.options.map(({ label }) => label).join() === latexEngines.map((id) => ENGINES[id].label).join()
}
