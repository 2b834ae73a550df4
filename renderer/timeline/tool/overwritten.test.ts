/*
 * Runs one shell command that overwrites a file and creates and deletes another, then exchanges
 * the versions with the buttons in the timeline. The first half works on the finished command, the
 * second on the same session after a revert. Each exchange of 论文.md is checked twice, by the text
 * on the page and by the content read from the server. The steps build on each other, since each
 * click needs the button that the step before has left.
 */
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { button } from "#renderer/test/docks.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession, prompt } from "#renderer/test/state.tsx"
import { openTimeline, SLOW } from "#renderer/test/timeline.tsx"

const paper = "第一段。\n第二段。\n"
const saved = `${paper}这时写下的一整段，说明样本的来源。\n`

test("the card of a command offers what was saved while it ran and what it has overwritten, also after an undo", async () => {
  const server = await startServer({ files: { "论文.md": paper, "保存.md": saved } })
  const sessionID = await createSession(server)
  // `cat` plays the part of somebody who saves while the command runs, and the later `echo`
  // overwrites that text. `printf` and the wildcard of `rm` keep the full name 新稿.md out of the
  // command.
  const command =
    "sleep 0.6; cat 保存.md > 论文.md; echo 一 > $(printf '新稿.%s' md); sleep 0.6; echo 译文 > 论文.md; rm 新*"
  await server.model.say({ call: "bash", with: { command } }, "好了")
  await prompt(server, sessionID)
  const read = async () => (await server.client.file.read({ path: "论文.md" })).data.content
  await openTimeline(server, sessionID)

  await expect.element(page.getByText("命令运行时保存的内容已被覆盖"), SLOW).toBeVisible()
  await button("换回保存的版本 论文.md").click()
  await expect.element(page.getByText("现在是命令运行时保存的版本"), SLOW).toBeVisible()
  // The original, the saved text and "译文" all differ, so the content alone tells which version is
  // in the file.
  expect(await read()).toBe(saved)
  await button("换回命令写的版本 论文.md").click()
  await expect.element(button("换回保存的版本 论文.md"), SLOW).toBeVisible()
  expect(await read()).toBe("译文\n")

  // The new file is put back and taken out again, so it is gone once more before the revert.
  await button("放回 新稿.md").click()
  await expect.element(page.getByText("在项目中"), SLOW).toBeVisible()
  await button("移出 新稿.md").click()
  await expect.element(page.getByText("命令运行时保存后已被删除"), SLOW).toBeVisible()

  const [question] = (await server.client.session.messages({ sessionID })).data
  await server.client.session.revert({ sessionID, messageID: question!.info.id })
  await expect.element(page.getByText("已复原"), SLOW).toBeVisible()
  // The saved text and the command's are offered together, and one of the three is in the file.
  await button("换回保存的版本 论文.md").click()
  await expect.element(page.getByText("现在是命令运行时保存的版本"), SLOW).toBeVisible()
  expect(await read()).toBe(saved)
  await button("换回新版 论文.md").click()
  await expect.element(page.getByText("现在是新版"), SLOW).toBeVisible()
  await expect.element(button("换回保存的版本 论文.md")).toBeVisible()
  expect(await read()).toBe("译文\n")
  await button("复原 论文.md").click()
  await expect.element(page.getByText("已复原"), SLOW).toBeVisible()
  expect(await read()).toBe(paper)
})
