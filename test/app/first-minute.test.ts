import { join } from "node:path"
import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"
import { scratchFolder } from "#test/scratch.ts"
import { startProvider } from "#test/stand-in/provider.ts"

const withoutGit = `#!/bin/sh
  [ "$1" = -il ] && shift && export PATH="\${0%/*}:$PATH"
  exec /bin/sh "$@"`

test("a new user without git is told once where to get it, enters a key, and gets a first answer, which is still there after a restart", async () => {
  const folder = scratchFolder({ login: withoutGit, git: "#!/bin/sh\nexit 127" }, 0o755)
  await using desk = await openDesk({ config: null, env: { SHELL: join(folder, "login") } })
  const { page } = desk
  await page.getByText("git-\u2060scm.com/downloads").waitFor()
  const { origin, seen } = await startProvider(desk.model.url)
  const field = (label: string) => page.getByLabel(label, { exact: true })
  async function tryKey(path: string, key: string, outcome?: string) {
    await field("接口地址").fill(origin + path)
    await field("API 密钥").fill(key)
    await page.keyboard.press("Enter")
    if (outcome) await page.getByRole("dialog").getByText(outcome).first().waitFor()
  }

  await desk.send("请润色摘要")
  await page.getByRole("option", { name: "自定义服务商" }).click()
  await tryKey("/moved", "k", "这个地址返回的不是模型列表")
  await tryKey("/v1", "wrong", "密钥无效")
  await tryKey("/v1", "k")
  await page.getByRole("button", { name: "Alpha" }).waitFor()
  expect(seen.map(({ url }) => url)).toEqual(["/moved/models", "/v1/models", "/v1/models"])

  await page.getByRole("dialog").waitFor({ state: "detached" })
  expect(await desk.editor.innerText()).toBe("请润色摘要")
  desk.model.say("这是润色后的摘要。")
  await desk.editor.press("Enter")
  await page.getByText("这是润色后的摘要。").waitFor()
  expect(desk.model.requests[0]?.body.model).toBe("a")
  await expect.poll(async () => (await desk.client.session.status()).data).toEqual({})
  expect(desk.app.errors).toEqual([])

  await desk.restart()
  await desk.page.getByText("这是润色后的摘要。").waitFor()
  desk.model.say("标题也改好了。")
  await desk.send("再改标题")
  await desk.page.getByText("标题也改好了。").waitFor()
  expect(JSON.stringify(desk.model.requests[1]?.body.messages)).toContain("请润色摘要")
  expect(await desk.page.getByRole("button", { name: "下载 git" }).count()).toBe(0)

  desk.model.say({ status: 401 })
  await desk.send("再改一处")
  await desk.page.getByRole("button", { name: "设置服务商" }).click()
  await desk.page.getByRole("button", { name: `编辑 ${new URL(origin).host}` }).click()
  expect(await desk.page.getByLabel("接口地址", { exact: true }).inputValue()).toBe(`${origin}/v1`)
})
