import { expect, test } from "vitest"
import { signedInClient, signIn } from "#test/cloud/client.ts"
import { openCloud } from "#test/cloud/cloud.ts"

const ID = "0b9f6f0e-5c1d-4c58-9d52-3f1d6a7b8c90"
const operations = [{ name: "find" }]
const CATALOG = { version: 1, approval: "project_review", operations }
const batch = (...names: string[]) => ({
  request_id: "r-7",
  operations: names.map((operation) => ({ operation, arguments: {} }))
})

test.each<[string, unknown, string]>([
  ["of another version", { ...CATALOG, version: 2 }, "暂不可用"],
  ["of the other side", { ...CATALOG, approval: "apply_then_revert" }, "暂不可用"],
  ["that fails", new Response(null, { status: 503 }), "暂不可用"],
  ["that wants a sign-in", new Response(null, { status: 401 }), "登录已失效"],
  ["that lacks one of the operations", CATALOG, "尚不支持"]
])("nothing is sent after a catalogue %s", async (_, catalog, message) => {
  await using cloud = await openCloud()
  const client = await signedInClient(cloud)
  cloud.answer("GET", "/latex/native-tools", () => catalog)
  await expect(client.latexNativeExecute(ID, batch("find", "lint"))).rejects.toThrow(message)
  expect(cloud.requests.filter(({ method }) => method === "POST")).toEqual([])
})

test("a LaTeX batch needs a receipt, which may be a refusal and is ignored after a change of the account", async () => {
  await using cloud = await openCloud()
  const client = await signedInClient(cloud)
  cloud.answer("GET", "/latex/native-tools", () => CATALOG)
  const answered = (answer: () => unknown) => {
    cloud.answer("POST", "/latex/projects/{id}/native-tools", answer)
    return client.latexNativeExecute(ID, batch("find"))
  }
  const refusal = { ok: false, code: "conflict", message: "文件已改动" }
  expect(await answered(() => refusal)).toEqual(refusal)
  await expect(answered(() => undefined)).rejects.toThrow("没有返回确认回执")
  await expect(answered(() => ({ ok: false }))).rejects.toThrow("没有返回确认回执")
  await expect(answered(() => client.adopt(signIn(cloud, { userID: "user-2" })))).rejects.toMatchObject({
    code: "account-changed",
    message: "账号已切换，忽略旧 LaTeX 回执"
  })
})

test("a Word receipt must name its document, and also its batch if the changes were saved", async () => {
  await using cloud = await openCloud()
  const client = await signedInClient(cloud)
  cloud.answer("GET", "/writing/native-tools", () => ({ ...CATALOG, approval: "apply_then_revert" }))
  const whole = { ok: true, document_id: ID, updated_at: "now", pending: false, landed: true, batch_id: "b" }
  const answered = (change: object) => {
    cloud.answer("POST", "/writing/documents/{id}/native-tools", () => ({ ...whole, ...change }))
    return client.wordNativeExecute(ID, batch("find"))
  }
  expect(await answered({})).toEqual(whole)
  await answered({ landed: false, batch_id: null })
  for (const change of [{ batch_id: "" }, { document_id: "other" }, { pending: null }])
    await expect(answered(change)).rejects.toThrow("请保留请求编号 r-7")
})
