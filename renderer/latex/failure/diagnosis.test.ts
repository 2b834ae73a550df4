import { expect, test } from "vitest"
import {
  diagnoseLatexCompile,
  explainLatexError,
  latexCompileLocations,
  latexCompileSummary
} from "#renderer/latex/failure/diagnosis.ts"

const missing = (name: string) => `File \`${name}.sty' not found`

// The excerpts are real output of XeLaTeX and pdfLaTeX.
test.for<[string, string, Record<string, string>]>([
  [
    "a message that a package continues on the next line",
    "! Fatal Package fontspec Error: The fontspec package requires either XeTeX or\n(fontspec)                      LuaTeX.",
    { engine: "requires either XeTeX or LuaTeX" }
  ],
  [
    "a name that TeX has wrapped at 79 characters",
    "! LaTeX Error: File `a-very-long-name-of-a-thesis-template-of-a-university-x.st\r\ny' not found.",
    { package: missing("a-very-long-name-of-a-thesis-template-of-a-university-x") }
  ],
  [
    "a name that TeX has wrapped at 79 bytes",
    `! LaTeX Error: File \`${"图".repeat(18)}a.pn\ng' not found.`,
    { image: `File \`${"图".repeat(18)}a.png' not found` }
  ],
  [
    "a missing chapter and a missing picture",
    "! LaTeX Error: File `章节/结果.tex' not found.\n! LaTeX Error: File `图/样地.png' not found.\n! I can't find file `附录'.",
    { image: "File `图/样地.png' not found", file: "File `章节/结果.tex' not found\nI can't find file `附录'" }
  ],
  [
    "many missing packages, one of them repeatedly",
    [..."aaabcdefg"].map(missing).join("\n"),
    { package: [..."abcde"].map(missing).join("\n") }
  ],
  [
    "Chinese under pdfLaTeX",
    "! LaTeX Error: Unicode character 中 (U+4E2D)\n               not set up for use with LaTeX.",
    { unicode: "Unicode character 中 (U+4E2D) not set up for use with LaTeX" }
  ],
  [
    "several causes, in the order of the rules",
    String.raw`LaTeX Warning: Citation ${"`"}k' on page 1 undefined on input line 3.
! LaTeX Error: \begin{itemize} on input line 3 ended by \end{center}.
! Missing $ inserted.`,
    {
      math: "Missing $ inserted",
      environment: String.raw`\begin{itemize} on input line 3 ended by \end{center}`
    }
  ],
  [
    "unknown commands in an argument, in a macro and before Chinese, but not the commands of other errors",
    String.raw`! Undefined control sequence.
<argument> a \foo 
                  b
l.3 \textbf{a \foo b}
./ch/one.tex:3: Undefined control sequence.
\x ->\inner 
            y
l.3 \textbf{a \foo b} \x
! Undefined control sequence.
l.3 \textbf{a \foo b} \x \LaTeX很好
! Package fontspec Error: The font "Nope" cannot be found.
l.2 \begin`,
    { font: 'The font "Nope" cannot be found', command: String.raw`\foo, \inner, \LaTeX很好` }
  ],
  [
    "a language that is not installed",
    "! Package babel Error: Unknown option 'ngerman'. Either you misspelled it\n(babel)                or the language definition file ngerman.ldf was not found.",
    { package: "definition file ngerman.ldf was not found" }
  ],
  [
    "an unknown command, but not the references that it leaves unresolved",
    "Citation `k' on page 1 undefined\n./a.tex:6: Undefined control sequence.\nl.6 \\foo\n",
    { command: "\\foo" }
  ],
  [
    "a missing bibliography beside another error, but not the citations without it",
    "./a.tex:6: Undefined control sequence.\nl.6 \\foo\n\nCitation `k' on page 1 undefined\nI couldn't open database file refs.bib\n",
    { bibliography: "I couldn't open database file refs.bib", command: "\\foo" }
  ],
  [
    "a missing bibliography alone",
    "Citation `k' on page 1 undefined\nERROR - Cannot find 'refs.bib'!",
    { bibliography: "Cannot find 'refs.bib'" }
  ],
  [
    "a package that needs another program, and not the files which that would have written",
    "Package: shellesc unified shell escape interface for LaTeX\n./a.tex:2: Package minted Error: You must invoke LaTeX with the -shell-escape flag.\n./a.tex:6: Package catchfile Error: File `_minted-a/default.pygstyle' not found.",
    { program: "invoke LaTeX with the -shell-escape flag\nFile `_minted-a/default.pygstyle' not found" }
  ],
  [
    "unresolved references without another error",
    "LaTeX Warning: Citation `k' on page 1 undefined on input line 3.",
    { reference: "Citation `k' on page 1 undefined" }
  ],
  ["no position", "! Undefined control sequence.", { command: "Undefined control sequence" }],
  [
    "stale auxiliary files",
    "! Undefined control sequence.\nl.4 \\abx@aux@refcontext\n",
    { auxiliary: "\\abx@ / \\blx@" }
  ],
  ["a time limit", "编译超时, timed out", { timeout: "超时\ntimed out" }],
  ["no timeout in words that only contain one", "runtime output, \\runtimeout, the time output", {}]
])("diagnoses %s", ([, log, expected]) => {
  expect(diagnoseLatexCompile(log).map(({ key, evidence }) => [key, evidence])).toEqual(Object.entries(expected))
})

test.for<[string, string?, string?]>([
  ["Undefined control sequence \\foo", "command", "\\foo"],
  ["LaTeX Error: File `图/样地.png' not found.", "image", "图/样地.png"],
  ["Unable to load picture or PDF file '图/样地.png'.", "image", "图/样地.png"],
  ['Package fontspec Error: The font "宋体" cannot be found.', "font", "宋体"],
  ["LaTeX Error: Environment figur undefined.", "undefinedEnvironment", "figur"],
  ["LaTeX Error: \\begin{itemize} ended by \\end{center}.", "environment", "\\begin{itemize}"],
  ["main.aux:4: I couldn't open database file refs.bib", "bibliography", "refs.bib"],
  ["LaTeX Error: File `../图/样地' not found.", "image", "../图/样地"],
  ["LaTeX Error: File `../章/结果.tex' not found.", "file", "../章/结果.tex"],
  ["LaTeX Error: Unicode character ， (U+FF0C)", "unicode", "，"],
  ["Missing $ inserted.", "math"],
  ["Paragraph ended before \\align was complete.", "math"],
  ["Paragraph ended before \\textbf was complete.", "brace"],
  ["Package foo Error: No such thing."]
])("explains the single error %s", ([message, key, name]) => {
  expect(explainLatexError(message)).toEqual(key && { key, name })
})

test("the summary is the service's message, or else the first error, or else the first error line of the log", () => {
  const log = "ok\n! Emergency stop.\n! Later."
  const errors = [{ file: "a.tex", line: 1, message: "Missing $" }]
  expect(latexCompileSummary(log, "编译超时。", errors)).toBe("编译超时。")
  expect(latexCompileSummary(log, "", errors)).toBe("Missing $")
  expect(latexCompileSummary(log, "", [])).toBe("Emergency stop.")
})

test("only lines in the project's own sources are listed, each once", () => {
  const files = [
    { path: "main.tex" },
    { path: "章/一.TEX" },
    { path: "main.aux" },
    { path: "d.tex", directory: true as const }
  ]
  const places = ["././main.tex:3", "main.tex:3", "main.tex:0", "章\\一.TEX:3", "main.aux:1", "d.tex:1", "x.sty:1"]
  const errors = places.map((place) => ({ file: place.slice(0, -2), line: Number(place.at(-1)), message: "" }))
  expect(latexCompileLocations(errors, files).map(({ file }) => file)).toEqual(["main.tex", "章/一.TEX"])
})
