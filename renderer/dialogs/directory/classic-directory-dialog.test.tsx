import { expect, test, vi } from "vitest"
import { page, userEvent } from "vitest/browser"
import { DialogSelectDirectory } from "#renderer/dialogs/directory/classic-directory-dialog.tsx"
import { openDialog } from "#renderer/test/dialog.tsx"
import { startServer } from "#renderer/test/server.ts"

test("the classic picker lists the folders below the start, and finds one by its path", async () => {
  const server = await startServer({ files: { "论文/第一章/引言.tex": "", "数据/表.csv": "", "说明.md": "" } })
  const onSelect = vi.fn()
  const { dialogs } = await openDialog(server, () => (
    <DialogSelectDirectory multiple server={server.connection} start={server.directory} onSelect={onSelect} />
  ))
  const row = (name: RegExp) => page.getByRole("option", { name })
  await expect.element(row(/^数据/)).toBeVisible()
  expect(row(/^说明/).query()).toBeNull()

  await page.getByRole("combobox").fill("附录")
  await expect.element(page.getByRole("status")).toHaveTextContent("没有找到与“附录”相关的结果")
  await page.getByRole("combobox").fill(`${server.directory}/数据/../论文/第`)
  await expect.element(row(/^第一章/)).toBeVisible()
  await userEvent.keyboard("{Enter}")
  await expect.poll(() => dialogs.active).toBeUndefined()
  expect(onSelect.mock.calls).toEqual([[[`${server.directory}/论文/第一章`]]])
})
