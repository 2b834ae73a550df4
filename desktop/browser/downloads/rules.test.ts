import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs"
import { readdir } from "node:fs/promises"
import { tmpdir } from "node:os"
import { basename, join } from "node:path"
import { afterAll, expect, test } from "vitest"
import { downloadAdmissionError } from "#desktop/browser/downloads/downloads.ts"
import { moveInto, workspaceDownloadDirectory } from "#desktop/browser/downloads/folder.ts"
import { inspectDownloadFile } from "#desktop/browser/downloads/inspect.ts"
import { downloadNameOf, safeDownloadName } from "#desktop/browser/downloads/name.ts"
import { pdfOf } from "#test/pdf.ts"

const root = mkdtempSync(join(tmpdir(), "下载-"))
afterAll(() => rmSync(root, { recursive: true, force: true }))

test.for([
  ["a:b?.pdf  . ", "a_b_.pdf"],
  ["...", "document"],
  ["../../.bashrc", "_.._.._.bashrc"],
  ["AGENTS.md", "_AGENTS.md"],
  ["中国知网.url", "中国知网.url.txt"],
  ["论文\u202efdp.exe", "论文fdp.exe"],
  [`论文.pdf${" \u3000".repeat(60)}.exe`, "论文.pdf .exe"],
  [`${"碳".repeat(100)}.pdf`, `${"碳".repeat(66)}.pdf`],
  [`${"😀".repeat(60)}.pdf`, `${"😀".repeat(50)}.pdf`],
  ["Smith et al. 2024 A very long title without a type", "Smith et al. 2024 A very long title without a type"]
] as const)("%j is saved as %j", ([name, safe]) => {
  expect(safeDownloadName(name)).toBe(safe)
})

test.for([
  ["attachment; filename=%C2%DB%CE%C4.caj; size=1", "论文.caj"],
  ['attachment; filename="%C4%BF%C2%BC;%B8%BD%BC%FE.pdf"', "目录;附件.pdf"],
  ["attachment; filename=M%FCller.pdf", "Müller.pdf"],
  ["attachment; filename=5%Fe-ZnO.pdf", "5%Fe-ZnO.pdf"],
  // Chromium has found these names, or has to take another one.
  ["attachment", "found"],
  ['attachment; filename = "100%25.pdf"', "found"],
  // Also valid in GB18030
  ["attachment; filename=V%C6%B0%C6%A1ng.pdf", "found"],
  ["attachment; filename=%E8%AE%BA%E6%96%87.pdf", "found"],
  ["attachment; filename*=GBK''%C2%DB%CE%C4.pdf", "found"],
  ['attachment; filename="论文; 附录.pdf"', "found"],
  // Electron has replaced the bytes of a name in GB18030.
  ["attachment; filename=\ufffd\ufffd\ufffd\ufffd.pdf", "found"]
] as const)("a download with the header %j is called %j", ([disposition, name]) => {
  expect(downloadNameOf({ getContentDisposition: () => disposition, getFilename: () => "found" })).toBe(name)
})

const PAPER = pdfOf(Array.from({ length: 4 }, () => ["碳汇"]))
const PAGE = "<!DOCTYPE html><title>登录</title>"
function box(type: string, content = 1000) {
  const head = Buffer.alloc(8)
  head.writeUInt32BE(content + 8)
  head.write(type, 4)
  return Buffer.concat([head, Buffer.alloc(content)])
}
const film = Buffer.concat(["ftyp", "moov", "mdat"].map((type) => box(type)))

test.for([
  ["论文.pdf", PAPER, "pdf"],
  ["论文", PAPER, "pdf"],
  ["换行.pdf", Buffer.concat([Buffer.from("\r\n"), PAPER]), "pdf"],
  ["短.pdf", PAPER.subarray(0, 900), "文件大小异常"],
  ["半.pdf", PAPER.subarray(0, -100), "PDF 缺少结束标记，文件可能不完整"],
  ["末.pdf", Buffer.concat([PAPER, Buffer.alloc(5000)]), "PDF 缺少结束标记，文件可能不完整"],
  ["登录.pdf", PAGE, "下载得到的是 HTML 登录、验证或拦截页"],
  ["登录.pdf", PAGE.padEnd(2000), "下载得到的是 HTML 登录、验证或拦截页"],
  ["错.pdf", "x".repeat(2000), "文件扩展名为 PDF，但内容不是 PDF"],
  ["refs.bib", "@article{li2024}", "unknown"],
  ["空.ris", "", "文件大小异常"],
  ["书.epub", "PK".padEnd(2000), "archive"],
  ["稿.DOCX", "PK".padEnd(2000), "archive"],
  ["学位论文模板.docm", "PK".padEnd(2000), "archive"],
  ["data.bin", "PK".padEnd(2000), "压缩文件扩展名与内容不匹配"],
  ["讲.mp4", film, "video"],
  ["讲.m4a", film, "audio"],
  ["讲.mov", film.subarray(0, -1), "无法确认音视频文件是否完整"],
  ["讲.mp4", film.subarray(0, -1008), "无法确认音视频文件是否完整"],
  ["讲.mp4", Buffer.concat([film, Buffer.alloc(4)]), "无法确认音视频文件是否完整"]
] as const)("the download %s is checked (case %#)", async ([name, content, expected]) => {
  const path = join(root, "file")
  writeFileSync(path, content)
  const outcome = await inspectDownloadFile(name, path, "").then(
    ({ format }) => format,
    ({ message }: Error) => message
  )
  expect(outcome).toBe(expected)
})

test("parallel downloads with the same name are all saved, with numbers in their names", async () => {
  const folder = mkdtempSync(join(root, "folder-"))
  writeFileSync(join(folder, "论文.pdf"), "她的")
  const files = ["一", "二", "三"].map((text) => {
    const file = join(root, text)
    writeFileSync(file, text)
    return file
  })
  const paths = await Promise.all(files.map((file) => moveInto(folder, "论文.pdf", file)))
  expect(paths.map((path) => readFileSync(path, "utf8"))).toEqual(["一", "二", "三"])
  expect(new Set(paths.map((path) => basename(path)))).toEqual(
    new Set(["论文 (1).pdf", "论文 (2).pdf", "论文 (3).pdf"])
  )
  expect(await readdir(folder)).toHaveLength(4)
  expect(readFileSync(join(folder, "论文.pdf"), "utf8")).toBe("她的")
})

test("a project's download folder is created if needed, and is not used if it is a link or a file", async () => {
  const project = mkdtempSync(join(root, "project-"))
  expect(await workspaceDownloadDirectory(project)).toBe(join(project, "下载"))
  expect(await workspaceDownloadDirectory(project)).toBe(join(project, "下载"))
  rmSync(join(project, "下载"), { recursive: true })
  symlinkSync(root, join(project, "下载"))
  const taken = mkdtempSync(join(root, "taken-"))
  writeFileSync(join(taken, "下载"), "")
  mkdirSync(join(root, "here"))
  for (const other of [project, taken, join(root, "gone"), undefined])
    expect(await workspaceDownloadDirectory(other)).toBeUndefined()
})

test("at most five parallel downloads and thirty per minute are allowed, not counting failed ones", () => {
  const now = 100_000
  const records = (count: number, status: "downloading" | "completed" | "failed", startedAt = now) =>
    Array.from({ length: count }, () => ({ status, startedAt }))
  const refused = [
    records(5, "downloading", 0),
    records(30, "completed"),
    [...records(4, "downloading"), ...records(26, "completed")]
  ]
  const allowed = [records(4, "downloading"), records(40, "failed"), records(30, "completed", now - 60_000)]
  expect(refused.map((given) => downloadAdmissionError(given, now))).toEqual(
    Array(3).fill("下载过于密集：每分钟最多 30 个，同时最多 5 个；请稍后再试")
  )
  expect(allowed.map((given) => downloadAdmissionError(given, now))).toEqual(Array(3).fill(undefined))
})
