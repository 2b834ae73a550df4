// PDF and office files in the built application, where the reader and its character maps are separate files.

import { join } from "node:path"
import { utils, write } from "@e965/xlsx"
import { expect, test } from "vitest"
import { openDesk, writeFiles } from "#test/desk.ts"
import { dropFiles } from "#test/drop.ts"
import { docOf } from "#test/office.ts"
import { pdfOf } from "#test/pdf.ts"
import { scratchFolder } from "#test/scratch.ts"
import { officeFileOf } from "#test/zip.ts"

const document = `<w:document><w:body><w:p><w:commentRangeStart w:id="0"/><w:r><w:t>绿地很好</w:t></w:r>
  <w:commentRangeEnd w:id="0"/><w:r><w:commentReference w:id="0"/></w:r></w:p></w:body></w:document>`
const comments = `<w:comments><w:comment w:id="0" w:author="陈老师"><w:p><w:r><w:t>请写具体</w:t></w:r></w:p></w:comment></w:comments>`
const table = utils.book_new(utils.aoa_to_sheet([["样地", 27.5]]), "气温")

test("the assistant reads documents that are dropped on the message box, mentioned with @ or read by the tool, and the cards say what it got", async () => {
  const files = {
    "论文.pdf": pdfOf([["绿地能减轻热岛效应"]]),
    "批注.docx": await officeFileOf(document, { comments }),
    "气温.xlsx": new Uint8Array(write(table, { type: "buffer", bookType: "xlsx" })),
    "旧稿.doc": docOf({ body: "十年前的旧稿\r" })
  }
  const texts = ["绿地能减轻热岛效应", "{==绿地很好==}{>>陈老师: 请写具体<<}", "样地\\t27.5", "十年前的旧稿"]
  await using desk = await openDesk({ files: { ...files, "扫描.pdf": pdfOf([[]]) } })
  const { model, page, app, editor } = desk
  const lastPrompt = () => JSON.stringify(model.requests.at(-1)?.body.messages).replaceAll("\\\\", "\\")

  const elsewhere = scratchFolder()
  writeFiles(elsewhere, files)
  await dropFiles(editor, ...Object.keys(files).map((name) => join(elsewhere, name)))
  for (const name of Object.keys(files)) await page.getByText(name, { exact: true }).first().waitFor()
  model.say("收到四份")
  await desk.send("看看")
  await page.getByText("收到四份", { exact: true }).waitFor()
  for (const text of texts) expect(lastPrompt()).toContain(text)

  model.forget()
  model.say(
    Object.keys({ ...files, "扫描.pdf": "" }).map((filePath) => ({ call: "read", with: { filePath } })),
    "读完五份"
  )
  await desk.send("读")
  await page.getByText("读完五份", { exact: true }).waitFor()
  expect(await page.getByText("已读取文字", { exact: true }).count()).toBe(4)
  expect(lastPrompt()).toContain("Its pages are pictures without text")

  model.say("也读了")
  await editor.click()
  await app.type("@旧稿")
  await page.getByRole("option", { name: "旧稿.doc" }).first().click()
  await page.keyboard.press("Enter")
  await page.getByText("也读了", { exact: true }).waitFor()
  expect(model.requests.at(-1)?.body.messages.at(-1).content.at(-1).text).toContain("3: 十年前的旧稿")
  expect(app.errors).toEqual([])
})
