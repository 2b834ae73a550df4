// The LaTeX engines, and the question by which the agent lets the user choose one.

interface Engine {
  label: string
  /** What the local compiler runs. */
  program: string
  /** Says when to choose it. Engines without this are not offered to the user. */
  use?: string
}

/** An engine that is offered also needs its `quorvel.latex.engineUse…` texts; the type check names missing ones. */
export const LATEX_ENGINES = {
  xelatex: { label: "XeLaTeX", program: "xelatex", use: "适合中文论文，可使用系统字体" },
  pdflatex: { label: "pdfLaTeX", program: "pdflatex", use: "适合英文论文和多数期刊模板" },
  /** A driver that repeats passes, and names no engine. The local compiler repeats passes itself, with XeLaTeX. */
  latexmk: { label: "latexmk", program: "xelatex" }
} as const satisfies Record<string, Engine>

export type LatexEngine = keyof typeof LATEX_ENGINES
export type OfferedEngine = {
  [Id in LatexEngine]: (typeof LATEX_ENGINES)[Id] extends { use: string } ? Id : never
}[LatexEngine]

export const LATEX_ENGINE_IDS = Object.keys(LATEX_ENGINES) as LatexEngine[]
export const OFFERED_ENGINES = LATEX_ENGINE_IDS.filter((id): id is OfferedEngine => "use" in LATEX_ENGINES[id])

/** The pages recognize the question by its header and its options. */
export const LATEX_ENGINE_QUESTION = {
  header: "LaTeX 编译引擎",
  question: "新项目使用哪个编译引擎？",
  options: OFFERED_ENGINES.map((id) => ({ label: LATEX_ENGINES[id].label, description: LATEX_ENGINES[id].use })),
  custom: false
}
