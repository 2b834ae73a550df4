/*
 * Checks the rules behind the document lists without rendering a component: grouping by day,
 * finding the created resource in an operation's output, filtering rows, loading LaTeX projects in
 * pages and limiting concurrent requests. The first three are tables of cases. The paging test is
 * one sequence in which each step starts from the list that the previous one left, so its steps
 * can't be reordered.
 */
import { expect, test, vi } from "vitest"
import type { DocumentsBridge } from "#renderer/documents/bridge.ts"
import { createdResource } from "#renderer/documents/created.ts"
import { documentProjects, filterRow } from "#renderer/documents/list/documents-rows.ts"
import { createLatexList, LATEX_PAGE_SIZE as PAGE } from "#renderer/documents/list/latex.ts"
import { processConcurrently } from "#renderer/documents/list/queue.ts"
import { documentGroup } from "#renderer/documents/time.ts"
import { latexProject, ok, REFUSED } from "#renderer/test/documents.tsx"

// The bounds are the local midnights 0, 1, 6 and 29 days back, here 1 January, 31 December, 26
// December and 3 December. A future time counts as today, because a group has only a lower bound.
test.each([
  [undefined, "older"],
  ["昨天", "older"],
  ["2030-01-01T00:00", "today"],
  ["2027-01-01T00:00", "today"],
  ["2026-12-31T23:59:59.999", "yesterday"],
  ["2026-12-30T23:59", "week"],
  ["2026-12-26T00:00", "week"],
  ["2026-12-25T23:59", "month"],
  ["2026-12-03T00:00", "month"],
  ["2026-12-02T23:59", "older"]
])("at noon on New Year's Day, the time %s is in the group %s", (time, group) => {
  expect(documentGroup(time, new Date(2027, 0, 1, 12))).toBe(group)
})

// An id in data isn't enough: the same output names a project for latex.create and nothing for
// latex.compile. A numeric project_id also yields nothing, even with a usable project.id beside
// it.
test.each([
  ["latex.create", { data: { id: "p" } }, { projectID: "p" }],
  ["latex.compile", { data: { id: "p" } }, {}],
  [undefined, { data: {}, project: { id: "p" } }, { projectID: "p" }],
  [undefined, { project_id: 7, project: { id: "p" } }, {}],
  ["writing.document_create", { id: "d", doc_type: "deck" }, { documentID: "d", docType: "deck" }],
  ["latex.rename_file", { renamed: true, old_path: "a", path: "b" }, { renamedFile: { from: "a", to: "b" } }],
  ["latex.rename_file", { renamed: false, old_path: "a", path: "b" }, {}],
  ["latex.create", [{ id: "p" }], {}]
])("%s with the output %j: the created resource is %j", (operation, output, created) => {
  expect(createdResource(operation, output)).toEqual(created)
})

test.each([
  ["all", "", "返修(回复,汇总) 绿地() 空的() 散页(笔记)"],
  ["latex", "", "绿地()"],
  ["word", "", "返修(回复) 空的()"],
  ["spreadsheet", "", "返修(汇总)"],
  ["all", " 汇 ", "返修(汇总)"],
  ["all", "返修", "返修(回复,汇总)"],
  ["deck", "汇", ""]
] as const)("the filter %s and the search %j leave %j", (filter, query, left) => {
  // The second project has the oldest updated_at but comes first in the result, through its
  // last_doc_updated_at.
  const word = [
    { id: "a", name: "空的", updated_at: "2026-02-01" },
    { id: "b", name: "返修", updated_at: "2026-01-01", last_doc_updated_at: "2026-03-01" }
  ]
  // The last document has no project_id, so it is listed under the title passed as the last
  // argument below.
  const documents = [
    { id: "1", title: "回复", project_id: "b", doc_type: "prose" },
    { id: "2", title: "汇总", project_id: "b", doc_type: "spreadsheet" },
    { id: "3", title: "笔记", doc_type: "deck" }
  ]
  const rows = documentProjects({ word, documents, latex: [latexProject("绿地", { updatedAt: "2026-02-01" })] }, "散页")
    .flatMap((row) => filterRow(row, filter, query))
    .map((row) => `${row.title}(${row.documents.map(({ title }) => title)})`)
  expect(rows.join(" ")).toBe(left)
})

test("LaTeX projects reload as many pages as were shown, and a late or failed answer changes nothing", async () => {
  const all = Array.from({ length: 2 * PAGE + 1 }, (_, index) => latexProject(`${index}`))
  const page: DocumentsBridge["latex"]["projects"] = async ({ offset, limit }) => ok(all.slice(offset, offset + limit))
  const projects = vi.fn(page)
  const list = createLatexList({ projects })
  // These overlapping calls make one request together. Of the offsets expected below, the first 0
  // belongs to them, PAGE to the next call, and the last two to the reload.
  await Promise.all([list.load(), list.load(true)])
  await list.load(true)
  await list.load()
  expect(projects.mock.calls.map(([{ offset }]) => offset)).toEqual([0, PAGE, 0, PAGE])

  // The reload gets its first page and is refused the second. The list must keep its length and
  // report the failure.
  projects.mockImplementationOnce(page).mockResolvedValueOnce(REFUSED)
  await list.load()
  expect([list.state.projects.length, list.state.failed]).toEqual([2 * PAGE, true])
  projects.mockRejectedValueOnce(new Error("gone"))
  await list.load(true)
  await list.retry()
  expect([list.state.projects.length, list.state.failed, list.state.hasMore]).toEqual([all.length, false, false])

  const late = Promise.withResolvers<Awaited<ReturnType<typeof page>>>()
  // The older load is answered last, with an empty page that would clear the list if it were
  // applied.
  projects.mockReturnValueOnce(late.promise)
  const overtaken = list.load()
  await list.load()
  late.resolve(ok([]))
  await overtaken
  expect(list.state.projects).toHaveLength(all.length)
})

test("at most four requests run at once, and no more start once the condition is false", async () => {
  const begun: number[] = []
  const drained = processConcurrently(
    [0, 1, 2, 3, 4, 5, 6, 7],
    () => begun.length < 6,
    async (item) => begun.push(item)
  )
  // Nothing is awaited before this check, so the first four items must have begun synchronously.
  expect(begun).toEqual([0, 1, 2, 3])
  await drained
  expect(begun).toEqual([0, 1, 2, 3, 4, 5])
})
