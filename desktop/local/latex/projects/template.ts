// The content of a new project's main file.

import type { LatexEngine } from "#common/latex/engine.ts"

const NAMED_SIGNS: Record<string, string> = {
  "\\": "\\textbackslash{}",
  "~": "\\textasciitilde{}",
  "^": "\\textasciicircum{}"
}

export function firstDocument(title: string, engine: LatexEngine) {
  const isPlain = engine === "pdflatex"
  // The "article" class doesn't support Chinese: pdfLaTeX would fail at the title.
  const heading = isPlain && /[^ -~]/.test(title) ? "Untitled" : escapeTex(title)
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

const escapeTex = (text: string) =>
  text.replace(/[\s\p{Cc}]+/gu, " ").replace(/[\\~^#$%&_{}]/g, (sign) => NAMED_SIGNS[sign] ?? `\\${sign}`)
