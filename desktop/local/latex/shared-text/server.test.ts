import { afterEach, expect, test, vi } from "vitest"
import { openEditor } from "#test/local/editor.ts"
import { type Local, openLocal, spawnLocal } from "#test/local/services.ts"

afterEach(() => vi.restoreAllMocks())

async function editing(local: Local, text: string) {
  const project = await local.createProject({ "a.tex": text })
  const { id } = await project.read("a.tex")
  const editor = openEditor(local, id)
  await editor.saved()
  return { project, id, editor, stored: async () => (await project.read("a.tex")).content }
}

const replacing = (old_text: string, new_text: string, path = "a.tex"): [string, object] => [
  "replace_latex_range",
  { path, expected_version: 1, start: 0, end: 1, old_text, new_text }
]

test("changes of two editors and a request are merged, and all end with the same stored text", async () => {
  const local = await openLocal()
  const { project, id, editor } = await editing(local, "\uFEFFa𝑥b\r\n")
  const peer = openEditor(local, id)
  await peer.saved()
  expect(await project.read("a.tex")).toMatchObject({ content: peer.text(), version: 1 })

  editor.shared.insert(1, "方法")
  await editor.delivered()
  // The latest changes are not stored yet, and still must not be overwritten.
  expect((await project.call("PUT", "/files/a.tex", { content: "", expected_version: 1 })).status).toBe(409)
  await project.call("PUT", "/files/a.tex", { content: "\uFEFF方法a𝑦b\r\n", expected_version: 2 })
  peer.shared.insert(peer.shared.length, "结论")
  const expected = "\uFEFF方法a𝑦b\r\n结论"
  await expect.poll(() => [editor.text(), peer.text()]).toEqual([expected, expected])
  await Promise.all([editor.saved(), peer.saved()])
  expect((await project.read("a.tex")).content).toBe(expected)
})

test("proposals that are accepted in an open file keep what the user types meanwhile", async () => {
  const { project, editor, stored } = await editing(await openLocal(), "一、甲。二、乙。三、丙。\n甲\n")
  const insertion: [string, object] = [
    "insert_latex_text",
    { path: "a.tex", expected_version: 1, after_line: 1, text: "新" }
  ]
  const edits = [replacing("二", "第二部分", "a.tex"), replacing("三", ""), replacing("一", "首先"), insertion]
  await project.operate(edits, { request_id: "1" })
  editor.shared.insert(editor.text().indexOf("\n"), "丁。")
  editor.shared.insert(editor.text().lastIndexOf("甲"), "𝑥")
  const { body } = await project.call("POST", "/pending-edits/accept", { batch_id: "native-1" })
  expect(body).toMatchObject({ accepted: { length: 4 } })
  const expected = "首先、甲。第二部分、乙。、丙。丁。\n新\n𝑥甲\n"
  await expect.poll(editor.text).toBe(expected)
  await editor.saved()
  expect(await stored()).toBe(expected)
})

test("an editor gets the reason if it is refused, and an error if its file is deleted", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => undefined)
  const local = await openLocal()
  const { project, id, editor, stored } = await editing(local, "正文")
  const access = async () => (await local.call("GET", `/latex/hocuspocus/auth?file_id=${id}`)).status
  const stranger = openEditor({ ...local, token: "forged" }, id)
  expect([await stranger.refusal, stranger.text(), await access()]).toEqual(["登录已失效，请重新登录。", "", 200])
  expect(await openEditor(local, "unknown").refusal).toContain("不存在")

  await project.call("DELETE", "/files/a.tex")
  editor.shared.insert(2, "。")
  expect(await editor.failure()).toContain("回收站")
  expect([await openEditor(local, id).refusal, await access()]).toEqual([expect.stringContaining("回收站"), 404])
  await project.call("POST", `/trash/${id}/restore`)
  expect(await stored()).toBe("正文。")
})

test("on a full disk, changes are not reported as saved, and are stored once there is space", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined)
  const local = await openLocal()
  const { database } = local.services
  const { project, id, editor, stored } = await editing(local, "甲")
  const long = "长".repeat(50_000)
  await project.upload("b.tex", "乙")
  await project.operate([replacing("甲", "丙"), replacing("乙", long, "b.tex")], { request_id: "1" })
  database.get("PRAGMA max_page_count = 1")

  const accept = () => project.call("POST", "/pending-edits/accept", { batch_id: "native-1" })
  expect(await accept()).toMatchObject({ status: 507, body: { message: expect.stringContaining("磁盘空间不足") } })
  expect([await stored(), editor.text()]).toEqual(["甲", "甲"])

  editor.shared.insert(1, long)
  expect(await editor.failure()).toContain("磁盘空间不足")
  expect(local.services.latex.texts.read(id), "for an export").toBe(`甲${long}`)
  expect((await project.call("PUT", "/files/a.tex", { content: "", expected_version: 1 })).status).toBe(507)
  editor.close()
  const later = openEditor(local, id)
  await later.failure()
  database.get("PRAGMA max_page_count = 100000")
  await later.saved()
  expect((await accept()).body).toMatchObject({ accepted: { length: 2 } })
  expect(await stored()).toBe(`丙${long}`)
})

test("acknowledged changes survive a kill, and an editor that reconnects doesn't duplicate text", async () => {
  const local = await spawnLocal()
  const { project, editor, stored } = await editing(local, "引言。")
  // Before any edit, so only the initial state is stored.
  await local.first.kill()
  editor.shared.insert(3, "离线。")
  const second = await local.start()
  await editor.saved()
  await project.operate([replacing("引言", "绪论")], { request_id: "1" })
  await project.call("POST", "/pending-edits/accept", { batch_id: "native-1" })
  editor.shared.insert(6, "已存。")
  await expect.poll(editor.text).toBe("绪论。离线。已存。")
  await editor.saved()
  await second.kill()
  // Closed, so that the text can come only from the database.
  editor.close()

  const third = await local.start()
  expect(await stored()).toBe("绪论。离线。已存。")
  expect((await project.call("GET", "/pending-edits")).body).toEqual({ batches: [] })

  // On exit, changes are stored without waiting for the debounce.
  const last = openEditor(local, (await project.read("a.tex")).id)
  await last.saved()
  last.shared.insert(0, "末")
  await last.delivered()
  expect(await third.stop()).toEqual([0, null])
  last.close()
  await local.start()
  expect(await stored()).toBe("末绪论。离线。已存。")
})
