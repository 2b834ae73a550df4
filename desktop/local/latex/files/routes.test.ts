import { expect, test } from "vitest"
import * as z from "zod/mini"
import { LOCAL_BACKEND } from "#common/product.ts"
import { openLocal } from "#test/local/services.ts"

test("a project can be restored from the trash, and purged only from there", async () => {
  const { call, createProject, services } = await openLocal()
  const thesis = await createProject({ "章节/一.tex": "正文" }, "100% 的 C#")
  const notes = await createProject()
  expect((await thesis.read("main.tex")).content).toContain("\\title{100\\% 的 C\\#}")
  const listed = async (path: string) => (await call("GET", path)).body
  await thesis.call("PATCH", "", { title: "学位论文", main_file: "章节/一.tex" })
  const record = { id: thesis.id, title: "学位论文", engine: "xelatex", main_file: "章节/一.tex", my_role: "owner" }
  expect(await listed("/latex/projects?limit=1")).toMatchObject([record])
  expect(await listed("/latex/projects?offset=1")).toMatchObject([{ id: notes.id }])
  expect((await thesis.call("PATCH", "", { main_file: "missing.tex" })).status).toBe(404)
  expect((await thesis.call("DELETE", "/permanent")).status).toBe(404)

  await thesis.call("DELETE")
  expect(await listed("/latex/projects")).toHaveLength(1)
  expect(await listed("/latex/trash")).toMatchObject([
    { ...record, kind: "latex", deleted_at: expect.any(String), purge_at: null }
  ])
  expect((await thesis.upload("b.tex", "")).status).toBe(404)
  await thesis.call("POST", "/restore")
  expect((await thesis.read("章节/一.tex")).content).toBe("正文")

  await thesis.call("DELETE")
  await thesis.call("DELETE", "/permanent")
  expect(await listed("/latex/trash")).toEqual([])
  expect(services.database.all("SELECT DISTINCT project_id FROM latex_file")).toEqual([{ project_id: notes.id }])
})

test("a text is overwritten only with the current version number, and is stored unchanged", async () => {
  const project = await (await openLocal()).createProject({ "a.tex": "一" })
  const write = (content: string, expected_version?: number) =>
    project.call("PUT", "/files/a.tex", { content, expected_version })
  const unusual = "\uFEFF二\r\n𝑥\0终"
  expect((await write(unusual, 1)).body).toMatchObject({ version: 2 })
  expect([(await write("三", 1)).status, (await write("三")).status]).toEqual([409, 409])
  expect((await write(unusual, 2)).body).toMatchObject({ version: 2 })
  expect(await project.read("a.tex")).toMatchObject({ content: unusual, version: 2 })
  await write("", 2)
  expect(await project.read("a.tex")).toMatchObject({ content: "", version: 3 })
})

test("a path is refused if some file systems couldn't store it beside the other files", async () => {
  const project = await (await openLocal()).createProject({ "fig/a.tex": "" })
  const cases: [path: string, status: number][] = [
    ["../x.tex", 400],
    ["/x.tex", 400],
    ["图/aux.tex", 400],
    [`${"长".repeat(86)}.tex`, 400],
    ["main.tex", 409],
    ["Main.tex", 409],
    ["main.tex/x.tex", 409],
    ["fig", 409],
    ["Fig/b.tex", 409],
    ["fig\\cafe\u0301.tex", 200],
    ["fig/caf\u00e9.tex", 409]
  ]
  for (const [path, status] of cases)
    expect([path, (await project.call("POST", "/files", { path })).status]).toEqual([path, status])
  expect((await project.call("PUT", "/files/fig", { is_directory: true })).body).toMatchObject({ is_directory: true })
  expect((await project.call("DELETE", "/files/fig")).status).toBe(409)
  expect(await project.paths()).toEqual(["fig", "fig/a.tex", "fig/caf\u00e9.tex", "main.tex"])
})

test("a file of an earlier version, whose name Windows can't open, can be read and renamed", async () => {
  const local = await openLocal()
  const project = await local.createProject({ "图/旧.tex": "旧" })
  local.services.database.run("UPDATE latex_file SET path = '图/aux.tex' WHERE path = '图/旧.tex'")
  expect(await project.read("图/aux.tex")).toMatchObject({ content: "旧" })
  const rename = (old_path: string, new_path: string) => project.call("POST", "/rename", { old_path, new_path })
  expect((await rename("图", "图片")).status).toBe(200)
  expect((await rename("图片/aux.tex", "图片/新.tex")).status).toBe(200)
  expect(await project.paths()).toEqual(["main.tex", "图片/新.tex"])
})

test("a renamed main file is still the main file, and a restored file never overwrites another one", async () => {
  const project = await (await openLocal()).createProject({ "a.tex": "旧" })
  const rename = (old_path: string, new_path: string, expected_version?: number) =>
    project.call("POST", "/rename", { old_path, new_path, expected_version })
  expect([(await rename("main.tex", "A.tex")).status, (await rename("main.tex", "b.tex", 7)).status]).toEqual([
    409, 409
  ])
  expect((await rename("main.tex", "Main.tex", 1)).body).toMatchObject({ renamed: true, path: "Main.tex" })
  expect((await project.call("GET")).body).toMatchObject({ main_file: "Main.tex" })

  const { id } = await project.read("a.tex")
  await project.call("DELETE", "/files/a.tex")
  await project.upload("a.tex", "新")
  expect((await project.call("GET", "/trash")).body).toMatchObject({ files: [{ id, path: "a.tex", purge_at: null }] })
  expect((await project.call("POST", `/trash/${id}/restore`)).status).toBe(409)
  await rename("a.tex", "b.tex")
  await project.call("POST", `/trash/${id}/restore`)
  expect([(await project.read("a.tex")).content, (await project.read("b.tex")).content]).toEqual(["旧", "新"])
})

test("a folder is renamed with its content, or not at all", async () => {
  const project = await (await openLocal()).createProject({ "章/一.tex": "", "章/图/a.png": "", "章节/二.tex": "" })
  await project.call("PATCH", "", { main_file: "章/一.tex" })
  const rename = async (old_path: string, new_path: string) =>
    (await project.call("POST", "/rename", { old_path, new_path })).status
  const refused = [await rename("章", "章节"), await rename("章", "main.tex"), await rename("章", "章/内")]
  expect([...refused, await rename("无", "有"), await rename("章", "正文")]).toEqual([409, 409, 400, 404, 200])
  expect(await project.paths()).toEqual(["main.tex", "正文/一.tex", "正文/图/a.png", "章节/二.tex"])
  expect((await project.call("GET")).body).toMatchObject({ main_file: "正文/一.tex" })

  const nested = await (await openLocal()).createProject({ "a/b/b/x.tex": "内", "a/b/x.tex": "外" })
  expect((await nested.call("POST", "/rename", { old_path: "a/b", new_path: "a" })).status).toBe(200)
  expect([(await nested.read("a/b/x.tex")).content, (await nested.read("a/x.tex")).content]).toEqual(["内", "外"])
})

test.for([
  ["图/结果 1.svg", Buffer.from("<svg/>"), "image/svg+xml"],
  ["损坏.tex", Buffer.concat([Buffer.from("很长的一篇论文"), Buffer.of(0xff)]), "application/octet-stream"]
] as const)("%s is an asset, and is stored unchanged", async ([path, bytes, type]) => {
  const { url, createProject } = await openLocal()
  const project = await createProject()
  const { storage_url } = z.object({ storage_url: z.string() }).parse((await project.upload(path, bytes)).body)
  expect((await project.call("PUT", `/files/${path}`, { content: "", expected_version: 1 })).status).toBe(409)
  const answer = await fetch(storage_url.replace(LOCAL_BACKEND, url))
  expect([answer.headers.get("content-type"), Buffer.from(await answer.arrayBuffer())]).toEqual([type, bytes])
})
