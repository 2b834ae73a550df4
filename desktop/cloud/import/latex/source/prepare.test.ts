/*
 * Runs `prepareSource` and `prepareZip` on real files and checks what they choose, skip or fail to
 * find. A test writes a small LaTeX project to a scratch folder, or builds a zip, and passes it
 * through `prepare` or `prepareArchive`. Reasons and errors are compared with parts of the Chinese
 * messages, so rewording a message can break a test here.
 */
import { symlinkSync, truncateSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { prepareZip } from "#desktop/cloud/import/latex/source/archive.ts"
import { prepareSource } from "#desktop/cloud/import/latex/source/prepare.ts"
import type { SourceRequest } from "#desktop/cloud/import/latex/source/source.ts"
import { MEGABYTE } from "#desktop/cloud/import/limits.ts"
import { scratchFolder } from "#test/scratch.ts"
import { withFalseSize, zipOf } from "#test/zip.ts"

/**
 * The tests for oversized sources use 201 MB, just above this, and expect "200 MB" in the message.
 */
const totalBytes = 200 * MEGABYTE

const document = (body: string) => `\\documentclass{article}${body}`

/**
 * The ending of `source` decides the kind: a .tex path is a main file, anything else a folder.
 * `request` is spread last, so a test can override each default.
 */
async function prepare(source: string, request: Partial<SourceRequest> = {}) {
  const kind = source.endsWith(".tex") ? "main" : "folder"
  const usual = { limit: 10, totalBytes, dropsTopFolder: true, excludePrivate: true }
  const prepared = await prepareSource({ kind, source, ...usual, ...request })
  return { ...prepared, paths: prepared.files.map(({ path }) => path) }
}

function prepareArchive(archive: Uint8Array) {
  const source = join(scratchFolder(), "a.zip")
  writeFileSync(source, archive)
  return prepareZip({ source, totalBytes })
}

// `in` links to a file in the same folder and is taken under the link's own name, so `real.tex`
// isn't listed. `key` looks harmless but links to `.env`. `..a/b` only begins like a parent path:
// it stays inside the folder and is missing because no such file exists.
test("a main file doesn't bring along private files or files outside its folder, even through links", async () => {
  const root = scratchFolder({
    "论文/main.tex": document("\\input{in}\\input{out}\\input{.env}\\input{key}\\input{..a/b}"),
    "论文/real.tex": "",
    "论文/.env": "KEY=1",
    "secret.tex": ""
  })
  // A link's target is relative to the folder that holds the link, so `../secret.tex` is the file
  // beside `论文`.
  for (const [name, target] of Object.entries({ in: "real.tex", out: "../secret.tex", key: ".env" }))
    symlinkSync(target, join(root, "论文", `${name}.tex`))
  const { paths, missing } = await prepare(join(root, "论文/main.tex"))
  expect(paths).toEqual(["in.tex", "main.tex"])
  expect(missing.map(({ target }) => target)).toEqual(["out", ".env", "key", "..a/b"])
})

// The survey shows that the word "password" in a name isn't enough to exclude a file.
test("a folder is imported without the files that hold keys or passwords", async () => {
  const keys = { "邮箱密码.txt": "", "api_key.json": "", "ssl/server.key": "", ".netrc": "" }
  const root = scratchFolder({ "main.tex": document(""), "data/password-survey.csv": "", ...keys })
  expect((await prepare(root)).paths.toSorted()).toEqual(["data/password-survey.csv", "main.tex"])
})

// `丙.sty` lies beside a package that is used, but no document asks for it, so it stays behind.
test("a main file brings along the packages that it uses from the project's own texmf folder", async () => {
  const packages = { "texmf/甲.sty": "", "texmf/tex/latex/乙.sty": "", "texmf/tex/latex/丙.sty": "" }
  const root = scratchFolder({ "main.tex": document("\\usepackage{甲,乙}"), ...packages })
  expect((await prepare(join(root, "main.tex"))).paths).toEqual(["main.tex", "texmf/tex/latex/乙.sty", "texmf/甲.sty"])
})

// Neither byte sequence is valid UTF-8 where it stands, so the picture is found only if the text
// is decoded with the right older encoding.
test.for([
  ["old Chinese Windows", Buffer.from("bde1b9b9", "hex"), "结构"],
  ["old European Windows", Buffer.from("é", "latin1"), "é"]
] as const)("a source of %s names its pictures in its own encoding", async ([, bytes, name]) => {
  // The text is cut at the "?" so that the raw bytes can be put there. Within a string, they would
  // be encoded as UTF-8.
  const [before, after] = document("\\includegraphics{?}\\input{a}")
    .split("?")
    .map((part) => Buffer.from(part))
  const root = scratchFolder({ [`${name}.png`]: "", "a.tex": "" })
  writeFileSync(join(root, "main.tex"), Buffer.concat([before!, bytes, after!]))
  const paths = ["a.tex", "main.tex", `${name}.png`]
  expect(await prepare(join(root, "main.tex"))).toMatchObject({ missing: [], paths })
  expect(await prepare(root)).toMatchObject({ missing: [] })
})

test("a single top folder is dropped only for a new project, and a .bbl file that is read is uploaded", async () => {
  const root = scratchFolder({ "稿/main.tex": document("\\input{a}\\input{b.bbl}"), "稿/a.tex": "", "稿/b.bbl": "B" })
  const wrapped = await prepare(root)
  // The uploaded files keep their full paths even when the top folder is dropped. Only the .bbl
  // path is given without it.
  expect(wrapped).toMatchObject({ paths: ["稿/a.tex", "稿/main.tex"], missing: [], bblFiles: [{ path: "b.bbl" }] })
  const plain = await prepare(root, { dropsTopFolder: false })
  expect(plain).toMatchObject({ missing: [], bblFiles: [{ path: "稿/b.bbl" }] })
  // With a single top folder, the files aren't scattered, so there is no layout warning.
  expect(plain.layout).toBeUndefined()
})

// The document names no folder. A folder source searches all its folders, while a main file finds
// `figures` by the beginning of its name.
test("pictures are found in a folder that only a class of TeX names", async () => {
  const root = scratchFolder({ "main.tex": document("\\includegraphics{logo}"), "figures/logo.pdf": "" })
  const found = { missing: [], paths: ["figures/logo.pdf", "main.tex"] }
  for (const source of [root, join(root, "main.tex")]) expect(await prepare(source)).toMatchObject(found)
})

// Three top folders and no .tex beside them cause the warning, although every reference is found.
// The `../` paths stay within the source, so `outside` is empty.
test("a document in a subfolder finds its files relative to itself, with a warning", async () => {
  const main = document("\\input{一}\\graphicspath{{../图/}}\\includegraphics{a}\\lstinputlisting{../码/b.py}")
  const prepared = await prepare(scratchFolder({ "稿/main.tex": main, "稿/一.tex": "", "图/a.png": "", "码/b.py": "" }))
  expect(prepared).toMatchObject({ missing: [], outside: [], layout: expect.stringContaining("顶层没有") })
})

// The backslash is read as a separator, so `a\b.png` collides with `a/b.png`. `main.aux` is left
// out without a reason. Skipped files don't count towards the limit: two files remain, which a
// limit of 2 allows and 1 doesn't.
test("a folder is checked for its limits and for names that a project doesn't allow", async () => {
  const root = scratchFolder({ "main.tex": "", "a/b.png": "", "a\\b.png": "", "什么?.png": "", "main.aux": "" })
  const { paths, skipped } = await prepare(root, { limit: 2 })
  expect(paths).toEqual(["a/b.png", "main.tex"])
  expect(skipped.map(({ reason }) => reason).sort()).toEqual(["与 a/b.png 重名", "路径含项目不支持的字符"])
  await expect(prepare(root, { limit: 1 })).rejects.toThrow("源码目录超过 1 个文件，请缩小导入范围。也可以")
  // Extends the file to 201 MB without having to write its contents. The default limit of 10 files
  // is kept, so only the size can fail.
  truncateSync(join(root, "a/b.png"), 201 * MEGABYTE)
  await expect(prepare(root)).rejects.toThrow("源码目录超过 200 MB")
})

test("file names in an archive from Chinese Windows are decoded", async () => {
  // Each escape in the replacement becomes one byte in latin1, which gives the folder's name in
  // GB18030. The rest of the names is ASCII and the same in both encodings.
  const inGB18030 = (name: string) => Buffer.from(name.replace("图片", "\xCD\xBC\xC6\xAC"), "latin1")
  const files = { "t/main.tex": document("\\includegraphics{图片/a}"), "t/图片/a.png": "", "Thumbs.db": "" }
  const archive = await zipOf(files, { encodeText: inGB18030, useUnicodeFileNames: false, msDosCompatible: true })
  expect(await prepareArchive(archive)).toMatchObject({ missing: [], files: [] })
})

// The archives are built by functions, so each is made only when its own test runs. Level 0 stores
// the text uncompressed: changing one byte then leaves the structure intact, and only the checksum
// can reveal it.
test.for<[string, () => Promise<Buffer<ArrayBuffer>>, string]>([
  ["a path that leads out", () => zipOf({ "main.tex": "", "../a.tex": "" }), "路径不合法（../a.tex）"],
  ["a bomb", async () => withFalseSize(await zipOf({ "a.tex": new Uint8Array(201 * MEGABYTE) })), "解压后超过 200 MB"],
  ["a password", () => zipOf({ "main.tex": "" }, { password: "a" }), "已加密"],
  ["no source", () => zipOf({ "a.png": "" }), "没有 .tex"],
  ["a lost end", async () => (await zipOf({ "main.tex": "" })).subarray(0, 60), "已损坏"],
  [
    "a changed byte",
    async () => (await zipOf({ "a.tex": "a".repeat(200) }, { level: 0 })).fill("b", 100, 101),
    "已损坏"
  ]
])("an archive with %s is refused", async ([, archive, message]) => {
  await expect(prepareArchive(await archive())).rejects.toThrow(message)
})
