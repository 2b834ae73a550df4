import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import type { KnowledgeSelection } from "#common/cloud/knowledge.ts"
import { toasts } from "#renderer/kit/toast/toast.ts"
import { KnowledgeScopeChip } from "#renderer/knowledge/scope/chip.tsx"
import { createKnowledgeScope, type KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { collection, createKnowledgeBridge } from "#renderer/test/knowledge.tsx"
import { mount } from "#renderer/test/platform.tsx"

async function openChip(selection: Partial<KnowledgeSelection>) {
  const bridge = createKnowledgeBridge({
    knowledge: [collection("文献"), { ...collection("无名"), name: "" }, collection("公共", "public")],
    files: [{ id: "f" }, { id: "g" }],
    selection: { collections: [], documents: [], auto: false, ...selection }
  })
  const onOpen = vi.fn()
  let scope!: KnowledgeScope
  await mount(() => {
    scope = createKnowledgeScope(bridge, () => "user-1")
    return <KnowledgeScopeChip scope={scope} onOpen={onOpen} />
  })
  await expect.poll(() => scope.state.loading).toBe(false)
  return { bridge, scope, onOpen, chip: page.getByRole("button") }
}

test.each<[Partial<KnowledgeSelection>, text: string, name: string]>([
  [{ auto: true }, "知识库：自动", "知识库：自动"],
  [{ auto: true, documents: ["f", "g"] }, "知识库：自动", "知识库：自动, 2 个文件"],
  [{ collections: ["文献"] }, "知识库：文献", "知识库：文献"],
  [{ collections: ["无名"] }, "知识库：1 个", "知识库：1 个"],
  [{ documents: ["f"] }, "知识库：1 个文件", "知识库：1 个文件, 1 个文件"],
  [{}, "知识库：未选择", "知识库：未选择"]
])("the scope %j is shown as %s", async (selection, text, name) => {
  const { chip } = await openChip(selection)
  await expect.element(chip).toHaveTextContent(text)
  await expect.element(chip).toHaveAccessibleName(name)
})

test("the first knowledge base checked in the automatic scope becomes the only one, and a failed save is reverted", async () => {
  const { bridge, scope, chip, onOpen } = await openChip({ auto: true })
  await chip.click()
  const item = (name: string) => page.getByRole("menuitemcheckbox", { name, exact: true })
  await expect.element(item("文献")).not.toBeChecked()
  await item("文献").click()
  await expect.element(item("文献")).toBeChecked()
  expect(scope.collections()).toEqual(["文献"])
  bridge.select.mockResolvedValueOnce({ ok: false, code: "service" })
  await item("公共").click()
  await expect.element(item("公共")).not.toBeChecked()
  expect(toasts()[0]?.options().description).toBe("检索范围没有保存，已恢复原来的选择。")
  await page.getByRole("menuitem", { name: "打开知识库" }).click()
  await expect.poll(() => onOpen.mock.calls.length).toBe(1)
})
