// From an answer's citation to the page of the paper that it stands on.

import { expect, test } from "vitest"
import { citable } from "#desktop/cloud/knowledge/citation.ts"
import { openDesk } from "#test/desk.ts"
import { pdfOf } from "#test/pdf.ts"

test("a citation opens its passage, which leads to its page, and is handed back to the conversation once", async () => {
  const paper = pdfOf([["城市气候研究"], ["相邻街区的地表温度彼此相关。"]])
  await using desk = await openDesk({ config: { permission: { "*": "allow" } }, files: { "热岛.pdf": paper } })
  const { model, page, app } = desk
  const button = (name: string) => page.getByRole("button", { name, exact: true })

  model.say({ call: "quorvel_knowledge_upload", with: { paths: ["热岛.pdf"], kb_id: "my-knowledge" } }, "已加入")
  await desk.send("把论文加入知识库")
  await page.getByText("已加入", { exact: true }).waitFor()
  const id = /task_ids\W+([\da-f-]{36})/.exec(JSON.stringify(model.requests.at(-1)))?.[1]
  const { cite } = citable({ title: "热岛", identifier: id }) as { cite: string }

  model.say(
    { call: "quorvel_upload_progress", with: { task_ids: [id] } },
    { call: "quorvel_search", with: { query: "街区" } },
    `街区之间有关联 [@${cite}]。`
  )
  await desk.send("街区之间有关联吗")
  await button("来源 1: 热岛").click()
  await page.locator("blockquote").getByText("相邻街区的地表温度彼此相关。").waitFor()
  await button("在原文第 2 页查看").click()
  await page.locator('[data-component="pdf-drawing"]').getByText("相邻街区的地表温度彼此相关。").waitFor()

  await button("返回").click()
  for (let click = 0; click < 2; click++) await button("引用到对话").click()
  expect(await page.locator("main [data-mention]").allTextContents()).toEqual(["@我的知识库/热岛"])
  expect(app.errors).toEqual([])
})
