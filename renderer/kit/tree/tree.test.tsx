/*
 * Drives the tree with real keys and clicks, and checks focus and selection in the document. The
 * second test replaces the nodes with new objects that have the same ids, which must not disturb
 * what the user is doing.
 */
import { createSignal } from "solid-js"
import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import type { TreeNode } from "#renderer/kit/tree/tree-rows.ts"
import { Tree } from "#renderer/kit/tree/tree.tsx"
import { mount } from "#renderer/test/platform.tsx"

const node = (id: string, children?: TreeNode[]): TreeNode => ({ id, label: id, children })
/**
 * Quotes, brackets and a backslash would break a selector built from the id.
 */
const awkward = '方法"] [新\\.tex'
const project = () => [
  node("图", []),
  node("章节", [node("引言.tex"), node(awkward)]),
  { ...node("锁定.bib"), disabled: true }
]
const focused = () => document.activeElement?.textContent

test("keys move, open, close and choose, starting at the selected file", async () => {
  const selected = vi.fn()
  await mount(() => (
    <Tree aria-label="文件" nodes={project()} selectedId="引言.tex" onSelect={(file) => selected(file.id)} />
  ))
  // Each pair holds the keys to press and the row focused after them; every step continues from
  // the one before.
  const walk = [
    ["{Tab}", "引言.tex"],
    ["{ArrowDown}{Enter}", awkward],
    ["{End}{Enter}{ArrowDown}", "锁定.bib"],
    ["{ArrowUp}{ArrowLeft}", "章节"],
    ["{ArrowLeft}{ArrowDown}", "锁定.bib"],
    ["{Home}{ArrowRight}{ArrowRight}", "图"],
    ["{ArrowDown}{ArrowRight}{ArrowRight}", "引言.tex"]
  ] as const
  for (const [keys, row] of walk) {
    await userEvent.keyboard(keys)
    expect([keys, focused()]).toEqual([keys, row])
  }
  // Enter on the disabled file chose nothing, and opening folders doesn't count as choosing.
  expect(selected.mock.calls).toEqual([[awkward]])
})

test("updated nodes keep the focus on a button and the editor's text, and one row stays reachable by keyboard when the focused one is removed", async () => {
  const [nodes, setNodes] = createSignal(project())
  const [editing, setEditing] = createSignal<string>()
  const actions = ({ label }: TreeNode) => <button>删除{label}</button>
  await mount(() => (
    <Tree aria-label="文件" nodes={nodes()} actions={actions} editingId={editing()} editor={() => <input />} />
  ))
  await page.getByText("章节").click()
  await userEvent.keyboard("{Tab}")
  setNodes(project())
  expect(focused()).toBe("删除章节")
  setEditing("引言.tex")
  await userEvent.type(page.getByRole("textbox"), "绪论")
  setNodes(project())
  // The editor isn't inside a row, so Home and the space go to the text instead of the tree.
  await userEvent.keyboard("{Home}1 ")
  await expect.element(page.getByRole("textbox")).toHaveValue("1 绪论")
  // Neither the focused nor any earlier row is left, so the first row takes the tab stop.
  setNodes([node("摘要.tex")])
  await expect.element(page.getByRole("treeitem")).toHaveAttribute("tabindex", "0")
})
