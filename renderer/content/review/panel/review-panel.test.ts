/*
 * Checks the key handling of a file list, and the functions that classify, sort and filter its
 * paths. The keys are sent as real events, so that the test sees both the callback and the
 * cancelled default.
 */
import { expect, test } from "vitest"
import { applyFileListKeyDown } from "#renderer/content/review/panel/keys.ts"
import { filterFiles, reviewDiffKinds, sortInTreeOrder } from "#renderer/content/review/panel/review-files.ts"

// The highlight stops at both ends instead of wrapping around, and one that is no longer listed
// counts as none.
test.for([
  [{ key: "ArrowDown" }, undefined, "highlight a"],
  [{ key: "ArrowUp" }, "gone", "highlight c"],
  [{ key: "ArrowDown" }, "c", "highlight c"],
  [{ key: "ArrowUp" }, "a", "highlight a"],
  [{ key: "Enter" }, undefined, "select a"],
  [{ key: "Enter" }, "b", "select b"],
  [{ key: "Enter", isComposing: true }, "b", undefined],
  [{ key: "Escape" }, "b", undefined]
] as const)("%j in a list at %s", ([init, highlighted, outcome]) => {
  const event = new KeyboardEvent("keydown", { ...init, cancelable: true })
  let seen: string | undefined
  applyFileListKeyDown(event, ["a", "b", "c"], highlighted, {
    onHighlight: (path) => (seen = `highlight ${path}`),
    onSelect: (path) => (seen = `select ${path}`)
  })
  expect([seen, event.defaultPrevented]).toEqual([outcome, outcome !== undefined])
})

test("a folder has the kind of change that all its changed files share", () => {
  // Backslashes and slashes lead to the same folder, so both pictures count for it.
  const kinds = reviewDiffKinds([
    { file: "论文\\图\\a.png", status: "added" },
    { file: "论文/图/b.png", status: "added" },
    { file: "论文/旧.md", status: "deleted" }
  ])
  expect(["论文", "论文/图", "论文/图/a.png", "论文/旧.md"].map((path) => kinds.get(path))).toEqual([
    "mix",
    "add",
    "add",
    "del"
  ])
})

test("files are sorted like the tree, and filtered by every word", () => {
  // A plain string sort would put "z-old/" before "z/", as "-" precedes "/".
  const files = sortInTreeOrder(["a.md", "z/b.md", "z/y/第10章.tex", "z/y/第九章.tex", "z-old/c.md"])
  expect(files).toEqual(["z/y/第九章.tex", "z/y/第10章.tex", "z/b.md", "z-old/c.md", "a.md"])
  expect(filterFiles(files, " 第１０章　TEX")).toEqual(["z/y/第10章.tex"])
})
