import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { reviewDiffKinds } from "#renderer/content/review/panel/review-files.ts"
import { buildFileTreeModel, flattenFileTree, flattenLiveFileTree } from "#renderer/content/tree/model.ts"
import { FileTree } from "#renderer/content/tree/tree.tsx"
import { mount } from "#renderer/test/platform.tsx"
import "#renderer/style.css"

const row = (name: string | RegExp) => page.getByRole("treeitem", { name, exact: false })
const cursor = () => document.getElementById(page.getByRole("tree").element().getAttribute("aria-activedescendant")!)

test.for([
  [["b/x.tex", "a.tex", "b"], [], ["0 b/", "1 x.tex", "0 a.tex"]],
  [["", "/", "章\\节\\一.md", "章/二.md"], [], ["0 章/", "1 节/", "2 一.md", "1 二.md"]],
  [["a/b/c.md", "a/d.md", "constructor"], ["a/b"], ["0 a/", "1 b/", "1 d.md", "0 constructor"]]
] satisfies string[][][])("%j with %j closed has the rows %j", ([paths, closed, expected]) => {
  const rows = flattenFileTree(buildFileTreeModel(paths!), (folder) => !closed!.some((other) => other === folder))
  expect(rows.map(({ level, node }) => `${level} ${node.name}${node.type === "file" ? "" : "/"}`)).toEqual(expected)
})

test("a folder is listed by its original path, and keeps the order of its source", () => {
  const entry = (path: string) =>
    ({ path, name: path, absolute: path, ignored: false, type: path.endsWith("\\") ? "directory" : "file" }) as const
  const listings = new Map([
    ["", ["z.md", "图\\"]],
    ["图\\", ["图\\一.png"]]
  ])
  const rows = flattenLiveFileTree(
    (folder) => listings.get(folder)?.map(entry) ?? [],
    () => true
  )
  expect(rows.map(({ node }) => node.path)).toEqual(["z.md", "图", "图/一.png"])
})

test("of thousands of files only the visible ones are drawn; the active row and the cursor's row are scrolled into view", async () => {
  const paths = [...Array.from({ length: 5000 }, (_, index) => `数据/${1000 + index}.csv`), "正文.tex"]
  const [active, setActive] = createSignal<string>()
  const onFileClick = vi.fn()
  const kinds = reviewDiffKinds([
    { file: "正文.tex", status: "deleted" },
    { file: "数据/5999.csv", status: "added" }
  ])
  await mount(() => (
    <div style={{ height: "300px" }}>
      <FileTree allowed={paths} kinds={kinds} active={active()} onFileClick={onFileClick} />
    </div>
  ))
  await row("数据").click()
  await expect.element(row(/正文.tex\s*已删除/)).toBeVisible()
  await expect.element(row(/数据\s*新增/)).toBeVisible()

  setActive("数据/4000.csv")
  await expect.element(row("4000.csv")).toBeInViewport()
  expect(row(/./).elements().length).toBeLessThan(50)

  await userEvent.keyboard("{ArrowDown}{Enter}")
  expect(onFileClick.mock.calls).toMatchObject([[{ path: "数据/4001.csv" }]])
  await userEvent.keyboard("{ArrowLeft}")
  await expect.element(row("数据")).toBeInViewport()
  await userEvent.keyboard("{End}")
  expect(cursor()?.title).toBe("正文.tex")
  await userEvent.keyboard("{Home}{ArrowLeft}")
  expect(row(/./).elements()).toHaveLength(2)
})

test.for([
  [true, "file:稿 #1.md"],
  [false, ""]
] as const)("with dragging %s a row carries %j", async ([draggable, text]) => {
  await mount(() => <FileTree allowed={["稿 #1.md"]} draggable={draggable} />)
  const dataTransfer = new DataTransfer()
  row("稿")
    .element()
    .dispatchEvent(new DragEvent("dragstart", { dataTransfer, bubbles: true }))
  expect(dataTransfer.getData("text/plain")).toBe(text)
})
