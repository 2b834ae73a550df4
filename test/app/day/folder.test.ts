import { expect, test } from "vitest"
import { changeThreeFiles, commentOnLine, lookAtResults, openThesis, undoAndRedo } from "#test/app/day/folder.ts"
import { expectCleanLogs } from "#test/clean-logs.ts"
import { openDesk } from "#test/desk.ts"
import { startProvider } from "#test/stand-in/provider.ts"

test("a new user connects a model, lets the agent work in the folder of a thesis, and looks at the results of a script", async () => {
  await using desk = await openDesk({ config: null, signedOut: true })
  await desk.page.getByRole("button", { name: "开始使用" }).dblclick()
  await desk.editor.waitFor()
  await desk.reconnect()

  const { page } = desk
  const { origin } = await startProvider(desk.model.url)
  const field = (label: string) => page.getByLabel(label, { exact: true })
  await desk.send("你好")
  await page.getByRole("option", { name: "自定义服务商" }).click()
  await field("接口地址").fill(`${origin}/v1`)
  await field("API 密钥").fill("wrong")
  await page.keyboard.press("Enter")
  await page.getByText("密钥无效").first().waitFor()
  await field("API 密钥").fill("k")
  await page.keyboard.press("Enter")
  await page.getByRole("dialog").waitFor({ state: "detached" })
  expect(await desk.editor.innerText()).toBe("你好")

  for (const step of [openThesis, changeThreeFiles, commentOnLine, undoAndRedo, lookAtResults]) await step(desk)
  await expectCleanLogs(desk)
})
