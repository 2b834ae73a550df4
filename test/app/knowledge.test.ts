// Papers in the knowledge base of the built application, where the PDF parser and its character maps are separate
// files.

import { expect, test } from "vitest"
import { citable } from "#desktop/cloud/knowledge/citation.ts"
import { pdfOf } from "#test/pdf.ts"
import { shareDesk } from "#test/shared.ts"

const sharedDesk = shareDesk()

test("the agent adds a paper and finds a word of two characters in it, and the tool cards show both", async () => {
  // The word 图像 begins at the end of one line and ends at the start of the next, so it can be
  // found only in joined lines.
  const paper = pdfOf([["城市绿地的图", "像分割"]])
  const desk = await sharedDesk({ "绿地.pdf": paper, "副本.pdf": paper })
  const { model, page, app } = desk
  // Evaluated anew at each call, since every answer of the scripted model is preceded by another
  // request.
  const lastAnswer = () => JSON.stringify(model.requests.at(-1))

  model.say(
    { call: "quorvel_knowledge_upload", with: { paths: ["绿地.pdf", "副本.pdf"], kb_id: "my-knowledge" } },
    "已加入"
  )
  await desk.send("把论文加入知识库")
  await page.getByText("已加入", { exact: true }).waitFor()
  await page.getByRole("button", { name: /^把资料加入知识库/ }).click()
  await page.getByText("绿地.pdf和副本.pdf").waitFor()

  model.say(
    { call: "quorvel_upload_progress", with: {} },
    { call: "quorvel_search", with: { query: "图像" } },
    "找到了"
  )
  await desk.send("图像分割")
  await page.getByText("找到了", { exact: true }).waitFor()
  await page.getByRole("button", { name: "检索知识库：「图像」，1 条结果" }).waitFor()
  expect(lastAnswer()).toContain("城市绿地的图像分割")
  expect(app.errors).toEqual([])
})

test("a citation opens its passage, which links to the page of the PDF, and can be inserted into the conversation once", async () => {
  // Each inner array is a page. The sentence stands on the second one, which the button 在原文第 2 页查看
  // must name.
  const paper = pdfOf([["城市气候研究"], ["相邻街区的地表温度彼此相关。"]])
  const desk = await sharedDesk({ "热岛.pdf": paper })
  const { model, page, app } = desk
  const button = (name: string) => page.getByRole("button", { name, exact: true })

  model.say({ call: "quorvel_knowledge_upload", with: { paths: ["热岛.pdf"], kb_id: "my-knowledge" } }, "已加入")
  await desk.send("把论文加入知识库")
  await page.getByText("已加入", { exact: true }).waitFor()
  // The id is created by the upload, so the test has to read it from the tool result before it can
  // script the next turn.
  const id = /task_id\W+([\da-f-]{36})/.exec(JSON.stringify(model.requests.at(-1)))?.[1]
  // The citation key is computed with the application's own function, so the scripted answer cites
  // the source as a real one would.
  const { cite } = citable({ title: "热岛", identifier: id }) as { cite: string }

  model.say(
    { call: "quorvel_upload_progress", with: { task_ids: [id] } },
    { call: "quorvel_search", with: { query: "街区" } },
    `街区之间有关联 [@${cite}]。`
  )
  await desk.send("街区之间有关联吗")
  await button("来源 1: 热岛").click()
  await page.locator("blockquote").getByText("相邻街区的地表温度彼此相关。").waitFor()
  // The passage is shown as a whole sentence, in which just the searched word is marked.
  expect(await page.locator("blockquote mark").allTextContents()).toEqual(["街区"])
  // A click must not show the focus ring, which is for the keyboard.
  expect(await page.locator(":focus-visible").count()).toBe(0)
  await button("在原文第 2 页查看").click()
  await page.locator('[data-component="pdf-drawing"]').getByText("相邻街区的地表温度彼此相关。").waitFor()

  await button("返回").click()
  // The second click must change nothing: one mention is expected afterwards.
  for (let click = 0; click < 2; click++) await button("引用到对话").click()
  expect(await page.locator("main [data-mention]").allTextContents()).toEqual(["@我的知识库/热岛"])

  // In a panel that is already open, the source takes the focus too.
  await button("返回").click()
  // Back has closed the passage but not the panel, so this click takes another path than the first
  // one.
  await button("来源 1: 热岛").click()
  await page.locator("article:focus").getByText("相邻街区的地表温度彼此相关。").waitFor()
  expect(app.errors).toEqual([])
})

test("a reopened conversation still names a source that was found long before its latest messages", async () => {
  const desk = await sharedDesk({ "热岛.pdf": pdfOf([["相邻街区的地表温度彼此相关。"]]) })
  const { model, page, client, app } = desk
  model.say({ call: "quorvel_knowledge_upload", with: { paths: ["热岛.pdf"], kb_id: "my-knowledge" } }, "已加入")
  await desk.send("把论文加入知识库")
  await page.getByText("已加入", { exact: true }).waitFor()
  const id = /task_id\W+([\da-f-]{36})/.exec(JSON.stringify(model.requests.at(-1)))?.[1]
  const { cite } = citable({ title: "热岛", identifier: id }) as { cite: string }
  model.say(
    { call: "quorvel_upload_progress", with: { task_ids: [id] } },
    { call: "quorvel_search", with: { query: "街区" } },
    "找到了"
  )
  await desk.send("街区之间有关联吗")
  await page.getByText("找到了", { exact: true }).waitFor()

  const sessionID = (await client.session.list()).data[0]!.id
  // With `noReply` the notes are stored without asking the model. Sixty of them put a long
  // distance between the search result and the end of the conversation.
  for (let note = 0; note < 60; note++)
    await client.session.prompt({ sessionID, noReply: true, parts: [{ type: "text", text: `笔记 ${note}` }] })
  // This answer cites the source without searching again, so its title has to come from the
  // earlier turn.
  model.say(`有关联 [@${cite}]。`)
  await desk.send("再说一遍")
  await page.getByText("有关联", { exact: false }).last().waitFor()
  // Reloading discards what the page had in memory, so the title must be found again from the
  // stored conversation.
  await page.reload()
  await page.getByRole("button", { name: "来源 1: 热岛", exact: true }).waitFor()
  expect(app.errors).toEqual([])
})
