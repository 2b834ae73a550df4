/*
 * Checks that the path helpers turn differently written references into one project path, and that
 * a tab leads back to the same path. The cases include files outside the project, URL characters
 * that belong to a name, octal escapes and Windows drives.
 */
import { expect, test } from "vitest"
import { createPathHelpers, encodeFilePath } from "#renderer/state/file/path.ts"

// Each row holds the project folder, the reference and the expected path. "/home/u/project2"
// starts with "/home/u/proj" but is another folder, so its path stays absolute.
test.each([
  ["/home/u/论文", "/home/u/论文/第一章/引言.md", "第一章/引言.md"],
  ["/home/u/proj", "/home/u/project2/a", "/home/u/project2/a"],
  ["/home/u/proj", "./a.md", "a.md"],
  ["/", "/etc/hosts", "etc/hosts"],
  ["/p", "C#/x.md", "C#/x.md"],
  ["/p", "Q:A 答辩.md", "Q:A 答辩.md"],
  ["/p", "50%.txt", "50%.txt"],
  ["/p", "a%20b?.md", "a%20b?.md"],
  ["/p", "file:///p/a%20b.md?x=1#L3", "a b.md"],
  ["/p", "file://50%.txt", "50%.txt"],
  ["/p", String.raw`"\350\256\272\346\226\207\t\"😀.md"`, '论文\t"😀.md'],
  ["/p", '"open.md', '"open.md'],
  ["C:\\Study\\Proj", "c:/study/proj/docs/X.txt", "docs/X.txt"],
  ["C:\\Study\\Proj", "file:///C:/Study/Proj/a.txt", "a.txt"],
  ["C:\\Study\\Proj", "D:/其他/a.txt", "D:/其他/a.txt"],
  ["C:\\Study\\Proj", "图\\第一章.md", "图/第一章.md"],
  ["C:\\Study\\Proj", "C:\\Study\\Proj", ""]
])("in the project %s, the reference %s means %s, also when converted to a tab", (directory, input, path) => {
  const { normalize, tab, pathFromTab } = createPathHelpers(() => directory)
  expect(normalize(input)).toBe(path)
  expect(pathFromTab(tab(input))).toBe(path)
  // A tab is itself a valid reference, so converting it again must not encode its "%" a second
  // time.
  expect(tab(tab(input))).toBe(tab(input))
})

test("a Windows path keeps its drive in a URL, and its folders are normalized to slashes", () => {
  expect(encodeFilePath("C:\\Users\\x y\\f.txt")).toBe("/C:/Users/x%20y/f.txt")
  expect(createPathHelpers(() => "C:\\P").normalizeDir("C:\\P\\a\\b\\")).toBe("a/b")
})
