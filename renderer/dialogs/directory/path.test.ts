/*
 * Checks the path helpers with tables of spellings and the text they must give, then what a picker
 * of directories or of files accepts and returns, and last the search text of a row. Typed text
 * passes through cleaning before it is made absolute, so those two steps are tested as one chain.
 * The tests share only a constant list of entries and can run in any order.
 */
import { expect, test } from "vitest"
import { absoluteTreePath, pickerMode, toRow } from "#renderer/dialogs/directory/mode.ts"
import {
  cleanPickerInput,
  pickerAbsoluteInput,
  pickerFileSearchQuery,
  pickerParent,
  pickerRelativePath,
  pickerRoot
} from "#renderer/dialogs/directory/path.ts"

// The parent is never cut shorter than the root. For "//srv" the last slash is at 1 but the root
// "//" has length 2, so the parent stays "//".
test.each([
  ["C:\\Users\\me", "C:/", "C:/Users"],
  ["C:/Users/", "C:/", "C:/"],
  ["C:", "C:/", "C:/"],
  ["\\\\srv\\share\\dir", "//srv/share", "//srv/share"],
  ["//srv/share/", "//srv/share", "//srv/share"],
  ["//srv", "//", "//"],
  ["/home/论文", "/", "/home"],
  ["/home", "/", "/"],
  ["/", "/", "/"],
  ["docs/x", "", "docs"],
  ["docs", "", ""]
])("%s has the root %j and the parent %j", (path, root, parent) => {
  expect([pickerRoot(path), pickerParent(path)]).toEqual([root, parent])
})

// Whole names are compared after ".." is resolved, so "/ab" isn't inside "/a", and "/a/../b"
// counts as "/b". Case is ignored only on drives and shares.
test.each([
  ["C:/Study", "c:\\study\\Sub", "Sub"],
  ["C:/", "C:/Users", "Users"],
  ["/", "/a/b", "a/b"],
  ["/a/", "/a", ""],
  ["/Study", "/study/Sub", undefined],
  ["/a", "/ab", undefined],
  ["/a", "/a/../b", undefined],
  ["/", "//srv/share", undefined],
  [undefined, "/a", undefined]
])("relative to %s, %s is %j", (base, path, relative) => expect(pickerRelativePath(base, path)).toBe(relative))

// Surplus ".." stops at the root: "/study/../../../etc/./x" becomes "/etc/x". "~other" is an
// ordinary name, as only "~" alone or before a separator means the home directory.
test.each([
  ["~", "/home/me"],
  ["～/论文/", "/home/me/论文"],
  ["~other", "/study/~other"],
  ["../../../etc/./x", "/etc/x"],
  [' "c:\\My Papers\\" \nmore', "C:/My Papers"],
  ["//srv/share/..", "//srv/share"]
])("the typed text %j means %s", (typed, path) => {
  expect(pickerAbsoluteInput(cleanPickerInput(typed), "/home/me", "/study")).toBe(path)
})

// The root is cut off only together with a slash after it, so "/home/men" isn't mistaken for
// something in "/home/me".
test("a file is searched for by its path below the root", () => {
  const queries = ["~/论文/a.tex", "/home/me/", "/home/men"].map((typed) =>
    pickerFileSearchQuery("/home/me", typed, "/home/me")
  )
  expect(queries).toEqual(["论文/a.tex", "", "/home/men"])
})

const nodes = [
  { name: "图", type: "directory" },
  { name: "a.tex", type: "file" }
] as const

test("a picker of directories returns native paths, and nothing if the listing has failed", () => {
  const policy = pickerMode("directory")
  expect(policy.entries("/论文/", nodes)).toEqual(["论文/图/"])
  expect([policy.selection("C:/", "Users/"), policy.selection("C:/", "a.tex")]).toEqual(["C:\\Users", undefined])
  expect([policy.result("C:/a", "", true), policy.result("/a", "/a/b", false)]).toEqual(["C:\\a", undefined])
  expect([absoluteTreePath("", "x"), absoluteTreePath("/a", "")]).toEqual(["/x", "/a"])
})

// The last selection is refused although "/p/a.tex" lies in the base, because its listing is of
// "/", which doesn't.
test("a picker of files stays within its base", () => {
  const policy = pickerMode("file", "/p")
  expect(policy.entries("", nodes)).toEqual(["图/", "a.tex"])
  expect([policy.navigation("/p/图"), policy.navigation("/q"), pickerMode("file").navigation("/p")]).toEqual([
    "/p/图",
    undefined,
    undefined
  ])
  expect([policy.selection("/p/图", "a.png"), policy.selection("/p", "图/"), policy.selection("/", "p/a.tex")]).toEqual(
    ["图/a.png", undefined, undefined]
  )
})

test("a filter finds a directory by each spelling of its path", () => {
  expect(toRow("/home/me/论文", "/home/me", "recent").search).toBe(
    "/home/me/论文\n/home/me/论文/\n~/论文\n~/论文/\n论文"
  )
})
