/*
 * Checks how rows are identified, marked and shortened, using plain objects and no service.
 */
import { expect, test } from "vitest"
import { citable, identity, walk } from "#desktop/cloud/knowledge/citation.ts"

// Covers DOIs in several notations, an empty field that is skipped, and the title as the last
// resort.
test.each([
  [{ doi: "https://DX.doi.org/10.1000/ABC" }, "doi:10.1000/abc"],
  [{ metadata: { doi: "DOI: 10.1000/abc" }, id: "7" }, "doi:10.1000/abc"],
  [{ identifier: "", doc_id: "d-1" }, "d-1"],
  [{}, "标题"]
])("the row %j is identified by %s", (row, known) => expect(identity(row, "标题")).toBe(known))

test("every row of a nested result gets a marker, rows of the same work share it, and quotes are shortened", () => {
  // The titles differ and the DOIs differ only in case, so both rows must get the same marker.
  const rows = [
    { title: "甲", doi: "10.1000/a", abstract: "长".repeat(9) },
    { doc_name: "甲（预印本）", doi: "10.1000/A" }
  ]
  // `hint` has a title but isn't a field that nests rows, so it must stay unchanged.
  const result = { total: 2, sources: [{ source: "arxiv", items: rows }], hint: { title: "no row" } }
  const marked = JSON.parse(JSON.stringify(citable(result, 4)))
  const [first, second] = marked.sources[0].items
  expect(first).toEqual({ ...rows[0], abstract: "长长长长", cite: expect.stringMatching(/^[0-9a-z]{6}$/) })
  expect([second.cite, marked.total, marked.hint]).toEqual([first.cite, 2, { title: "no row" }])
  expect(walk(result, (_, title, origin) => `${origin}: ${title}`)).toMatchObject({
    sources: [{ items: ["arxiv: 甲", "arxiv: 甲（预印本）"] }]
  })
})
