import { getFilename } from "#renderer/kit/path.ts"

/** Only for extensions whose name isn't just the extension in capitals. */
const LANGUAGE_NAMES = new Map(
  Object.entries({
    bib: "BibTeX",
    cls: "LaTeX",
    cpp: "C++",
    cs: "C#",
    do: "Stata",
    f90: "Fortran",
    go: "Go",
    ipynb: "Jupyter",
    java: "Java",
    jl: "Julia",
    js: "JavaScript",
    markdown: "Markdown",
    md: "Markdown",
    py: "Python",
    qmd: "Quarto",
    rmd: "R Markdown",
    rs: "Rust",
    sh: "Shell",
    sps: "SPSS",
    sty: "LaTeX",
    tex: "LaTeX",
    ts: "TypeScript",
    typ: "Typst",
    yml: "YAML"
  })
)

/** Returns the short file type for an attachment's card. */
export function typeLabel(filename: string, mime: string, fallback: string) {
  if (mime === "application/pdf") return "PDF"
  const extension = /.\.([^.]+)$/.exec(getFilename(filename))?.[1]?.toLowerCase()
  return extension ? (LANGUAGE_NAMES.get(extension) ?? extension.toUpperCase()) : fallback
}
