// These tests import through the real worker and client. The routes are those of the local services, and some scripted
// ones.

import { randomBytes, randomUUID } from "node:crypto"
import { readdirSync, symlinkSync, writeFileSync } from "node:fs"
import { basename, join } from "node:path"
import { expect, onTestFinished, test, vi } from "vitest"
import type { DocumentImportMode, DocumentImportProgress } from "#common/cloud/import.ts"
import { recordOf } from "#common/json.ts"
import { LOCAL_BACKEND } from "#common/product.ts"
import { type ApproveLatex, importSelectedDocuments } from "#desktop/cloud/import/batch.ts"
import { importSelectedLatexSource } from "#desktop/cloud/import/latex/import.ts"
import { MEGABYTE } from "#desktop/cloud/import/limits.ts"
import { projectOf } from "#desktop/cloud/latex/project.ts"
import { withLocalServices } from "#desktop/cloud/local-name.ts"
import { saveResponse } from "#desktop/cloud/save-file.ts"
import { newClient, signedInClient, signIn } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"
import { serveWriting } from "#test/cloud/writing.ts"
import { openLocal } from "#test/local/services.ts"
import { scratchFolder } from "#test/scratch.ts"
import { zipOf } from "#test/zip.ts"

vi.setConfig({ testTimeout: 30_000 })

const IMPORT = "/latex/projects/import"
/**
 * `ch/one` exists in `PAPER`, but `fig` does not. There is no `refs.bib` either, yet the expected
 * notice names only `fig`, since the folder has a `main.bbl`.
 */
const MAIN = "\\documentclass{article}\\input{ch/one}\\includegraphics{fig}\\bibliography{refs}"
/**
 * The PDF is an output and `.env` is private, so neither may be offered for confirmation or
 * uploaded.
 */
const PAPER = { "main.tex": MAIN, "ch/one.tex": "一", "main.bbl": "文献", "main.pdf": "%PDF", ".env": "KEY=1" }

const status = (code: number) => () => new Response(null, { status: code })

/**
 * Gives each test its own cloud, signed-in client and folder. The runs of one test share the
 * signal of `stop`, so once it is aborted, it stays aborted for later runs too.
 */
async function start(files: Record<string, string>) {
  const cloud = await openCloud()
  // Registered at once, so that the cloud is closed even if a later step of the setup fails.
  onTestFinished(() => cloud[Symbol.asyncDispose]())
  const client = await signedInClient(cloud)
  const { userID: accountID } = await client.status()
  const root = scratchFolder(files)
  // Agrees to everything unless a test overrides it, and records what the user would have been
  // asked.
  const approve = vi.fn<ApproveLatex>(async () => true)
  const stop = new AbortController()
  const run = (mode: DocumentImportMode, ...names: string[]) =>
    importSelectedDocuments(
      client,
      { paths: names.map((name) => join(root, name)), mode, accountID, abort: stop.signal },
      approve
    )
  // Lists only files, since the project's listing contains directories as well.
  const stored = async (id = "") => (await client.latexFiles(id)).flatMap((file) => (file.directory ? [] : file.path))
  return { cloud, client, root, approve, stop, run, stored }
}

test("a folder is uploaded without outputs, links and private files, and what it lacks is only a notice", async () => {
  const { cloud, root, approve, run, stored } = await start(PAPER)
  // The link leads out of the folder. Following it would upload a file that the user hasn't
  // chosen.
  symlinkSync("/etc/hosts", join(root, "hosts.tex"))
  const name = basename(root)
  const batch = await run("latex-folder", ".")
  expect(batch).toEqual({
    documents: [{ kind: "latex", id: expect.any(String), title: name, path: "main.tex" }],
    issues: [{ name, detail: "没有找到源码引用的这些文件，编译时可能报错：fig" }],
    notSubmitted: []
  })
  // The user must see exactly the files that are stored afterwards, so this list and the next one
  // have the same three members.
  expect(approve).toHaveBeenCalledExactlyOnceWith(name, ["ch/one.tex", "main.tex", "main.bbl"])
  const id = batch.documents[0]?.id
  expect((await stored(id)).sort()).toEqual(["ch/one.tex", "main.bbl", "main.tex"])
  // A single upload follows the creation of the project, not one for each of the three files.
  expect(cloud.seen("POST", `/latex/projects/${id}/files/upload`)).toHaveLength(1)
})

test("what only a template's tests lack isn't reported", async () => {
  const { root, run } = await start({})
  // Both files could be a main file, but only the one in `test` refers to something missing. The
  // project uses `main.tex`, so `regression` doesn't matter.
  const files = { "main.tex": "\\documentclass{article}", "test/a.tex": "\\documentclass{article}\\input{regression}" }
  writeFileSync(join(root, "模板.zip"), await zipOf(files))
  expect(await run("files", "模板.zip")).toMatchObject({ documents: [{ title: "模板", path: "main.tex" }], issues: [] })
})

test("a single chosen file needs no confirmation, a declined one is not uploaded, and duplicates count once", async () => {
  // `b.tex` includes `c.tex`, so the user would upload more than the chosen file and has to
  // confirm it. `独.TEX` stands alone, and its extension counts despite the capitals.
  const { cloud, root, approve, run } = await start({ "独.TEX": "", "b.tex": "\\input{c}", "c.tex": "", "d.exe": "" })
  writeFileSync(join(root, "包.zip"), await zipOf({ "稿/论文.tex": "\\documentclass{article}" }))
  // Leads to a file that is chosen as well, so both names together must give one document.
  symlinkSync("独.TEX", join(root, "link.tex"))
  // Every question is declined, so whatever is imported here has been imported without asking.
  approve.mockResolvedValue(false)
  expect(await run("files", "独.TEX", "link.tex", "b.tex", "d.exe", "gone.tex", "包.zip")).toMatchObject({
    documents: [{ path: "独.TEX" }, { title: "包", path: "论文.tex" }],
    issues: [{ name: "d.exe" }, { name: "gone.tex" }],
    notSubmitted: ["b.tex"]
  })
  // One creation for `独.TEX` and one for the archive. The link and the declined file cause none.
  expect(cloud.seen("POST", IMPORT)).toHaveLength(2)
})

test("the chosen file becomes the main file, and errors after the project's creation are only warnings", async () => {
  // The source refers to `main.tex`, so both files are uploaded, and the project must be told that
  // `稿.tex` is the main one.
  const { cloud, run } = await start({
    "稿.tex": "\\lstinputlisting{main.tex}\\bibliography{a}",
    "main.tex": "",
    "稿.bbl": ""
  })
  expect(await run("files", "稿.tex")).toMatchObject({ documents: [{ path: "稿.tex" }], issues: [] })
  // From here on the project can still be created, but the steps after it fail. The document must
  // be returned nevertheless, with `main.tex` as its main file, because the change to `稿.tex`
  // didn't succeed.
  cloud.answer("PATCH", "/latex/projects/{id}", status(500))
  cloud.answer("GET", "/latex/projects/{id}/files", status(500))
  expect(await run("files", "稿.tex")).toMatchObject({
    documents: [{ path: "main.tex" }],
    issues: [
      { detail: expect.stringMatching(/^稿.bbl 补传失败/) },
      { detail: expect.stringMatching(/^主文件设为 稿.tex 失败/) }
    ]
  })
})

// With 413 and 507 the service has clearly refused the project. After 504, or a success without an
// id, the project may exist, so the issue is marked as unconfirmed.
test.for([
  [413, /^文件太大/, undefined],
  [507, /^存储空间已满/, undefined],
  [504, /^LaTeX 导入结果不确定/, true],
  [204, /^导入结果缺少项目编号/, true]
] as const)(
  "a creation that is answered with status %i gets a fitting message, and is not repeated",
  async ([code, detail, isUnconfirmed]) => {
    const { cloud, run } = await start({ "a.tex": "" })
    cloud.answer("POST", IMPORT, status(code))
    const [issue] = (await run("files", "a.tex")).issues
    expect([issue?.detail, issue?.isUnconfirmed]).toEqual([expect.stringMatching(detail), isUnconfirmed])
    // Sending it again could create a second project.
    expect(cloud.seen("POST", IMPORT)).toHaveLength(1)
  }
)

test("nothing is uploaded if the account changes or the import is aborted during the confirmation", async () => {
  const { cloud, client, approve, stop, run } = await start({ "a/a.tex": "", "b/b.tex": "" })
  const own = signIn(cloud)
  // The account changes while the question is open, so a check made only before the question would
  // miss it.
  approve.mockImplementationOnce(() => client.adopt({ ...own, userID: "other" }).then(() => true))
  expect((await run("latex-folder", "a")).issues).toEqual([{ name: "a", detail: "账号已切换，未导入" }])
  await client.adopt(own)
  // The user agrees, but the import has been aborted by then, and the abort must win.
  approve.mockImplementationOnce(async () => (stop.abort(), true))
  expect(await run("latex-folder", "a", "b")).toMatchObject({ documents: [], notSubmitted: ["b"] })
  // Covers both attempts: neither has sent a request to the cloud.
  expect(cloud.requests).toEqual([])
})

test("an import never overwrites files of an existing project, and a missing write permission stops it", async () => {
  const { cloud, client, root } = await start(PAPER)
  const { id } = projectOf(await client.ecosystem("latex.create", { title: "旧稿", engine: "xelatex" }))
  // The paper lacks `fig`, so it is accepted only with `allowIncomplete`.
  const upload = () =>
    importSelectedLatexSource(
      client,
      { source: join(root, "main.tex"), projectID: id, allowIncomplete: true },
      { abort: new AbortController().signal }
    )

  // `answer` returns a function that withdraws the scripted answer. The first refused file ends
  // the upload, so the other two are listed as not submitted.
  const allow = cloud.answer("POST", "/latex/projects/{id}/files/upload", status(403))
  expect(await upload()).toMatchObject({ stopped: "rejected", not_submitted: ["main.tex", "main.bbl"] })
  allow()
  // The new project already has a `main.tex`, so only `ch/one.tex` and `main.bbl` are created.
  expect(await upload()).toMatchObject({
    summary: { created: 2, exists: 1, failed: 0 },
    missing_files: [{ target: "fig" }]
  })
  // `ctexart` comes from the project's own file, while the local `main.tex` uses `article`.
  // Finding it proves that the file wasn't replaced.
  expect(recordOf(await client.latexRead(id, "main.tex"))["content"]).toContain("ctexart")
})

test("without a cloud, a source and an export of more than 50 MB can be imported", { timeout: 120_000 }, async () => {
  const local = await openLocal()
  const client = newClient({
    backend: LOCAL_BACKEND,
    fetch: withLocalServices(fetch, { QUORVEL_LOCAL_URL: local.url })
  })
  const { user, access_token: access, refresh_token: refresh } = local.services.tokens.issue()
  await client.adopt({ account: user.id, userID: user.id, access, refresh })
  const root = scratchFolder({ "论文/main.tex": "\\documentclass{article}\\includegraphics{fig}" })
  // Random bytes hardly compress, so the exported archive exceeds 50 MB as well.
  const picture = randomBytes(51 * MEGABYTE)
  writeFileSync(join(root, "论文/fig.png"), picture)
  async function imported(name: string, mode: DocumentImportMode) {
    const percents: number[] = []
    const input = { paths: [join(root, name)], mode, accountID: user.id, abort: new AbortController().signal }
    // A report without a percentage counts as 0, so one that came after a higher value would fail
    // the check of the order.
    const onProgress = ({ percent = 0 }: DocumentImportProgress) => void percents.push(percent)
    const { documents, issues } = await importSelectedDocuments(client, { ...input, onProgress }, async () => true)
    expect(issues).toEqual([])
    // The progress may pause, but must not go back.
    expect(percents).toEqual(percents.toSorted((one, other) => one - other))
    const { files } = local.services.latex
    const id = documents[0]?.id ?? ""
    // Compares the stored bytes with the original, which would reveal parts that were lost or
    // joined in the wrong order.
    expect(picture.equals(files.bytes(files.get(id, "fig.png")))).toBe(true)
    return { project_id: id, percents }
  }

  // The services are asked how far they are. A fast computer has imported the second one before.
  const { project_id, percents } = await imported("论文", "latex-folder")
  expect(percents.length).toBeGreaterThan(1)
  const exported = await client.ecosystemFile("latex.download", { project_id })
  // The second import uses the export of the first, so the picture has to survive the whole round
  // trip.
  await saveResponse(exported, join(root, "导出.zip"), () => undefined)
  await imported("导出.zip", "files")
  // No partial upload may remain once both imports are done.
  expect(readdirSync(join(local.directory, "uploads"))).toEqual([])
})

test("writing files share one project; a refused file is skipped, and an unknown outcome stops the import", async () => {
  // The order matters, as the files are imported in it: the text file with the unknown outcome
  // comes before the presentation, which must therefore not be sent.
  const files = {
    "空.md": "",
    "数据.csv": "名,值\n甲,1.5",
    "拒.md": "a",
    "稿.docx": "b",
    "断.txt": "c",
    "余.pptx": "d"
  }
  const { cloud, run } = await start(files)
  const project_id = randomUUID()
  cloud.answer("POST", "/writing/projects", () => ({ project: { id: project_id } }))
  // The table arrives here as JSON content, whereas the other files go to the upload route below.
  cloud.answer("POST", "/writing/documents", () => ({
    document: { id: "d1", project_id, title: "数据", doc_type: "spreadsheet" }
  }))
  cloud.answer("POST", "/writing/documents/upload", async ({ form }) => {
    const { fields, files } = await form(10_000)
    const name = files[0]?.name
    if (name !== "稿.docx") return status(name === "拒.md" ? 422 : 502)()
    // The title repeats the bytes received, so the expected title "b" shows that the content of
    // `稿.docx` has arrived.
    return { document: { id: "d2", project_id: fields.get("project_id"), title: String(files[0]?.bytes) } }
  })

  expect(await run("files", ...Object.keys(files))).toEqual({
    documents: [
      { kind: "word", id: "d1", title: "数据", docType: "spreadsheet" },
      { kind: "word", id: "d2", title: "b", docType: "prose" }
    ],
    issues: [
      { name: "空.md", detail: "不是普通文件或文件为空" },
      { name: "拒.md", detail: "Quorvel接口失败（HTTP 422）" },
      { name: "断.txt", detail: expect.stringContaining("结果不确定"), isUnconfirmed: true }
    ],
    notSubmitted: ["余.pptx"]
  })
  // The project is named after the first file that is really sent. The empty `空.md` comes earlier,
  // but gives neither a name nor a project.
  expect(cloud.seen("POST", "/writing/projects").map(({ body }) => body)).toEqual([{ name: "数据" }])
  // Rows and columns count from 0, so 1.5 in the second line and second column is cell 1, 1. It
  // must be a number, not text.
  expect(cloud.seen("POST", "/writing/documents")[0]?.body).toMatchObject({
    project_id,
    doc_type: "spreadsheet",
    content_json: { sheets: { sheet1: { cellData: { 1: { 1: { v: 1.5 } } } } } }
  })
})

// After 402 or 413 the document certainly wasn't stored, so its empty project is removed. After
// 502 it may have been, so the project has to stay.
test.each([
  { status: 402, detail: /^金币不足/, leaves: 0 },
  { status: 413, detail: /^文件太大/, leaves: 0 },
  { status: 502, detail: /结果不确定/, leaves: 1 }
])(
  "a document that is refused with status $status leaves $leaves empty projects, which the next attempt fills",
  async (given) => {
    const { cloud, run } = await start({ "稿.docx": "a", "余.pptx": "b" })
    const { projects } = serveWriting(cloud)
    const accept = cloud.answer("POST", "/writing/documents/upload", status(given.status))
    const { issues } = await run("files", "稿.docx", "余.pptx")
    expect(issues[0]?.detail).toMatch(given.detail)
    // A deleted project stays in the map with `deleted_at` set, so it has to be filtered out.
    const shownProjects = () => [...projects.values()].filter(({ deleted_at }) => !deleted_at)
    expect(shownProjects()).toHaveLength(given.leaves)

    accept()
    expect((await run("files", "稿.docx")).documents).toMatchObject([{ title: "稿" }])
    // Holds in every case: a project that was left is used again, and one that was removed is
    // replaced by a new one.
    expect(shownProjects()).toHaveLength(1)
  }
)

test("the local services report that they can't import writing files", async () => {
  const { run } = await start({ "a.md": "a", "b.md": "b" })
  // The first file ends the import, so the second is listed as not submitted instead of causing
  // the same issue again.
  expect(await run("files", "a.md", "b.md")).toEqual({
    documents: [],
    issues: [{ name: "a.md", detail: "当前连接的服务不支持导入这类文件，未导入" }],
    notSubmitted: ["b.md"]
  })
})
