// The question by which the agent asks for a new project's compiler. The pages know it by its header and its labels.

export const LATEX_ENGINE_HEADER = "LaTeX 编译引擎"

export const ENGINE_LABELS = { xelatex: "XeLaTeX", pdflatex: "pdfLaTeX" } as const
