import { expect, test } from "vitest"
import type { KnowledgeHit } from "#common/cloud/knowledge.ts"
import { citation, metaLine, missingParts, type Work } from "#renderer/knowledge/paper/citation.ts"
import { knowledgeHit } from "#renderer/test/knowledge.tsx"

const latin = ["Author A", "Author B", "Author C", "Author D"]
const hit = (title: string, more: Partial<KnowledgeHit>) => knowledgeHit({ title, ...more })

test.each<[Work, string]>([
  [
    hit("<em>示例</em>研究综述", {
      authors: ["甲", "乙", "丙", "丁"],
      journal: "示例学报",
      year: 2020,
      volume: "43",
      issue: "5",
      pages: "1-20",
      doi: "10.1000/abc"
    }),
    "甲, 乙, 丙, 等. 示例研究综述[J]. 示例学报, 2020, 43(5): 1-20. DOI: 10.1000/abc."
  ],
  [
    { name: "A Sample Study", authors: latin.slice(0, 2), year: 2017, journal: "", publisher: "不算" },
    "Author A, Author B. A Sample Study[Z]. 2017."
  ],
  [
    hit("示例专著", { types: ["政策", "书"], authors: ["甲"], publisher: "示例出版社", year: 2019 }),
    "甲. 示例专著[M]. 示例出版社, 2019."
  ],
  [
    hit("Sample Methods", { authors: latin, journal: "Sample Journal", year: 2021, volume: "7", pages: "100-110" }),
    "Author A, Author B, Author C, et al. Sample Methods[J]. Sample Journal, 2021, 7: 100-110."
  ],
  [
    hit("示例报告", { authors: latin, publisher: "Sample Press", year: 2023, volume: "2", issue: "1" }),
    "Author A, Author B, Author C, 等. 示例报告[Z]. Sample Press, 2023, 2(1)."
  ],
  [hit("Sample Notice", { types: ["政策"], journal: "", year: 2022, issue: "3" }), "Sample Notice[Z]. 2022."],
  [hit("Sample Note", { pages: "12" }), "Sample Note[Z]. : 12."]
])("the reference for %o", (work, expected) => {
  expect(citation(work)).toBe(expected)
})

test("parts that a reference needs but the metadata lacks are reported", () => {
  const whole = { authors: ["甲"], journal: "示例学报", year: 2020 }
  expect(missingParts(hit("示例", whole))).toEqual([])
  expect(missingParts(hit("示例", { ...whole, journal: "", publisher: "示例出版社" }))).toEqual([])
  expect(missingParts(hit("sj.0c09", { isFileName: true }))).toEqual(["title", "authors", "source", "year"])
})

test.each([
  [{ authors: ["甲", "乙", "丙", "丁"], year: 2020, journal: "示例学报" }, true, "甲、乙、丙 等，2020，示例学报"],
  [
    { authors: latin, year: 2020, publisher: "Sample Press" },
    false,
    "Author A, Author B, Author C et al., 2020, Sample Press"
  ],
  [{ authors: ["Author A"], year: 0, journal: "Sample Journal" }, false, "Author A, Sample Journal"],
  [{}, true, ""]
])("the line under the title of %o", (work, isChinese, expected) => {
  expect(metaLine(knowledgeHit(work), isChinese)).toBe(expected)
})
