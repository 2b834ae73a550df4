import { expect, test, vi } from "vitest"
import { page } from "vitest/browser"
import { DeleteSessionDialog } from "#renderer/dialogs/session/delete-dialog.tsx"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { createTestPlatform, mount } from "#renderer/test/platform.tsx"
import { startServer } from "#renderer/test/server.ts"
import { connectedTo } from "#renderer/test/sync.tsx"

const ownFolder = (digit: string) => `workspaces/${digit.repeat(8)}-0000-4000-8000-000000000000`

test("before a conversation without a project is deleted, its folder can be opened if there are files, or else its path copied", async () => {
  const files = { [`${ownFolder("1")}/稿件/投稿信.md`]: "", [`${ownFolder("2")}/图/.DS_Store`]: "", "论文.tex": "" }
  const server = await startServer({ files })
  const openPath = vi.fn(async () => {})
  const look = vi.spyOn(ServerConnection, "builtin")
  const options = { wrapper: connectedTo(server), platform: createTestPlatform({ openPath }) }
  const remains = page.getByText(/这个对话的文件不会删除/)
  const ofProject = page.getByText(/项目里的文件不受影响/)
  async function ask(folder: string) {
    const directory = `${server.directory}/${folder}`
    const unused = () => {}
    const view = () => (
      <DeleteSessionDialog open name="投稿" directory={directory} onConfirm={unused} onCancel={unused} />
    )
    return { directory, ...(await mount(view, options)) }
  }

  look.mockReturnValue(true)
  const here = await ask(ownFolder("1"))
  await page.getByRole("button", { name: "打开所在文件夹" }).click()
  expect(openPath.mock.calls).toEqual([[here.directory]])
  await expect.element(ofProject).not.toBeInTheDocument()
  here.unmount()

  look.mockReturnValue(false)
  const elsewhere = await ask(ownFolder("1"))
  await expect.element(page.getByRole("textbox", { name: "文件夹" })).toHaveValue(elsewhere.directory)
  elsewhere.unmount()

  const listed = async () =>
    (await server.relay.requests()).filter(({ url, isOpen }) => url.startsWith("/file?") && !isOpen).length
  const before = await listed()
  const empty = await ask(ownFolder("2"))
  await expect.poll(listed).toBe(before + 2)
  await new Promise((done) => setTimeout(done, 200))
  await expect.element(remains).not.toBeInTheDocument()
  empty.unmount()

  await ask("")
  await expect.element(ofProject).toBeVisible()
  await expect.element(remains).not.toBeInTheDocument()
})
