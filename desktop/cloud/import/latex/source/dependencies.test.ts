import { expect, onTestFinished, test, vi } from "vitest"
import { createPathIndex } from "#common/latex/path.ts"
import { compiledOutputs, latexDependencies } from "#desktop/cloud/import/latex/source/dependencies.ts"
import { scratchFolder } from "#test/scratch.ts"

const r = String.raw

function walk(main: string, others: Record<string, string> = {}) {
  const files: Record<string, string> = { "main.tex": main, ...others }
  return latexDependencies(["main.tex"], {
    find: createPathIndex(Object.keys(files)),
    read: (path) => files[path] ?? "",
    folders: []
  })
}

test.for<[string, string, Record<string, string>]>([
  ["inputs in a circle", r`\input{章/一} \input 二 `, { "章/一.tex": r`\include{main}`, "二.tex": "" }],
  ["options with brackets", r`\includegraphics*[trim={1 2},alt=[a]]{ {图.1}.png }`, { "图.1.png": "" }],
  ["lists", r`\usepackage[a]{amsmath, own}\bibliography{a, b.bib}`, { "own.sty": "", "a.bib": "", "b.bib": "" }],
  [
    "a graphics path that the class sets",
    r`\documentclass{thesis}\includegraphics{a}`,
    { "thesis.cls": r`\graphicspath{{图/}{./more/}}\input{size10.clo}\input{other}`, "more/a.jpg": "" }
  ],
  [
    "imports and what they read",
    r`\import{a/}{one}`,
    {
      "a/one.tex": r`\subimport{b/}{two}\includegraphics{p}`,
      "a/b/two.tex": r`\input{../x}`,
      "a/x.tex": "",
      "a/p.pdf": ""
    }
  ],
  [
    "themes and citation styles",
    r`\usetheme{Own}\usepackage[backend=biber,style=gb]{biblatex}`,
    { "beamerthemeOwn.sty": "", "gb.bbx": "", "gb.cbx": "" }
  ],
  ["comments", r`50\% \input{a} \\% \input{b}`, { "a.tex": "" }],
  [
    "shown code",
    r`\verb|\input{a}| \begin{lstlisting}\input{b}\end{lstlisting} \begin{mycode}\end{document}\end{mycode} \verb|%| \input{c}`,
    { "c.tex": "" }
  ],
  ["a passage switched off", `\\iffalse\n\\input{a}\n\\fi\n\\iffalse x\\else\\input{b}\\fi`, { "b.tex": "" }],
  ["macros", r`\input{\dir/a}\newcommand\p[1]{\includegraphics{#1}}\inputencoding{utf8}`, {}],
  [
    "pictures that its own macros show",
    r`\newcommand\fig[2]{\includegraphics{#1}\caption{#2}}\graphicspath{{图/}}\fig{降温 曲线}{随距离的衰减}`,
    { "图/降温 曲线.png": "" }
  ],
  [
    "pictures that its own macros show from a folder",
    r`\newcommand\fig[2]{\includegraphics[width=#2]{图/第-#1.png}}\fig{曲线}{1cm}`,
    { "图/第-曲线.png": "" }
  ],
  [
    "pictures that its own macros show from a folder with a name of its own",
    r`\newcommand\figdir{图}\newcommand\fig[2]{\includegraphics[width=#1]{\figdir/#2}}\fig{5cm}{曲线}`,
    { "图/曲线.pdf": "" }
  ],
  [
    "pictures that its own macros show from several arguments",
    r`\newcommand\figdir{图}\newcommand\fig[3][5cm]{\includegraphics[width=#1]{\figdir/#2/#3}}\fig{夜间}{曲线}`,
    { "图/夜间/曲线.pdf": "" }
  ],
  [
    "fonts that it brings",
    r`\setCJKmainfont[Path=字体/, Extension=.otf, BoldFont=*-粗]{宋}\newfontfamily\f{a.ttf}[Path=./字体/]\setmainfont[Path=/b/]{b.ttf}`,
    { "字体/宋.otf": "", "字体/宋-粗.otf": "", "字体/a.ttf": "" }
  ],
  [
    "modules that its class loads by commands of its own",
    r`\documentclass{thesis}\module{封面, page}`,
    {
      "thesis.cls": r`\newcommand\module[1]{\clist_map_inline:nn{#1}{\file_input:n { module / my- ##1 .def }}}`,
      "module/my-封面.def": r`\newcommand\font[1]{\RequirePackage{module/#1}}\font{song}`,
      "module/my-page.def": "",
      "module/song.sty": ""
    }
  ],
  [
    "a path for inputs",
    r`\def\input@path{{章/} {more/}}\input{一}\includegraphics{a}`,
    { "章/一.tex": "", "more/a.png": "" }
  ],
  [
    "old passages behind the end",
    `\\begin{filecontents}{b.tex}\\end{document}\\end{filecontents}\\input{a}\\end{document}\\input{old}`,
    { "a.tex": `\\ifx\\a\\b\n\\endinput\n\\fi\\input{c}\n\\endinput\n\\input{old}\\figref`, "c.tex": "" }
  ],
  [
    "ends that need not come",
    r`\def\stop{\end{document}}\ifshort\end{document}\fi\input{a}\end{document}`,
    { "a.tex": "" }
  ],
  [
    "folders that macros stand for",
    r`\newcommand{\dir}{旧}\input{\dir/一}\renewcommand{\dir}{图}\def\ch{章}\def\home{/b}\includegraphics{\dir/a}\input{\ch /一}\input{\ch/gone}\input{\home/c}`,
    { "旧/一.tex": "", "图/a.png": "", "章/一.tex": r`\includegraphics{\dir/b}`, "图/b.pdf": "" }
  ],
  [
    "folders that only the authors of the document and its class have",
    r`\documentclass{journal}\graphicspath{{../图/}{D:/论文/}{图/}}\includegraphics{a}`,
    { "journal.cls": r`\graphicspath{{g:/artwork/}}\input{/b}`, "图/a.png": "" }
  ],
  [
    "a chapter that can also be compiled alone",
    r`\include{章/一}`,
    { "章/一.tex": r`\input{../preamble}\includegraphics{a}`, "preamble.tex": "", "章/a.png": "" }
  ],
  ["names in other letter case", r`\input{Chapter}\includegraphics{FIG.png}`, { "chapter.tex": "", "Fig.PNG": "" }],
  ["files of the distribution", r`\input{glyphtounicode}\includegraphics{example-image-a}`, {}],
  ["files read under a condition", r`\newif\ifdraft\ifdraft\input{notes}\else\input{a}\fi`, { "a.tex": "" }],
  ["files tested for or written", r`\IfFileExists{a.tex}{\input{a}}{}\begin{filecontents}{b.bib}\bibliography{b}`, {}]
])("only the files that the document needs are found with %s", async ([, main, others]) => {
  const files = ["main.tex", ...Object.keys(others)].sort()
  expect(await walk(main, { ...others, "unused.tex": "" })).toEqual({ files, missing: [], outside: [], bbl: [] })
})

test("missing files and references outside the project are reported separately", async () => {
  const main = r`\input{/etc/passwd}\input{a/../../b}\input{C:/c}\input{d}\bibliography{refs}\input{Ch/e}`
  const { missing, outside } = await walk(main, { "d.tex": r`\includegraphics{图}`, "ch/e.tex": "" })
  expect(outside.map(({ target }) => target)).toEqual(["/etc/passwd", "a/../../b", "C:/c"])
  expect(missing).toEqual([
    { file: "main.tex", command: "bibliography", target: "refs" },
    { file: "main.tex", command: "input", target: "Ch/e", inOtherCase: "ch/e.tex" },
    { file: "d.tex", command: "includegraphics", target: "图" }
  ])
})

test("a PDF beside its .tex file is a compile output, unless a document shows it", () => {
  const sources = [
    { path: "main.tex", text: r`\documentclass{article}\includegraphics{plot}` },
    { path: "图/plot.tex", text: r`\documentclass{standalone}` },
    { path: "图/b.tex", text: r`\documentclass{standalone}\newcommand\fig[1]{\includegraphics{图/#1}}\fig{b}` },
    { path: "one.tex", text: "" }
  ]
  expect(compiledOutputs(["main.PDF", "main.tex", "图/plot.pdf", "图/b.pdf", "one.pdf"], sources)).toEqual(["main.PDF"])
})

test.for([
  [r`\includegraphics{\figdir/#2}`, r`\fig{5cm}{曲线}`],
  [r`\includegraphics{\figdir #2.pdf}`, r`\fig{5cm}{曲线}`],
  [r`\includegraphics{#1/#2}`, r`\fig{图}{曲线.pdf}`],
  [r`\includegraphics{图/#1-#2}`, r`\fig{热岛}{夜间}`]
])("a PDF that a macro shows with %s is no compile output", ([body, call]) => {
  const document = { text: r`\documentclass{standalone}` }
  const sources = [
    { path: "main.tex", text: r`\documentclass{book}\newcommand\figdir{图/}\newcommand\fig[2]{${body}}${call}` },
    ...["图/曲线.tex", "图/热岛-夜间.tex", "图/旧.tex"].map((path) => ({ path, ...document }))
  ]
  const shown = call!.includes("曲线") ? "图/曲线.pdf" : "图/热岛-夜间.pdf"
  expect(compiledOutputs(["main.pdf", shown, "图/旧.pdf"], sources)).toEqual(["main.pdf", "图/旧.pdf"])
})

test.skipIf(process.platform === "win32")("what the TeX installation has isn't missing", async () => {
  const kpsewhich =
    '#!/bin/sh\nfor name; do [ "$name" = 校徽.pdf ] && echo "/texmf/$name"; done; echo ./图.pdf; exit 1\n'
  vi.stubEnv("PATH", scratchFolder({ kpsewhich }, 0o755))
  onTestFinished(() => void vi.unstubAllEnvs())
  const { missing } = await walk(r`\includegraphics{校徽}\includegraphics{图}`)
  expect(missing.map(({ target }) => target)).toEqual(["图"])
})
