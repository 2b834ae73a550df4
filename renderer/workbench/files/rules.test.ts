import { expect, test } from "vitest"
import type { Part } from "#common/records/message.ts"
import { formatSize } from "#renderer/kit/file-size.ts"
import { finishedToolPart, userMessage } from "#renderer/test/records.ts"
import { changedFiles, mergeActivity, writtenSessionFiles } from "#renderer/workbench/files/activity/activity.ts"
import { generatedPaths } from "#renderer/workbench/files/activity/generated.ts"
import { fileGroup, fileTree, reconcileFiles, type TreeNode } from "#renderer/workbench/files/list/arrange.ts"
import { formatTime } from "#renderer/workbench/files/list/format.ts"

const file = (path: string, modified = 0) => ({ path, name: path.split("/").at(-1) ?? "", size: 1, modified })

function call(tool: string, state: object): Part {
  const part = finishedToolPart("p", "m", tool, "")
  return part.type === "tool" ? { ...part, state: { ...part.state, ...state } } : part
}

const patched = [{ filePath: "a" }, { filePath: "b", movePath: "c" }, { filePath: "d", type: "delete" }, null, {}]

test.for([
  ["write", { input: { filePath: "a" }, metadata: { filepath: "/p/a" } }, ["/p/a"]],
  ["write", { input: { filePath: "a" }, metadata: { filepath: 1 } }, ["a"]],
  ["write", { input: { filePath: "a" }, status: "error" }, []],
  ["edit", { input: { filePath: "a" }, metadata: { filediff: { file: "/p/a" } } }, ["/p/a"]],
  ["apply_patch", { metadata: { files: patched } }, ["a", "c"]],
  ["quorvel_export", { output: '{"path":"a.pdf","bytes":1}' }, ["a.pdf"]],
  ["quorvel_export", { output: '{"path":"a.pdf","bytes":0}' }, []],
  ["quorvel_export", { output: "{broken" }, []],
  ["read", { input: { filePath: "a" } }, []]
] as const)("the call %s with %j has written the files %j", ([tool, state, paths]) => {
  expect(writtenSessionFiles(call(tool, state)).map(({ path }) => path)).toEqual(paths)
})

test("the figures that a command has drawn count as changed, also in a subfolder of the repository, but not downloads", () => {
  const diff = (file: string, status: "added" | "deleted") => ({ file, status, additions: 0, deletions: 0 })
  const turn = {
    ...userMessage("u", 1),
    summary: { diffs: [diff("论文/图.png", "added"), diff("论文/旧.png", "deleted"), diff("论文/下载/a.pdf", "added")] }
  }
  const written = changedFiles(turn, { directory: "/库/论文", worktree: "/库" })
  const listing = [file("图.png"), file("旧.png"), file("下载/a.pdf")]
  expect(generatedPaths("/库/论文", listing, { written, runs: [] })).toEqual(new Set(["图.png"]))
})

test.for([
  ["/thesis/", "/thesis/图/./a/../b.png", "图/b.png", true],
  ["/thesis", "./a.tex", "a.tex", true],
  ["/thesis", "/thesis2/a.tex", "2/a.tex", false],
  ["/thesis", "../a.tex", "a.tex", false],
  ["/thesis", "/a.tex", "a.tex", false],
  ["/thesis", "/thesis/A.tex", "a.tex", false],
  ["/thesis", "图\\a", "图/a", false],
  ["/", "/a.tex", "a.tex", true],
  ["c:/work", "C:\\Work\\Report.DOCX", "Report.docx", true],
  ["c:/work", "D:\\work\\a", "a", false],
  ["\\\\host\\share", "\\\\HOST\\share\\..\\a", "a", true],
  ["/thesis", "下载/x.pdf", "下载/x.pdf", true]
] as const)("in the folder %s, writing %s marks the listed file %s: %s", ([directory, path, listed, marked]) => {
  const activity = { written: [{ path, time: 0 }], runs: [] }
  expect(generatedPaths(directory, [file(listed)], activity).has(listed)).toBe(marked)
})

test("files changed during a command count only in a managed folder, and never if they are downloads", () => {
  const listing = [
    file("早", 7999),
    file("a", 8000),
    file("下载/x", 15_000),
    file("下载量", 22_000),
    file("晚", 22_001)
  ]
  const activity = { written: [], runs: [{ start: 10_000, end: 20_000 }] }
  expect([...generatedPaths("/thesis", listing, activity, true)]).toEqual(["a", "下载量"])
  expect([...generatedPaths("/thesis", listing, activity)]).toEqual([])
})

test("reports of one session are merged up to the reverted part, and limited to the newest 2000 entries", () => {
  const report = (key: string, since: number, ...writes: [string, number][]) => ({
    key,
    since,
    history: "partial" as const,
    written: writes.map(([path, time]) => ({ path, time })),
    runs: writes.map(([, time]) => ({ start: time, end: time }))
  })
  const merged = mergeActivity(report("s", 0, ["b", 2], ["d", 4]), report("s", 3, ["c", 3], ["a", 5]))
  expect(merged).toEqual(report("s", 3, ["b", 2], ["c", 3], ["a", 5]))
  expect(mergeActivity(merged, report("s", 6, ["b", 6])).written.map(({ path }) => path)).toEqual(["c", "a", "b"])
  expect(mergeActivity(merged, report("s", 3, ["c", 3]))).toEqual(report("s", 3, ["b", 2], ["c", 3]))
  expect(mergeActivity(merged, report("other", 3, ["d", 1]))).toEqual(report("other", 3, ["d", 1]))
  const many = Array.from({ length: 2000 }, (_, index): [string, number] => [`${index}`, 10 + index])
  expect(mergeActivity(merged, report("s", 10, ...many))).toEqual(report("s", 10, ...many))
})

test("reloading a listing reuses unchanged entries", () => {
  const known = [file("a"), file("b")]
  expect(reconcileFiles(known, [file("a"), file("b")])).toBe(known)
  const [changed, kept] = reconcileFiles(known, [file("b", 1), file("a")])
  expect([changed?.modified, kept === known[0]]).toEqual([1, true])
})

test("the tree lists folders first, then the newest files", () => {
  const outline = (node: TreeNode): unknown =>
    node.type === "file" ? node.file.name : [node.path, node.count, ...node.children.map(outline)]
  const listing = [file("z", 9), file("图/b", 2), file("数据/c", 3), file("图/旧/d", 1), file("图/e", 4)]
  expect(fileTree(listing).map(outline)).toEqual([["图", 3, ["图/旧", 1, "d"], "e", "b"], ["数据", 1, "c"], "z"])
  expect(["thesis.TEX", "a.bib", "a.svg", "a.xyz"].map(fileGroup)).toEqual(["documents", "code", "figures", "other"])
})

test("sizes and times are formatted", () => {
  const sizes = [1023, 1536, 10_240, 1_048_063, 1_048_064, 2 * 1024 ** 4].map(formatSize)
  expect(sizes).toEqual(["1023 B", "1.5 KB", "10 KB", "1023 KB", "1.0 MB", "2048 GB"])
  const times = ["2024-06-01T00:05", "2024-03-05T09:05", "2023-12-31T09:05"].map((time) => Date.parse(time))
  const now = Date.parse("2024-06-01T23:00")
  expect(times.map((time) => formatTime(time, "zht", now))).toEqual(["00:05", "3月5日", "2023/12/31"])
  expect(times.map((time) => formatTime(time, "en", now))).toEqual(["00:05", "Mar 5", "12/31/2023"])
})
