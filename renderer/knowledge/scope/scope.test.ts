import { createRoot, createSignal } from "solid-js"
import { expect, onTestFinished, test, vi } from "vitest"
import { FILE_LIMIT, type KnowledgeSelection } from "#common/cloud/knowledge.ts"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { createKnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { ok } from "#renderer/test/shell.ts"

type Saved = Awaited<ReturnType<KnowledgeBridge["select"]>>

async function setUp(selection: KnowledgeSelection = { collections: [], documents: [], auto: true }) {
  const knowledge = ["文献", "数据", "笔记"].map((id) => ({ id, name: id, kind: "mine" as const, description: "" }))
  const library = vi.fn<KnowledgeBridge["library"]>(async () => ok({ knowledge, files: [{ id: "f" }], selection }))
  const select = vi.fn<KnowledgeBridge["select"]>(async (given) => ok(structuredClone(given)))
  const [account, setAccount] = createSignal("u1")
  const scope = createRoot((dispose) => {
    onTestFinished(dispose)
    return createKnowledgeScope({ library, select }, account)
  })
  await expect.poll(() => scope.state.loading).toBe(false)
  function delayNextSave() {
    const answer = Promise.withResolvers<Saved>()
    select.mockReturnValueOnce(answer.promise)
    return answer
  }
  return { scope, library, select, setAccount, delayNextSave }
}

test.each([
  { isOn: true, collections: ["数据"] },
  { isOn: false, collections: ["文献", "笔记"] }
])("in the automatic scope, setting one collection to $isOn selects $collections", async ({ isOn, collections }) => {
  const { scope, select } = await setUp()
  await scope.toggle("collections", "数据", isOn)
  expect(select.mock.calls).toEqual([[{ collections, documents: [], auto: false }]])
})

test("deleted collections are deselected, a failed load keeps the selection, and the number of files is limited", async () => {
  const { scope, library } = await setUp({ collections: ["文献", "旧"], documents: ["f", "旧"], auto: false })
  library.mockResolvedValueOnce({ ok: false, code: "login" })
  await scope.load()
  expect(scope.state).toMatchObject({ error: "login", selection: { collections: ["文献"], documents: ["f"] } })
  for (let index = 0; index < FILE_LIMIT; index++) await scope.toggle("documents", `f${index}`, true)
  expect(scope.state.selection.documents).toHaveLength(FILE_LIMIT)
})

test("a damaged selection shows an error until a new one is saved", async () => {
  const { scope } = await setUp({ collections: [], documents: [], auto: false, isLost: true })
  expect([scope.collections(), scope.state.error]).toEqual([[], "lost"])
  await scope.automatic()
  expect([scope.chosen("笔记"), scope.state.error]).toEqual([true, false])
})

test("older answers don't overwrite a newer selection, and a failed save restores the last saved one", async () => {
  const { scope, select, delayNextSave } = await setUp()
  const first = delayNextSave()
  const second = delayNextSave()
  const saves = [scope.setCollections(["文献"]), scope.toggle("collections", "数据", true)]
  await scope.load()
  expect([scope.collections(), select.mock.calls.length]).toEqual([["文献", "数据"], 1])
  first.resolve(ok({ collections: ["文献"], documents: [], auto: false }))
  expect([await saves[0], scope.collections()]).toEqual([undefined, ["文献", "数据"]])
  second.reject(new Error("offline"))
  expect([await saves[1], scope.collections(), scope.state.error]).toEqual(["failed", ["文献"], "save"])
  await scope.automatic()
  expect([scope.chosen("笔记"), scope.state.error]).toEqual([true, false])
})

test("after a change of account, pending saves are neither shown nor sent", async () => {
  const { scope, select, setAccount, delayNextSave } = await setUp()
  const late = delayNextSave()
  const saves = [scope.setCollections(["文献"]), scope.setCollections(["数据"])]
  await expect.poll(() => select.mock.calls.length).toBe(1)
  setAccount("u2")
  late.resolve(ok({ collections: ["文献"], documents: [], auto: false }))
  for (const save of saves) await save
  expect([scope.state.selection.auto, select.mock.calls.length]).toEqual([true, 1])
})
