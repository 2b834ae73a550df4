/*
 * Tests how ZIP archives become LaTeX projects and how projects become archives again. Most tests
 * build the bytes with `zipOf`, send them through `post` or `imported`, and compare the response
 * and the stored files. The tests of large imports and of broken exports call the services and
 * `packArchive` directly, and the last one gives plain texts to `guessEntryPoint`.
 */
import { setImmediate } from "node:timers/promises"
import { crc32, deflateRawSync } from "node:zlib"
import { expect, test } from "vitest"
import * as z from "zod/mini"
import { guessEntryPoint } from "#desktop/cloud/import/latex/source/entry-point.ts"
import { packArchive } from "#desktop/local/latex/archive/zip.ts"
import { formOf, type Local, openLocal } from "#test/local/services.ts"
import { filesOf } from "#test/zip.ts"

/**
 * One entry for `zipOf`. A name given as a Buffer is written byte for byte, which allows other
 * encodings than UTF-8. Size and checksum are derived from the content unless a test wants them to
 * be wrong.
 */
interface Packed {
  name: string | Buffer
  content?: string | Buffer
  /** Written to the headers, even if it is wrong. */
  size?: number
  checksum?: number
  /**
   * The file type and permissions: 0o120777 is a symbolic link, 0o100644 a regular file. Without
   * it, the entry is marked as made on DOS, where such a mode has no meaning.
   */
  unixMode?: number
}

/**
 * Just enough to count as a main file. With nothing added, the expected engine is pdflatex.
 */
const DOCUMENT = "\\documentclass{article}\\begin{document}"
const main = { name: "main.tex", content: DOCUMENT }

/** Builds a ZIP file, also an invalid one, which no library would write. Names are not marked as UTF-8. */
function zipOf(entries: Packed[]) {
  // ZIP stores the lowest byte first, which is the order of typed arrays on little-endian
  // machines.
  const short = (value: number) => Buffer.from(Uint16Array.of(value).buffer)
  const long = (value: number) => Buffer.from(Uint32Array.of(value).buffer)
  const bodies: Buffer[] = []
  const records: Buffer[] = []
  let offset = 0
  for (const { content = "", size = Buffer.byteLength(content), checksum = crc32(content), ...entry } of entries) {
    const name = Buffer.from(entry.name)
    const data = deflateRawSync(content)
    const sizes = [checksum, data.length, size].map(long)
    // These fields are the same in the local header and in the central directory, so both share
    // them. The flags are 0, which leaves the names without a UTF-8 mark. The date 33 is 1 January
    // 1980: month 1 × 32 + day 1.
    const header = [...[20, 0, 8, 0, 33].map(short), ...sizes, short(name.length), short(0)]
    const body = Buffer.concat([long(0x04034b50), ...header, name, data])
    const system = short(entry.unixMode ? 0x0314 : 0x0014)
    // The mode belongs in the upper half of the external attributes, so 0o120777, or 0xA1FF,
    // becomes 0xA1FF0000. The offset is that of the entry's local header, so it may grow only
    // after this.
    const tail = [Buffer.alloc(6), long((entry.unixMode ?? 0) * 0x10000), long(offset), name]
    records.push(Buffer.concat([long(0x02014b50), system, ...header, ...tail]))
    bodies.push(body)
    offset += body.length
  }
  const directory = Buffer.concat(records)
  // After the loop, `offset` is the length of all bodies, and so the place where the directory
  // starts.
  const end = [long(0x06054b50), long(0), short(entries.length), short(entries.length), long(directory.length)]
  return Buffer.concat([...bodies, directory, ...end, long(offset), short(0)])
}

const post = ({ call }: Local, archive: Buffer<ArrayBuffer>) =>
  call("POST", "/latex/projects/import", formOf({ file: new File([archive], "学位论文.zip") }))

/**
 * Only for archives that are accepted: a refusal has no id in its body, so parsing it would throw.
 */
async function imported(local: Local, entries: Packed[]) {
  const { body } = await post(local, zipOf(entries))
  return { body, project: local.projectAt(z.object({ id: z.string() }).parse(body).id) }
}

test("an import drops the top folder, junk files and links, and an export has the same content", async () => {
  const local = await openLocal()
  const files = {
    "论文.tex": Buffer.from("\uFEFF\\documentclass{ctexart}\r\n"),
    "图/a.png": Buffer.from([137, 0, 255]),
    "空.bib": Buffer.alloc(0)
  }
  // All real files are in one top folder. The byte order mark, the CRLF, the bytes that aren't
  // UTF-8 and the empty file would each reveal a change of the content.
  const { body, project } = await imported(local, [
    { name: "毕业/" },
    { name: "毕业/附录/" },
    ...Object.entries(files).map(([name, content]) => ({ name: `毕业/${name}`, content })),
    { name: "毕业/hosts.tex", content: "/etc/hosts", unixMode: 0o120777 },
    { name: "毕业/.DS_Store" },
    { name: "__MACOSX/毕业/._论文.tex" }
  ])
  // A skipped link is reported with its full path in the archive, though the imported files lose
  // the top folder.
  expect(body).toMatchObject({
    title: "学位论文",
    main_file: "论文.tex",
    engine: "xelatex",
    missing_dependencies: null,
    skipped_links: ["毕业/hosts.tex"]
  })

  const download = await local.send("GET", `/latex/projects/${project.id}/download`)
  // An exact comparison, so leftover junk would fail it. The empty folder has to survive as an
  // entry of its own.
  expect(await filesOf(Buffer.from(await download.arrayBuffer()))).toEqual({ ...files, "附录/": Buffer.alloc(0) })
})

test.for<[path: string, entry: Packed]>([
  ["正文.tex", { name: Buffer.from("d5fdcec42e746578", "hex") }],
  // These GBK bytes are also valid UTF-8.
  ["图片.png", { name: Buffer.from("cdbcc6ac2e706e67", "hex") }],
  ["第三章-實驗結果.tex", { name: Buffer.from("b2c4a454b3b92db9eac5e7b5b2aa472e746578", "hex") }],
  // In Big5, the second byte of 淺 is a backslash.
  ["淺.tex", { name: Buffer.from("9c5c2e746578", "hex") }],
  ["résumé.tex", { name: "résumé.tex", unixMode: 0o100644 }],
  ["ch/one.tex", { name: "ch\\one.tex" }],
  ["one.tex", { name: "./one.tex" }]
])("the file name %s is decoded", async ([path, entry]) => {
  // `main` provides the .tex file that an import needs, and because it is at the root, `ch/` isn't
  // dropped as a common top folder.
  const { project } = await imported(await openLocal(), [main, entry])
  expect((await project.paths()).toSorted()).toEqual(["main.tex", path].toSorted())
})

test("an archive with names that conflict on some system is imported, and says which files it has renamed", async () => {
  // In UTF-8 this takes 90 × 3 + 4 = 274 bytes. The expected name takes 83 × 3 + 4 = 253, and one
  // more character would make 256, over the usual limit of 255.
  const long = `${"论".repeat(90)}.pdf`
  const names = ["图/a.png", "图/A.png", "Ch/one.tex", "ch/two.tex", "为什么?.pdf", "aux.tex", long]
  const entries = names.map((name) => ({ name, content: name, unixMode: 0o100644 }))
  const { body, project } = await imported(await openLocal(), [main, ...entries])
  // Two files that differ only in case need a number, but two folders are merged under the
  // spelling that came first. Windows forbids question marks in names and reserves `aux`.
  const renamed = {
    "图/A.png": "图/A-2.png",
    "ch/two.tex": "Ch/two.tex",
    "为什么?.pdf": "为什么_.pdf",
    "aux.tex": "_aux.tex",
    [long]: `${"论".repeat(83)}.pdf`
  }
  // Arrays have to match in length and order, so this also shows that files with unchanged names
  // aren't listed.
  expect(body).toMatchObject({ renamed_files: Object.entries(renamed).map(([from, to]) => ({ from, to })) })
  const kept = ["main.tex", "图/a.png", "Ch/one.tex"]
  expect((await project.paths()).toSorted()).toEqual([...kept, ...Object.values(renamed)].toSorted())
  expect((await project.read("Ch/two.tex")).content).toBe("ch/two.tex")
})

test("a source in GB18030 is read as text, and keeps its bytes", async () => {
  // "正文，结构" in GB18030
  const chapter = Buffer.from("d5fdcec4a3acbde1b9b9", "hex")
  const paper = (preamble: string) => [
    { name: "main.tex", content: `\\documentclass{ctexart}${preamble}\\input{a}` },
    { name: "a.tex", content: chapter },
    { name: "a.csv", content: chapter },
    // "目录" alone is valid UTF-8 too.
    { name: "toc.tex", content: Buffer.from("c4bfc2bc", "hex") }
  ]
  const local = await openLocal()
  const { project } = await imported(local, paper(""))
  // An upload has to recognize the encoding just like an import.
  await project.upload("b.tex", chapter)
  for (const path of ["a.tex", "b.tex"]) expect((await project.read(path)).content).toBe("正文，结构")
  // Read as UTF-8, these bytes would be "Ŀ¼", so checking whether they are valid UTF-8 isn't
  // enough.
  expect((await project.read("toc.tex")).content).toBe("目录")

  // This paper itself tells XeTeX the encoding of its sources. The download must return the
  // original bytes here too.
  const { project: other } = await imported(local, paper('\\XeTeXdefaultencoding "GBK"'))
  await other.upload("b.tex", chapter)
  const bytesIn = async ({ id }: typeof project) => {
    const download = await local.send("GET", `/latex/projects/${id}/download`)
    return filesOf(Buffer.from(await download.arrayBuffer()))
  }
  for (const each of [project, other])
    expect(await bytesIn(each)).toMatchObject({ "a.tex": chapter, "a.csv": chapter, "b.tex": chapter })
})

test("a large import doesn't block saving, and a failed or killed import leaves no files", async () => {
  const { services } = await openLocal()
  const { projects } = services.latex
  // Together 48 MiB, enough work for the import to need several turns of the event loop.
  const pictures = Array.from({ length: 12 }, (_, index) => ({ path: `${index}.png`, content: Buffer.alloc(4 << 20) }))
  const settings = { title: "论文", engine: "xelatex", mainFile: "0.png" } as const
  let hasEnded = false
  const imported = projects.import(settings, pictures).finally(() => (hasEnded = true))
  let turns = 0
  for (; !hasEnded; turns++) {
    // A project must not be listed before its import is complete. Nothing can run between the
    // check of `hasEnded` and this call, as both are synchronous.
    expect(projects.list({ offset: 0, limit: 9 })).toEqual([])
    await setImmediate()
  }
  expect(turns).toBeGreaterThan(4)
  expect(services.latex.files.list((await imported).id)).toHaveLength(12)

  // The path 0.png occurs twice, which makes the import fail.
  await expect(projects.import(settings, [...pictures, pictures[0]!])).rejects.toThrow("0.png")
  const ids = () => services.database.all<{ id: string }>("SELECT id FROM latex_project").map(({ id }) => id)
  const [id = ""] = ids()
  // Simulates an import whose process was killed.
  services.database.run("INSERT INTO latex_import VALUES (?)", id)
  // A project with a row in `latex_import` counts as unfinished, so it can't be opened. The next
  // import removes it, and the last check shows that the rejected import has left no row either.
  expect(() => projects.get(id)).toThrow("不存在")
  const next = await projects.import(settings, pictures.slice(0, 1))
  expect(ids()).toEqual([next.id])
})

test("an export fails as a whole if one of its files can't be read", async () => {
  const read = () => Buffer.alloc(1 << 20)
  const broken = () => {
    throw new Error("purged")
  }
  // The files are read while the archive is being streamed, so the first may already be sent when
  // the second fails. The stream must then end with an error, or a truncated archive would pass
  // for a complete one.
  const files = [read, broken, read].map((read, index) => ({ path: `${index}.png`, modified: new Date(), read }))
  await expect(new Response(packArchive(files)).bytes()).rejects.toThrow("purged")
})

test("an invalid archive is refused with a reason, and no project is created", async () => {
  const local = await openLocal()
  // With `main` these are 2001 files.
  const many = Array.from({ length: 2000 }, (_, index) => ({ name: `${index}.tex` }))
  // The entry "bomb" is really empty, so the size in its header must be enough to refuse it. 2 **
  // 29 bytes are below 900 MB but too much for a source. "lying-bomb" claims 10 bytes and unpacks
  // to 4 MiB. The last archive is cut off before its directory.
  const cases: [archive: Buffer<ArrayBuffer>, status: number, reason: string][] = [
    [zipOf([main, { name: "../evil.tex" }]), 400, "../evil.tex"],
    [zipOf([main, { name: "/etc/evil.tex" }]), 400, "/etc/evil.tex"],
    [zipOf([main, { name: "bomb", size: 2 ** 31 }]), 413, "bomb 超过 900 MB"],
    [zipOf([{ ...main, size: 2 ** 29 }]), 413, "源码超过 200 MB"],
    [zipOf([main, { name: "lying-bomb", content: Buffer.alloc(1 << 22), size: 10 }]), 400, "损坏"],
    [zipOf([{ ...main, checksum: 1 }]), 400, "损坏"],
    [zipOf([main, ...many]), 413, "2000"],
    [zipOf([{ name: "a.md" }]), 400, "没有 .tex"],
    [zipOf([main]).subarray(0, 60), 400, "损坏"]
  ]
  for (const [archive, status, reason] of cases)
    expect(await post(local, archive)).toMatchObject({ status, body: { message: expect.stringContaining(reason) } })
  // Checked once after all cases, since they share one server.
  expect((await local.call("GET", "/latex/projects")).body).toEqual([])
})

// A file that includes others is preferred, but inclusions in comments or `\verb` don't count.
// Chinese text calls for xelatex, even in an included file, unless CJKutf8 is loaded. It doesn't
// count in a label or the path of a picture, nor in a file that the main one doesn't include.
test.for<[files: Record<string, string>, mainFile: string, engine: string]>([
  [{ "a.tex": "% \\documentclass{ctexart} 注释", "paper.tex": DOCUMENT }, "paper.tex", "pdflatex"],
  [{ "a.tex": "\\documentclass[tikz]{standalone}", "src/b.tex": DOCUMENT }, "src/b.tex", "pdflatex"],
  [
    { "letter.tex": DOCUMENT, "main.tex": DOCUMENT.replace("article", "x"), "x.cls": "\\LoadClass{ctexbook}" },
    "main.tex",
    "xelatex"
  ],
  [{ "a.tex": DOCUMENT, "b.tex": `${DOCUMENT}\\input{c}`, "c.tex": "正文" }, "b.tex", "xelatex"],
  [{ "a.tex": `${DOCUMENT}\\bibliography{r}`, "b.tex": `${DOCUMENT}\\include{c}`, "c.tex": "" }, "b.tex", "pdflatex"],
  [
    {
      "abstract.tex": `${DOCUMENT}\\input{a}`,
      "thesis.ltx": `${DOCUMENT}\\input{a}\\input{b}`,
      "b.tex": "long ".repeat(50)
    },
    "thesis.ltx",
    "pdflatex"
  ],
  [{ "a.tex": `${DOCUMENT}\\usepackage{amsmath, CJKutf8}正文` }, "a.tex", "pdflatex"],
  [{ "a.tex": `${DOCUMENT}\\usepackage{fontspec,\n  xunicode}` }, "a.tex", "xelatex"],
  [{ "a.tex": `% !TEX program = XeLaTeX\n${DOCUMENT}` }, "a.tex", "xelatex"],
  [{ "a.tex": `% !TEX program = lualatex\n${DOCUMENT}` }, "a.tex", "pdflatex"],
  [
    { "main.tex": `${DOCUMENT}\\input{书/一}`, "书/一.tex": "\\a", "书/印刷.tex": "\\def\\a{4}\\input{../main}" },
    "书/印刷.tex",
    "pdflatex"
  ],
  [
    {
      "talk.tex": `${DOCUMENT}\\ifdefined\\a`,
      "talk-print.tex": "\\def\\a{4}\\PassOptionsToClass{handout}{beamer}\\input{talk}"
    },
    "talk.tex",
    "pdflatex"
  ],
  [{ "main.tex": "\\input{class}\\begin{document}", "class.tex": "\\documentclass{book}" }, "main.tex", "pdflatex"],
  [
    { "main.tex": `${DOCUMENT}\\input{手册}`, "手册.tex": "\\verb|\\input{main}| % \\input{main}" },
    "main.tex",
    "pdflatex"
  ],
  [
    {
      "main.tex": "\\input{tex/class}\\begin{document}",
      "tex/class.tex": "\\documentclass{book}",
      "tex/a/b/figure.tex": DOCUMENT
    },
    "main.tex",
    "pdflatex"
  ],
  [{ "check.tex": DOCUMENT, "thesis.tex": `${DOCUMENT}\\makecover` }, "thesis.tex", "pdflatex"],
  [{ "a.tex": `${DOCUMENT}\\usepackage{pst-plot}` }, "a.tex", "xelatex"],
  [{ "a.tex": `${DOCUMENT}\\includegraphics[width=1cm]{图/结构}\\label{图}` }, "a.tex", "pdflatex"],
  [{ "main.tex": DOCUMENT, "letter.tex": `${DOCUMENT}\\usepackage{fontspec}正文` }, "main.tex", "pdflatex"],
  [
    { "main.tex": `${DOCUMENT}\\chapterof{一}\\def\\chapterof#1{\\input{书/#1}}`, "书/一.tex": "正文" },
    "main.tex",
    "xelatex"
  ]
])("the main file and engine of %j", ([files, mainFile, engine]) => {
  // The texts keep the order in which they are written above, so simply taking the first file
  // would fail in many cases.
  const texts = Object.entries(files).map(([path, text]) => ({ path, text }))
  expect(guessEntryPoint(texts)).toEqual({ mainFile, engine })
})
