/*
 * Compiles small LaTeX projects through the local service and checks the job records, logs, errors
 * with file and line, and the mapping between source and PDF. A test typically makes a project
 * from a map of paths to texts, then alternates between editing it and compiling it. Later
 * compiles meet the files that earlier ones left behind, so the order of steps within a test
 * matters. Several tests put shell scripts first in the PATH to imitate missing, broken or slow
 * programs.
 */
import { execFileSync } from "node:child_process"
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs"
import { delimiter, join } from "node:path"
import { expect, test, vi } from "vitest"
import * as z from "zod/mini"
import { openLocal, spawnLocal } from "#test/local/services.ts"
import { article, ONE_PAGE, texProject, texTest } from "#test/local/tex.ts"
import { scratchFolder } from "#test/scratch.ts"

/**
 * The macro expands to itself and nothing else, so TeX neither ends nor runs out of memory. The
 * job runs until something stops it.
 */
const LOOP = article("\\def\\again{\\again}\\again")
/**
 * The whole entry is on one line and ends with a newline, so a test can damage it with `replace`
 * and still know the line of the expected error.
 */
const BOOK = "@book{knuth, author={Donald Knuth}, title={Digital Typography}, publisher={CSLI}, year=1999}\n"
/**
 * Needs the entry `knuth` from BOOK, stored as refs.bib, unless a test wants the bibliography to
 * be missing.
 */
const CITING = "\\cite{knuth}\\bibliographystyle{plain}\\bibliography{refs}"
/**
 * Parsing throws if a lookup answers null, so a test stops there and doesn't calculate with
 * missing numbers.
 */
const Box = z.object({ page: z.number(), x: z.number(), y: z.number(), width: z.number(), height: z.number() })

/** Writes the definition of a label or a citation to the log. */
const shown = (name: string) => `\\typeout{shown: \\expandafter\\meaning\\csname ${name}\\endcsname}`

texTest("compiles a Chinese paper, and finds the way from a line to the PDF and back", async () => {
  // Two files share the name 方法.tex, so a lookup by base name alone would mix them up. `\input`
  // stays on page 1, while `\include` begins a new page, which puts the second file on page 2.
  const body = `摘要\\label{a}见第\\ref{a}节。\\input{方法}\\include{章节/方法}${CITING}`
  const files = {
    "main.tex": `\\documentclass{ctexart}\n\\begin{document}\n${body}\n\\end{document}\n`,
    "方法.tex": "同名的文件。\n\n也有“第，三，行。\n\n",
    "章节/方法.tex": "\\section{方法}\n\n图神经网络的训练。\n\n第二段。\n\n\\newpage\\section{结果}\n",
    "refs.bib": BOOK
  }
  const project = await texProject(await openLocal(), files, "latexmk")
  const job = await project.compile()
  expect(job).toMatchObject({ status: "success", artifact_available: true, errors: [] })
  // An unresolved `\ref` or `\cite` would leave "undefined" in the log, and a character that the
  // font lacks would leave "Missing character".
  expect(job.log_text).not.toMatch(/undefined|Missing character/)
  expect(await (await project.download(job)).text()).toMatch(/^%PDF-/)

  const ask = async (action: string, point: object) =>
    (await project.call("POST", `/compile/${job.id}/${action}`, point)).body
  for (const [file, page] of [
    ["方法.tex", 1],
    ["章节/方法.tex", 2]
  ] as const) {
    // The path goes in with a leading `./`, and the way back must give it without one.
    const box = Box.parse(await ask("synctex/view", { file: `./${file}`, line: 3, column: 0 }))
    expect(box.page).toBe(page)
    // `y` is the lower edge of the box, so half the height less is the middle of the line. Several
    // points along it are tried because the rules beside Chinese punctuation could lead some of
    // them to another line.
    for (const right of [20, 40, 60, 80])
      expect(await ask("synctex", { page, x: box.x + right, y: box.y - box.height / 2 })).toEqual({ file, line: 3 })
  }
  // The previous page was completed at this line too.
  expect(await ask("synctex/view", { file: "章节/方法.tex", line: 7 })).toMatchObject({ page: 3 })
  // BibTeX reads this file but TeX doesn't, so the SyncTeX records don't name it. The answer is
  // null and not an error.
  expect(await ask("synctex/view", { file: "refs.bib", line: 1 })).toBeNull()
  // The operation must find the same page as the route did for this file and line.
  const locate = { job_id: job.id, path: "章节/方法.tex", expected_version: 1, line: 3 }
  expect(await project.operate([["locate_latex_pdf", locate]])).toMatchObject({ ok: true, pdf_page: 2 })
})

texTest("finds the way from each row of a displayed formula to its place in the PDF and back", async () => {
  // The `\\` in the matrix and in the comment don't begin a row.
  const body = String.raw`Text
\begin{align}
  a&=\begin{pmatrix}1\\2\end{pmatrix}
   +b\\[2mm] % \\
  c&=d\notag\\
  e&=f
\end{align}
\begin{gather*}
  a=b\\
  c=d
\end{gather*}
\begin{alignat}{2}
  a&=b\\
  &=c
\end{alignat}
\begin{equation}
\begin{split}
  a&=b\\
  &=\sqrt{\frac12}
\end{split}
\end{equation}`
  const text = article(body, "\n\\usepackage{amsmath}")
  const project = await texProject(await openLocal(), { "main.tex": text })
  const job = await project.compile()
  const ask = async (action: string, point: object) =>
    (await project.call("POST", `/compile/${job.id}/${action}`, point)).body
  const boxOf = async (line: number) => Box.parse(await ask("synctex/view", { file: "main.tex", line }))

  // A row begins with exactly two spaces. The line with `+b` has three because it continues the
  // first row, so it isn't counted. Adding 1 turns the index into a line number.
  const rows = text.split("\n").flatMap((line, index) => (/^  \S/.test(line) ? [index + 1] : []))
  const boxes = await Promise.all(rows.map(boxOf))
  const heights = boxes.map(({ y }) => y)
  // The list equals its sorted copy without duplicates only if it strictly increases, so no two
  // rows share a place and each is below the one before.
  expect(heights).toEqual([...new Set(heights)].sort((a, b) => a - b))
  // The middle of a row's box must lead back to the line where that row begins, although TeX
  // records a whole display at its last line.
  for (const [index, { page, x, y, width, height }] of boxes.entries())
    expect(await ask("synctex", { page, x: x + width / 2, y: y - height / 2 })).toEqual({
      file: "main.tex",
      line: rows[index]
    })
  // The line with `+b` belongs to the first row, so it must give the same box.
  expect(await boxOf(rows[0]! + 1)).toEqual(boxes[0])
})

texTest("reports each error at its line, and keeps the last PDF however many compiles break off", async () => {
  const local = await openLocal()
  const project = await texProject(local, {
    "main.tex": article("\\input{章/一}"),
    "章/一.tex": "Fine."
  })
  // This job is the one whose PDF must survive the failures below.
  const good = await project.compile()
  // An array lists exactly the errors expected, in order. A regular expression is for the job's
  // message instead, where no particular line is expected.
  const cases: [main: string, errors: object[] | RegExp][] = [
    [
      article("x", "\n\\usepackage{nowhere}\n% nowhere\n"),
      [{ file: "main.tex", line: 2, message: "LaTeX Error: File `nowhere.sty' not found." }]
    ],
    [article(""), /没有生成 PDF/],
    ["\\typeout{Package none is missing}\\stop", /Package none is missing/],
    ["\\documentclass{article}", /no legal \\end found/],
    [article("Fine \\textbf{open"), [{ file: "main.tex", line: 3 }]]
  ]
  for (const [main, expected] of cases) {
    await project.write("main.tex", main)
    const job = await project.compile()
    // For a regular expression the spread adds nothing, so only the status is compared here and
    // the message on the next line.
    expect(job).toMatchObject({ status: "failed", ...(Array.isArray(expected) && { errors: expected }) })
    if (expected instanceof RegExp) expect(job.error_message).toMatch(expected)
    // A failed job has no PDF to map, so the lookup is refused with 409, even though an earlier
    // job of the project has one.
    expect((await project.call("POST", `/compile/${job.id}/synctex`, { page: 1, x: 0, y: 0 })).status).toBe(409)
  }
  // XeTeX writes the pages before the error, or without a picture only the first bytes.
  await project.call("PATCH", "", { engine: "xelatex" })
  // The first body completes a page before its unclosed brace, and the second names a picture that
  // isn't in the project. Neither unfinished PDF may count as a success.
  for (const body of ["Page\\newpage \\textbf{open", "\\includegraphics{图.png}"]) {
    await project.write("main.tex", article(body, "\n\\usepackage{graphicx}"))
    expect((await project.compile()).status).toBe("failed")
  }

  await project.call("DELETE", "/files/main.tex")
  expect((await project.compile()).error_message).toContain("主文件 main.tex 不存在")
  // The newest job comes first. Eight compiles have failed by now: five from the cases, two with
  // XeTeX and one without a main file. The list keeps five of them, and also the older success,
  // which the limit on failures must not push out.
  expect((await project.jobs()).map(({ status }) => status)).toEqual([...Array(5).fill("failed"), "success"])
  expect((await project.download(good)).status).toBe(200)
  // Polled because folders may still be disappearing after the last compile has answered.
  await expect.poll(() => readdirSync(join(local.directory, "jobs")).length).toBe(5)
})

for (const hasSandbox of [true, false])
  texTest(`${hasSandbox ? "with" : "without"} a sandbox, a document with errors becomes a complete PDF`, async () => {
    // A `bwrap` that fails comes first in the PATH and hides a real one, so the compile has to
    // manage without a sandbox.
    const PATH =
      (hasSandbox ? "" : scratchFolder({ bwrap: "#!/bin/sh\nexit 1\n" }, 0o755) + delimiter) + process.env["PATH"]
    const files = {
      "main.tex": `\\documentclass{ctexart}\\begin{document}\\foo 见\\ref{a}，${CITING}\\input{章/括号}\\include{章/环境}\\end{document}`,
      "章/括号.tex": "Fine \\% { \\{.\n}\\textbf{open\nFine {too}.\n",
      "章/环境.tex": "正文\\label{a}\n\\begin{center}\n文字\n",
      "refs.bib": BOOK
    }
    const project = await texProject(
      await openLocal(undefined, { environment: { ...process.env, PATH } }),
      files,
      "xelatex"
    )
    const errors = [
      { file: "main.tex", line: 1, message: "Undefined control sequence \\foo" },
      { file: "章/括号.tex", line: 2 },
      { file: "章/环境.tex", line: 2 }
    ]
    const job = await project.compile()
    // A job with errors still succeeds if its PDF is complete: `errors` lists them while
    // `error_message` stays null.
    expect(job).toMatchObject({ status: "success", error_message: null, errors })
    expect(job.log_text).toMatch(/Output written on .+ \(2 pages/)
    // The label is in the last file, after all the errors, so resolving it shows that the later
    // passes also got to the end.
    expect(job.log_text).not.toMatch(/undefined on input line/)
    expect(await project.operate([["read_latex_compile_errors", {}]])).toMatchObject({
      results: [{ result: { status: "success", errors } }]
    })
  })

texTest("an argument or a formula without its end is found where it begins, and so is a missing end", async () => {
  const project = await texProject(await openLocal(), {})
  const end = "\\end{document}"
  const cases = [
    ["Fine \\emph{too}.\nSee \\ref{a and\nmore.\n\nMore.", end, 4, /^Paragraph ended/],
    ["Costs 5\\$.\nFine $a$, but $b and\nmore.\n\nMore.", end, 4, /^Missing \$/],
    ["Fine.\n", `% ${end}\n`, 5, /^LaTeX Error: \\end\{document\} is missing/]
  ] as const
  for (const [body, ending, line, message] of cases) {
    await project.write("main.tex", `\\documentclass{article}\n\\begin{document}\n${body}${ending}`)
    expect(await project.compile()).toMatchObject({
      status: "success",
      errors: [{ file: "main.tex", line, message: expect.stringMatching(message) }]
    })
  }
})

texTest("what BibTeX and pictures lack is reported beside the PDF, also after an edit elsewhere", async () => {
  const project = await texProject(await openLocal(), {
    // Damaged, so that it can't be converted where Ghostscript is installed either.
    "a.eps": "%!PS\n%%BoundingBox: 0 0 9 9\nnoSuchOperator\n",
    "章/第 二 章.tex": "x"
  })
  const cases = [
    ["\\includegraphics{a.eps}\\includegraphics{a}", /Ghostscript|a-eps-converted-to/],
    [CITING, /couldn't open database file refs\.bib/],
    [`\\include{章/第 二 章}${CITING}`, /有空格的文件：章\/第 二 章。/]
  ] as const
  // "Two" changes nothing that BibTeX or the pictures depend on. The message must appear again
  // even if their earlier results are used again.
  for (const [body, message] of cases)
    for (const text of ["One", "Two"]) {
      await project.write("main.tex", article(text + body, "\\usepackage{graphicx}"))
      expect(await project.compile()).toMatchObject({
        status: "success",
        errors: expect.arrayContaining([expect.objectContaining({ message: expect.stringMatching(message) })])
      })
    }
})

texTest("pdfLaTeX gets EPS pictures as PDFs, and an index the style that it asks for", async () => {
  // In the place of Ghostscript, which may be missing. The sandbox would hide it.
  const gs = `#!/bin/sh\nfor option; do case $option in -sOutputFile=*) cat page.pdf > "\${option#*=}"; esac; done\n`
  // The `gs` script copies page.pdf to the path after the equals sign, so `-sOutputFile=x.pdf`
  // produces x.pdf. It finds page.pdf only if it runs in the folder with the project's files.
  const programs = scratchFolder({ gs, bwrap: "#!/bin/sh\nexit 1\n" }, 0o755)
  const PATH = programs + delimiter + process.env["PATH"]
  const project = await texProject(await openLocal(undefined, { environment: { ...process.env, PATH } }), {
    "main.tex": article(
      "\\includegraphics{a b.eps}\\includegraphics{图/c}\\index{word}\\printindex",
      "\\usepackage{graphicx,imakeidx}\\makeindex[options=-s my.ist]"
    ),
    "my.ist": 'preamble "\\\\typeout{styled}\\\\begin{theindex}"',
    "page.pdf": ONE_PAGE,
    "a b.eps": "%!PS",
    "图/c.eps": "%!PS"
  })
  const job = await project.compile()
  expect(job).toMatchObject({ status: "success", errors: [] })
  // This line is printed by the preamble in my.ist, so it appears only if MakeIndex was given that
  // style.
  expect(job.log_text).toMatch(/^styled$/m)
  // pdfTeX logs the files that it embeds in angle brackets, so this shows that the converted
  // picture is really in use.
  expect(job.log_text).toMatch(/<\.?\/?图\/c-eps-converted-to\.pdf/)
})

texTest("an error in the bibliography is found in the .bib file", async () => {
  const files = { "main.tex": article(CITING), "refs.bib": `@misc{a}\n${BOOK.replace("Digital", "Digital_")}` }
  const project = await texProject(await openLocal(), files)
  const [first] = (await project.compile()).errors
  expect(first).toMatchObject({ file: "refs.bib", line: 2, message: "Missing $ inserted." })
  // Here BibTeX itself objects, because a name can't have so many commas.
  await project.write("refs.bib", `@misc{a}\n${BOOK.replace("Donald", "D, o, n, a, l, d,")}`)
  const [unprintable] = (await project.compile()).errors
  expect(unprintable).toMatchObject({ file: "refs.bib", line: 2, message: expect.stringMatching(/^Too many commas/) })
})

texTest("after a typo, a compile takes no more passes than after any other edit", async () => {
  // Counts the passes of all jobs.
  const count = String.raw`\def\passes{}\InputIfFileExists{passes.log}{}{}\edef\passes{\passes I}\newwrite\out
\immediate\openout\out=passes.log \immediate\write\out{\string\def\string\passes{\passes}}\immediate\closeout\out
\typeout{passes: \passes.}`
  const main = (word: string) =>
    article(`\\tableofcontents\\section{One}\\label{a}\n\n${word}\n\n\\section{Two}\\ref{a}${CITING}`, "\\input{count}")
  const project = await texProject(await openLocal(), { "main.tex": main("One"), "refs.bib": BOOK, "count.tex": count })
  // The number of `I`s is a running total over all compiles so far: `passes: III.` gives 3. It
  // needs passes.log to stay in place between jobs.
  const countPasses = async () => /^passes: (I+)\.$/m.exec((await project.compile()).log_text)?.[1]?.length ?? 0
  const before = await countPasses()
  // Typos alternate with sound text. They break off an argument, skip the rest of the document, or
  // spoil a heading that goes into the table of contents.
  const words = ["\\begin{", "Two", "\\foo \\iffalse", "Three", "\\section{\\foo", "Four"]
  for (const [index, word] of words.entries()) {
    await project.write("main.tex", main(word))
    // Each compile may add exactly one pass. If the first took three, the totals have to be 4, 5,
    // 6 and so on.
    expect(await countPasses(), word).toBe(before + index + 1)
  }
})

texTest(
  "runs BibTeX and MakeIndex only when their input has changed, and ignores leftover auxiliary files",
  async () => {
    const main = article(`\\input{part}\\index{word}${CITING}\\printindex`, "\\usepackage{makeidx}\\makeindex")
    // The .aux and .bbl files come with the project. `\stale` isn't defined anywhere, so reading
    // that .aux file would cause an error.
    const files = { "main.tex": main, "part.tex": "One", "refs.bib": BOOK, "main.aux": "\\stale", "main.bbl": "" }
    const project = await texProject(await openLocal(), files)
    // Also checks that the compile succeeded with all references resolved. The log has a line
    // beginning with `$ ` for a program that was run, and the first word after it is the name.
    // Without such lines the list is empty.
    const toolsRun = async () => {
      const { status, log_text } = await project.compile()
      expect([status, /undefined/.test(log_text)]).toEqual(["success", false])
      return log_text.match(/(?<=^\$ )\w+/gm) ?? []
    }
    expect(await toolsRun()).toEqual(["bibtex", "makeindex"])
    await project.write("part.tex", "Two")
    expect(await toolsRun()).toEqual([])
    await project.write("refs.bib", BOOK.replace("1999", "2000"))
    expect(await toolsRun()).toEqual(["bibtex"])

    // The next job's first pass fails on this .aux file, as on one with commands of a removed package.
    await project.write("main.tex", article("x\\makeatletter\\write\\@auxout{\\string\\old}", "\\def\\old{}"))
    // This compile leaves `\old` in the .aux file. The next document no longer defines it, but
    // must succeed all the same.
    await toolsRun()
    await project.write("main.tex", article("\\input{part}"))
    await toolsRun()
    // Earlier compiles have used part.tex, so a copy left in the build folder would hide that it
    // was deleted.
    await project.call("DELETE", "/files/part.tex")
    expect((await project.compile()).error_message).toContain("part.tex' not found")
  }
)

texTest("makes the bibliography anew if another package can't read it", async () => {
  const project = await texProject(await openLocal(), { "main.tex": article(CITING), "refs.bib": BOOK })
  await project.compile()
  // Stands in for the real package: it raises the error as long as there is a main.bbl, such as
  // the one that the first compile made.
  const refusal = "\\PackageError{biblatex}{File 'main.bbl' not created by biblatex}{}"
  await project.write("main.tex", article("x", `\\IfFileExists{main.bbl}{${refusal}}{}`))
  expect(await project.compile()).toMatchObject({ status: "success", error_message: null })
})

texTest("sorts the list of symbols and the glossaries", async () => {
  // Makes MakeIndex turn an entry into a `\typeout`, so the sorted order can be read in the log:
  // entry `main.nlo a` on page 1 becomes `\typeout{sorted main.nlo a 1}`. Backslashes are escaped
  // twice, once for JavaScript and once for the style file.
  const style = (entry: string) =>
    `keyword "\\\\${entry}" preamble "" postamble "" item_0 "\\n\\\\typeout{sorted " delim_0 " " delim_t "}"`
  // Writes b before a, so that the order in the log shows whether sorting took place.
  // `[overwrite]` is needed to replace a file that exists already.
  const written = (file: string, entry: string) =>
    `\\begin{filecontents*}[overwrite]{${file}}\n\\${entry}{${file} b}{1}\n\\${entry}{${file} a}{1}\n\\end{filecontents*}\n`
  // Imitates the packages without loading them. The line written to the .aux file names the
  // glossary's extensions, with acn for the unsorted entries and acr for the sorted ones.
  const main = `${written("main.nlo", "nomenclatureentry")}${written("main.acn", "glossaryentry")}
\\documentclass{article}\\makeatletter\\newcommand\\@newglossary[4]{}
\\begin{document}x\\immediate\\write\\@auxout{\\string\\@newglossary{acronym}{alg}{acr}{acn}}
\\@input{main.nls}\\@input{main.acr}\\end{document}`
  const styles = { "nomencl.ist": style("nomenclatureentry"), "main.ist": style("glossaryentry") }
  // The entries of an earlier compile came with the project.
  const project = await texProject(await openLocal(), { "main.tex": main, "main.nlo": "old", ...styles })
  expect((await project.compile()).log_text.match(/(?<=^sorted ).*/gm)).toEqual([
    "main.nlo a 1",
    "main.nlo b 1",
    "main.acn a 1",
    "main.acn b 1"
  ])
})

texTest("uses a finished bibliography, reports a broken one, and accepts one without citations", async () => {
  const finished = "\\begin{thebibliography}{1}\\bibitem[K99]{knuth}Knuth\\end{thebibliography}"
  // LaTeX keeps the label of a citation in the macro `\b@knuth`, so the log shows whether K99 from
  // the supplied main.bbl was used.
  const files = { "main.tex": article(shown("b@knuth") + CITING), "main.bbl": finished }
  const project = await texProject(await openLocal(), files)
  expect((await project.compile()).log_text).toContain("shown: macro:->K99")

  await project.upload("refs.bib", BOOK.replace("Knuth},", "Knuth}\n"))
  expect(await project.compile()).toMatchObject({ status: "success", errors: [{ file: "refs.bib", line: 2 }] })

  // BibTeX complains if a document cites nothing, but a paper at this stage must still compile.
  await project.write("main.tex", article(CITING.replace("\\cite{knuth}", "Nothing yet.")))
  expect((await project.compile()).status).toBe("success")
})

texTest("compiles a main file in a folder, which names files from there or from the root", async () => {
  // `beside` is found relative to the main file's folder, while 共用/宏 and refs.bib are found from
  // the project's root. The main file's name also contains a space.
  const main = article(`\\input{beside}\n\n\\input{共用/宏}\n\n${CITING}`)
  const files = {
    "稿件/我的 论文.tex": main,
    "稿件/beside.tex": "Beside",
    "共用/宏.tex": "Shared\n\n",
    "refs.bib": BOOK
  }
  const project = await texProject(await openLocal(), files)
  const job = await project.compile("稿件/我的 论文.tex")
  expect([job.error_message, /undefined/.test(job.log_text)]).toEqual([null, false])
  const view = await project.call("POST", `/compile/${job.id}/synctex/view`, { file: "共用/宏.tex", line: 1 })
  expect(view.body).toMatchObject({ page: 1 })

  await project.write("共用/宏.tex", "\\foo")
  expect((await project.compile("稿件/我的 论文.tex")).errors).toMatchObject([{ file: "共用/宏.tex", line: 1 }])
})

texTest("runs one job at a time, stops a cancelled one, and deletes all files of a purged project", async () => {
  const local = await openLocal()
  const project = await texProject(local, { "main.tex": LOOP })
  const first = await project.start()
  await waitUntilRunning(local.directory, project.id)
  const second = await project.start()
  // While one job waits, another start gives back the same job, because it will compile the latest
  // text anyway.
  expect(await project.start()).toBe(second)
  expect(await project.jobs()).toMatchObject([{ status: "queued" }, { status: "compiling" }])
  expect((await project.call("DELETE", `/compile/${second}`)).body).toMatchObject({ status: "cancelled" })

  const third = await project.start()
  // The third job is already waiting when the text changes. Its success shows that files are read
  // when its turn comes and not when it is queued, since the old text would loop.
  await project.write("main.tex", article("Mended"))
  expect((await project.call("DELETE", `/compile/${first}`)).body).toMatchObject({ status: "cancelled" })
  expect((await project.waitForEnd(third)).status).toBe("success")
  // Cancelling a finished job leaves its status as it was.
  expect((await project.call("DELETE", `/compile/${third}`)).body).toMatchObject({ status: "success" })
  // Another project can't read the log, even with the right job id.
  expect((await (await local.createProject()).call("GET", `/compile/${third}/log`)).status).toBe(404)

  await project.write("main.tex", LOOP)
  const last = await project.start()
  await waitUntilRunning(local.directory, project.id)
  await project.call("DELETE")
  // Deleting the project has to stop the running job. The project is restored only so that the
  // job's status can be read.
  await project.call("POST", "/restore")
  expect((await project.waitForEnd(last)).status).toBe("cancelled")
  await project.call("DELETE")
  await project.call("DELETE", "/permanent")
  const left = () => ["build", "jobs"].flatMap((name) => readdirSync(join(local.directory, name)))
  await expect.poll(left).toEqual([])
})

texTest("when the process is killed, TeX ends too, the job counts as cancelled, and the next one works", async () => {
  // With a sandbox, TeX would end in any case.
  const noSandbox = scratchFolder({ bwrap: "#!/bin/sh\nexit 1\n" }, 0o755)
  const local = await spawnLocal({ ...process.env, PATH: noSandbox + delimiter + process.env["PATH"] })
  const project = await texProject(local, {})
  // The project's id makes the name unique, so the search through all processes can't hit another
  // TeX run.
  const name = `loop-${project.id}`
  await project.upload(`${name}.tex`, LOOP)
  const job = await project.start(`${name}.tex`)
  const isLooping = () => execFileSync("ps", ["-A", "-ww", "-o", "args"], { encoding: "utf8" }).includes(name)
  await waitUntilRunning(local.directory, project.id, name)
  // Confirms that `ps` shows the name while TeX runs. Otherwise the wait below would succeed at
  // once and prove nothing.
  expect(isLooping()).toBe(true)
  await local.first.kill()
  await vi.waitUntil(() => !isLooping(), { timeout: 60_000 })
  // Starts again on the same data, where the job was still recorded as unfinished.
  await local.start()
  expect(await project.waitForEnd(job)).toMatchObject({
    status: "cancelled",
    error_message: expect.stringContaining("中断")
  })
  await project.write("main.tex", article("Mended"))
  expect((await project.compile()).status).toBe("success")
})

texTest("what was compiled stays if the database was lost", async () => {
  const local = await spawnLocal()
  const paper = await texProject(local, { "main.tex": article("Years of work") })
  const { id: job } = await paper.compile()
  await local.first.stop()
  // The service has to be stopped first. After the restart it knows nothing of the paper, whose
  // folders are still on the disk.
  rmSync(join(local.directory, "local.db"))

  await local.start()
  const other = await texProject(local, { "main.tex": article("x") })
  await other.compile()
  await other.call("DELETE")
  // Purging a project clears its own folders, and must not sweep away those that the new database
  // doesn't know.
  await other.call("DELETE", "/permanent")
  await expect.poll(() => readdirSync(join(local.directory, "build"))).toEqual([paper.id])
  const copy = join(local.directory, "build", paper.id, "files/main.tex")
  expect(readFileSync(copy, "utf8")).toContain("Years of work")
  expect(readdirSync(join(local.directory, "jobs"))).toEqual([job])
})

texTest("a missing system font is reported without an attempt to generate it", async () => {
  const files = { "main.tex": article('\\font\\missing="NoSuchSong" x') }
  const job = await (await texProject(await openLocal(), files, "xelatex")).compile()
  expect(job.errors).toMatchObject([{ file: "main.tex", line: 3, message: expect.stringContaining("NoSuchSong") }])
  // `mktextfm` is the script that TeX calls to generate missing font metrics.
  expect(job.log_text).not.toContain("mktextfm")
})

texTest(
  "a document that asks for an unsupported engine is compiled with another one, and the log says so",
  async () => {
    const asking = (body: string) => `% !TEX program = lualatex\n${article(body)}`
    const project = await texProject(await openLocal(), { "main.tex": asking("x") })
    // The engine can't be chosen in the settings, so the request can come only from the comment in
    // the document.
    expect((await project.call("PATCH", "", { engine: "lualatex" })).status).toBe(400)

    const notice = "指定用 lualatex 编译，但这里不支持，因此改用了 pdflatex"
    expect(await project.compile()).toMatchObject({ status: "success", log_text: expect.stringContaining(notice) })
    await project.write("main.tex", asking("\\directlua{tex.print(1)}"))
    // `\directlua` doesn't exist in pdfTeX, so the compile runs into errors. The notice then joins
    // them, without a file or line.
    expect((await project.compile()).errors).toContainEqual({ message: expect.stringContaining(notice) })
  }
)

test("without TeX, a compile fails with a message that says what to install", async () => {
  // The folder is empty, so no program can be found through the PATH.
  const project = await texProject(await openLocal(undefined, { environment: { PATH: scratchFolder() } }), {})
  expect(await project.compile()).toMatchObject({
    status: "failed",
    error_message: expect.stringMatching(/没有找到 pdflatex。请安装/)
  })
})

for (const [state, pdflatex, limits, told] of [
  [
    "can't ask for a missing package",
    "echo 'pdflatex: GUI framework cannot be initialized.' >&2; exit 1",
    {},
    /宏包还没有安装.*MiKTeX Console/
  ],
  ["installs packages for too long", "exec /bin/sleep 60", { timeoutMs: 500 }, /安装宏包，请重新编译/]
] as const)
  texTest(`if MiKTeX ${state}, the message says what to do`, async () => {
    // The PATH holds nothing but these two scripts, which is why the slow one calls `/bin/sleep`
    // by its full path. An `initexmf` beside pdflatex is a sign of MiKTeX.
    const PATH = scratchFolder({ initexmf: "#!/bin/sh\n", pdflatex: `#!/bin/sh\n${pdflatex}\n` }, 0o755)
    const project = await texProject(await openLocal(undefined, { environment: { PATH }, limits }), {
      "main.tex": article("x")
    })
    expect((await project.compile()).error_message).toMatch(told)
  })

/**
 * LaTeX creates the .aux file at `\begin{document}`, so in a first compile its presence shows that
 * TeX has reached the body.
 */
const waitUntilRunning = (directory: string, projectID: string, name = "main") =>
  vi.waitUntil(() => existsSync(join(directory, "build", projectID, `files/${name}.aux`)), { timeout: 60_000 })
