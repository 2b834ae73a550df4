/*
 * Runs the client's LaTeX operations against a test cloud, and checks their results, their errors
 * and the requests that arrived. Tests that need a cloud call `openProject`, which creates a
 * project and then empties the request log, so that the log holds only the test's own traffic.
 * `cloud.answer` replaces the reply of one endpoint, to play a role, a foreign row or a lookup
 * result. The test of job selection needs no cloud and passes plain records to the function.
 */
import { expect, test } from "vitest"
import type { QuorvelClient } from "#desktop/cloud/client.ts"
import { latestLatexJob } from "#desktop/cloud/latex/pdf.ts"
import { projectOf } from "#desktop/cloud/latex/project.ts"
import { newClient, signedInClient } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"

/**
 * A well-formed id, so that the id check passes and a case reaches the check that it is about. The
 * project that `openProject` creates has its own id.
 */
const P = "0b9f6f0e-5c1d-4c58-9d52-3f1d6a7b8c90"
const POINT = { page: 1, x: 2, y: 3 }
const job = (id: string, more: object = {}) => ({ id, status: "success", pdf_url: "https://s.test/a.pdf", ...more })
const picture = (path: string) => ({ path, name: "图.png", mimeType: "", bytes: new Uint8Array([0x89, 0xff]) })
/**
 * The spread comes last, so a case can add `editIDs` or replace `batchID`. With an empty selection
 * the request is valid as far as the role check.
 */
const accept = (selection: object) => ({ selection: { batchID: "b", ...selection }, action: "accept" as const })

async function openProject() {
  const cloud = await openCloud()
  const client = await signedInClient(cloud)
  const { id } = projectOf(await client.ecosystem("latex.create", { title: "论文", engine: "xelatex" }))
  // Creating the project has already sent requests. Setting the length empties the same array that
  // the cloud records into, which a new array wouldn't do.
  cloud.requests.length = 0
  // Handing on the cloud's dispose method lets `await using` close it at the end of a test, even
  // when an assertion fails.
  return { cloud, client, id, [Symbol.asyncDispose]: cloud[Symbol.asyncDispose] }
}

// Several rows expect the same message, so `%#` adds the row's index to tell their titles apart.
// `toThrow` looks for the text within the message, so part of it is enough.
test.each<[string, (client: QuorvelClient) => Promise<unknown>]>([
  ["项目标识不合法", (client) => client.deleteLatexProject("../writing")],
  ["项目标识不合法", (client) => client.purgeLatexProject(`${P}/..`)],
  ["编译入口无效", (client) => client.compileReviewedLatex(P, "./main.tex")],
  ["编译入口无效", (client) => client.compileReviewedLatex(P, "refs.bib")],
  ["编译任务无效", (client) => client.latexSynctex(P, POINT, "a/b")],
  ["编译任务无效", (client) => client.cancelLatexCompile(P, "..", "user-1")],
  ["定位请求无效", (client) => client.latexSynctex(P, { ...POINT, x: NaN })],
  ["定位请求无效", (client) => client.latexSynctexView(P, { file: "../a.tex", line: 1 })],
  ["必须指定一个批次", (client) => client.reviewLatexEdits(P, accept({ editIDs: ["a"] }))],
  ["必须指定一个批次", (client) => client.reviewLatexEdits(P, accept({ batchID: "b".repeat(201) }))],
  ["路径不合法", (client) => client.createLatexFolder(P, "a/../..")],
  ["账号已切换", (client) => client.uploadLatexFile(P, picture("a.png"), "user-2")]
])("the error %s is thrown before anything is sent (%#)", async (message, operation) => {
  await using project = await openProject()
  await expect(operation(project.client)).rejects.toThrow(message)
  expect(project.cloud.requests).toEqual([])
})

test("a viewer can't change a LaTeX project, and an editor can't delete it", async () => {
  await using project = await openProject()
  const { cloud, client } = project
  // This role lets the client read the project, so the refusals below come from the role and not
  // from a failed request.
  cloud.answer("GET", "/latex/projects/{id}", () => ({ id: P, my_role: "viewer" }))
  await expect(client.uploadLatexFile(P, picture("a.png"))).rejects.toThrow("没有写入权限")
  await expect(client.reviewLatexEdits(P, accept({}))).rejects.toThrow("没有审阅权限")
  cloud.answer("GET", "/latex/projects/{id}", () => ({ id: P, my_role: "editor" }))
  await expect(client.deleteLatexProject(P)).rejects.toThrow("仅项目所有者")
  // Reading the role takes GET requests, so those are allowed. Any other method would mean that a
  // refused change was sent.
  expect(cloud.requests.filter(({ method }) => method !== "GET")).toEqual([])
})

test("only projects in this account's trash can be restored or deleted for good", async () => {
  await using project = await openProject()
  const { cloud, client, id } = project
  // The project is still live at this point, so it isn't in the trash and can't be purged. The
  // steps after it depend on their order: delete, find it in the trash, restore, find it in the
  // normal list.
  await expect(client.purgeLatexProject(id)).rejects.toThrow("不在当前账号回收站中")
  await client.deleteLatexProject(id)
  expect(await client.latexTrashedProjects()).toMatchObject([{ id, title: "论文", purgeAt: null }])
  await client.restoreLatexProject(id)
  expect(await client.latexProjects({ offset: 0, limit: 10 })).toMatchObject([{ id, mainFile: "main.tex" }])

  // The two kinds of unexpected row are treated differently. One of another kind is dropped, so
  // two rows give one project, but one that belongs to another user makes the whole call fail.
  const row = { id, kind: "latex", deleted_at: "now" }
  cloud.answer("GET", "/latex/trash", () => [row, { kind: "writing" }])
  expect(await client.latexTrashedProjects()).toHaveLength(1)
  cloud.answer("GET", "/latex/trash", () => [row, { ...row, user_id: "user-2" }])
  await expect(client.latexTrashedProjects()).rejects.toThrow("身份异常")
})

test("the files of one transfer share a listing, and receipts stay correct if it is out of date", async () => {
  await using project = await openProject()
  const { cloud, client, id } = project
  const upload = async (path: string, by = client) => (await by.uploadLatexFile(id, picture(path))).outcome

  for (const path of ["图/a.png", "图/b.png", "图/子/c.png"]) expect(await upload(path)).toBe("created")
  // A backslash counts as a slash, so this is the file "图/a.png" that was uploaded first.
  expect(await upload("图\\a.png")).toBe("exists")
  expect(await client.createLatexFolder(id, "图/子")).toEqual({ path: "图/子", outcome: "exists" })
  expect(await client.createLatexFolder(id, "附 录#1")).toEqual({ path: "附 录#1", outcome: "created" })
  await expect(upload("图/a.png/d.png")).rejects.toThrow("父路径已被文件占用")
  // Both reads come before the first write, so no later step fetches the listing again. The three
  // POST requests are the uploads and the PUT is the new folder. The two "exists" receipts and the
  // refused path sent nothing.
  expect(cloud.requests.map(({ method }) => method).join()).toBe("GET,GET,POST,POST,POST,PUT")

  // The file is deleted through the general `ecosystem` call, and the next upload must still
  // report "created" and not rely on a listing that has the file.
  await client.ecosystem("latex.delete_file", { project_id: id, path: "图/a.png" })
  expect(await upload("图/a.png")).toBe("created")
  // A second client adds the file, so the first client's listing doesn't have it. The receipt must
  // say "exists" all the same.
  await upload("e.png", newClient(client.config))
  expect(await upload("e.png")).toBe("exists")
})

test("the PDF comes from the successful job that finished last", () => {
  const jobs = [
    job("a"),
    job("b", { finished_at: "2" }),
    job("c", { finished_at: "2" }),
    job("d", { status: "failed", finished_at: "3" })
  ]
  // "b" and "c" finished at the same time, so the one listed first wins. "a" has no finishing time
  // and sorts before both, and "d" ended later but failed.
  expect(latestLatexJob(jobs)["id"]).toBe("b")
  expect(() => latestLatexJob([{ status: "queued" }])).toThrow("尚未完成")
  expect(() => latestLatexJob([job("a", { pdf_url: "" })])).toThrow("还没有成功编译")
})

test("a PDF is downloaded only from the sign-in service's storage, and without a token", async () => {
  await using project = await openProject()
  const { cloud, client } = project
  const stored = job("a", { pdf_url: `${cloud.url}/a.pdf` })
  cloud.answer("GET", "/a.pdf", () => new Response("%PDF-"), { isPublic: true })
  // The default address in `job` has another origin than the sign-in service. Next, the stored
  // address is refused for a client that was made without this cloud's settings.
  await expect(client.latexPdf([job("a")])).rejects.toThrow("不在受信任")
  await expect(newClient().latexPdf([stored])).rejects.toThrow("不在受信任")
  await expect(client.latexPdf([{ ...stored, artifact_available: false }])).rejects.toThrow("过期清理")
  expect(await (await client.latexPdf([stored])).text()).toBe("%PDF-")
  // The list has a single entry, so the three refused downloads sent nothing, and the one that
  // succeeded carried no authorization header.
  expect(cloud.requests.map(({ headers }) => headers.authorization)).toEqual([undefined])
})

test.each<[unknown, unknown, unknown]>([
  [
    { file: "./章节/a.tex", line: 4, ...POINT, width: 5 },
    { file: "章节/a.tex", line: 4 },
    { ...POINT, width: 5, height: 0 }
  ],
  [{ file: "a.tex", line: 2.5, ...POINT, page: 0 }, null, null],
  [undefined, null, null]
])("SyncTeX's answer %j is converted to a source line and to a box in the newest PDF", async (answer, source, box) => {
  await using project = await openProject()
  const { cloud, client } = project
  // Neither lookup below passes a job id, so "j1" must be found through this status list.
  cloud.answer("GET", "/latex/projects/{id}/compile/status", () => [job("j1")])
  cloud.answer("POST", "/latex/projects/{id}/compile/j1/synctex", () => answer)
  cloud.answer("POST", "/latex/projects/{id}/compile/j1/synctex/view", () => answer)
  expect(await client.latexSynctex(P, POINT)).toEqual(source)
  expect(await client.latexSynctexView(P, { file: "./main.tex", line: 1 })).toEqual(box)
})
