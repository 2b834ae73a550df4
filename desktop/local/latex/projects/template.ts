// The main file of a new project.

import type { LatexEngine } from "#common/latex/engine.ts"

const NAMED_SIGNS: Record<string, string> = {
  "\\": "\\textbackslash{}",
  "~": "\\textasciitilde{}",
  "^": "\\textasciicircum{}"
}

export function firstDocument(title: string, engine: LatexEngine) {
  const isPlain = engine === "pdflatex"
  // The plain class has no Chinese, and pdfLaTeX stops at a character that it has no glyph for.
  const heading = isPlain && /[^ -~]/.test(title) ? "Untitled" : escaped(title)
  return String.raw`\documentclass{${isPlain ? "article" : "ctexart"}}
\usepackage{amsmath}
\usepackage{graphicx}

\title{${heading}}
\author{}
\date{\today}

\begin{document}
\maketitle

\section{${isPlain ? "Introduction" : "引言"}}

\end{document}
`
}

const escaped = (text: string) =>
  text.replace(/[\s\p{Cc}]+/gu, " ").replace(/[\\~^#$%&_{}]/g, (sign) => NAMED_SIGNS[sign] ?? `\\${sign}`)
