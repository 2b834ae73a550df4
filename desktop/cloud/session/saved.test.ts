/*
 * Checks the saved sign-in through a test client and the real file on disk. The tests cover when a
 * sign-in keeps its generation, which file contents are refused, and what a password login sends
 * and stores. Steps within a test build on each other, because they share one client and its
 * folder.
 */
import { readdirSync, statSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { newClient } from "#test/cloud/client.ts"
import { scratchFolder } from "#test/scratch.ts"

const lin = { account: "林", userID: "1", access: "a", refresh: "r" }
const saved = { ...lin, backend: "https://b.test" }

test("the generation stays the same during a sign-in, and the file can be read only by its owner", async () => {
  const client = newClient({ backend: "https://B.test/" })
  const { directory } = client.config
  const file = join(directory, "session.json")
  const generationAfter = (change: object) =>
    client.adopt({ ...lin, ...change }).then(async () => (await client.load()).generation)

  const first = await generationAfter({})
  expect(await client.load()).toEqual({ ...saved, generation: expect.stringMatching(/^[\da-f-]{36}$/) })
  // Saving replaces the file and so would change its inode. The same inode shows that adopting
  // identical values writes nothing.
  const { ino } = statSync(file)
  await client.adopt(lin)
  expect(statSync(file).ino).toBe(ino)

  // A leftover temporary file with wider permissions must neither block the next save nor pass its
  // mode on.
  writeFileSync(`${file}.tmp`, "left by a crash", { mode: 0o644 })
  expect(await generationAfter({ access: "new" })).toBe(first)
  expect([statSync(directory).mode & 0o777, statSync(file).mode & 0o777]).toEqual([0o700, 0o600])
  expect(readdirSync(directory)).toEqual(["session.json"])

  const second = await generationAfter({ userID: "2" })
  await client.logout()
  await expect(client.status()).rejects.toMatchObject({ code: "login" })
  // Another user gets a new generation, and so does the same user after a logout, because no
  // earlier session is left to take it from.
  expect(new Set([first, second, await generationAfter({ userID: "2" })]).size).toBe(3)
})

test.for([
  JSON.stringify({ ...saved, backend: "https://other.test" }),
  JSON.stringify({ ...saved, refresh: undefined }),
  JSON.stringify({ ...saved, access: "" }),
  '{"access":"secret'
])("%s is not accepted as a saved sign-in", async (text) => {
  const client = newClient({ directory: scratchFolder({ "session.json": text }) })
  await expect(client.load()).rejects.toMatchObject({ code: "login", message: expect.stringContaining("凭证无效") })
})

test("a sign-in with a password is saved, and is kept if a later one fails", async () => {
  const sent: unknown[] = []
  // The second answer has no user id, so that login must fail before it saves.
  const answers = [{ success: true, data: { access_token: "a", user_id: "1" } }, { access_token: "b" }]
  const client = newClient({
    fetch: async (_, init) => (sent.push(init?.body), Response.json(answers.shift()))
  })
  await expect(client.login(" ", "x")).rejects.toThrow("账号和密码不能为空")
  expect(await client.login(" 林 ", " 密码 ")).toEqual({ account: "林", userID: "1" })
  // One body also proves that the blank account was refused before a request.
  expect(sent).toEqual(['{"account":"林","password":" 密码 "}'])
  await expect(client.login("周", "x")).rejects.toThrow("未返回有效登录会话")
  expect(await client.load()).toEqual({ ...saved, refresh: "" })
})
