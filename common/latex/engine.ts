// The LaTeX engines, and the question with which the agent lets the user choose one.

interface Engine {
  label: string
  /** The program that the local compiler runs. */
  program: string
  /** When to choose this engine. Engines without this text are not offered to the user. */
  use?: string
}

/**
 * Each offered engine needs a text `quorvel.latex.engineUse…` in every language. The type check reports missing ones.
 */
export const LATEX_ENGINES = {
  xelatex: { label: "XeLaTeX", program: "xelatex", use: "适合中文论文，可使用系统字体" },
  pdflatex: { label: "pdfLaTeX", program: "pdflatex", use: "适合英文论文和多数期刊模板" },
  /**
   * A driver that repeats runs of TeX, and doesn't determine an engine. The local compiler repeats runs itself, with
   * XeLaTeX.
   */
  latexmk: { label: "latexmk", program: "xelatex" }
} as const satisfies Record<string, Engine>

export type LatexEngine = keyof typeof LATEX_ENGINES
export type OfferedEngine = {
  [Id in LatexEngine]: (typeof LATEX_ENGINES)[Id] extends { use: string } ? Id : never
}[LatexEngine]

export const LATEX_ENGINE_IDS = Object.keys(LATEX_ENGINES) as LatexEngine[]
export const OFFERED_ENGINES = LATEX_ENGINE_IDS.filter((id): id is OfferedEngine => "use" in LATEX_ENGINES[id])

/** The pages recognise the question by its header and its options. */
export const LATEX_ENGINE_QUESTION = {
  header: "LaTeX 编译引擎",
  question: "新项目使用哪个编译引擎？",
  options: OFFERED_ENGINES.map((id) => ({ label: LATEX_ENGINES[id].label, description: LATEX_ENGINES[id].use })),
  custom: false
}
