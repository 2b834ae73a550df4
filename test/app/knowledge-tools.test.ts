// The built application reads a Chinese paper: its parser and the character maps are files of their own.

import { expect, test } from "vitest"
import { openDesk } from "#test/desk.ts"
import { pdfOf } from "#test/pdf.ts"

test("the agent adds a paper and finds a word of two characters in it, and the cards say so", async () => {
  // The word 图像 is split between two lines of the PDF, so the search finds it only if the lines
  // are joined.
  const paper = pdfOf([["城市绿地的图", "像分割"]])
  // Both names hold the same bytes, and the search card further down still counts one result.
  await using desk = await openDesk({
    config: { permission: { "*": "allow" } },
    files: { "热岛.pdf": paper, "副本.pdf": paper }
  })
  const { model, page, app } = desk
  // The latest request to the model carries the results of the tools, so it shows what the agent
  // was told.
  const lastAnswer = () => JSON.stringify(model.requests.at(-1))

  model.say(
    { call: "quorvel_knowledge_upload", with: { paths: ["热岛.pdf", "副本.pdf"], kb_id: "my-knowledge" } },
    "已加入"
  )
  await desk.send("把论文加入知识库")
  await page.getByText("已加入", { exact: true }).waitFor()
  await page.getByRole("button", { name: /^上传资料到知识库并解析/ }).click()
  await page.getByText("热岛.pdf和副本.pdf").waitFor()
  // `\W+` skips whatever quotes, backslashes and brackets the nested JSON puts before the id.
  const id = /task_ids\W+([\da-f-]{36})/.exec(lastAnswer())?.[1]

  model.say(
    { call: "quorvel_upload_progress", with: { task_ids: [id] } },
    { call: "quorvel_search", with: { query: "图像" } },
    "找到了"
  )
  await desk.send("图像分割")
  await page.getByText("找到了", { exact: true }).waitFor()
  await page.getByRole("button", { name: "检索知识库：「图像」，1 条结果" }).waitFor()
  expect(lastAnswer()).toContain("城市绿地的图像分割")
  expect(app.errors).toEqual([])
})
