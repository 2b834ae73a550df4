import { symlinkSync, truncateSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { createManagedWorkspaces } from "#desktop/shell/storage/workspaces.ts"
import { scratchFolder } from "#test/scratch.ts"

function accounts() {
  const top = scratchFolder({
    "agent-accounts/her/workspaces/w/章节/方法.tex": "论文",
    "agent-accounts/her/workspaces/w/.hidden": "",
    "agent-accounts/her/workspaces/w/node_modules/a": "",
    "agent-accounts/him/secret": "s"
  })
  const [her, him] = [join(top, "agent-accounts/her"), join(top, "agent-accounts/him")]
  const folder = join(her, "workspaces/w")
  symlinkSync(him, join(folder, "link"))
  symlinkSync(him, join(her, "workspaces/out"))
  return { top, him, folder, workspaces: createManagedWorkspaces(her) }
}

test("a workspace lists and reads its own files, up to 50 MiB", async () => {
  const { folder, workspaces } = accounts()
  expect(await workspaces.ensure("w")).toBe(folder)
  expect(await workspaces.inspect(folder)).toEqual({ managed: true })
  expect(await workspaces.files(folder)).toMatchObject([{ path: "章节/方法.tex", name: "方法.tex", size: 6 }])
  expect((await workspaces.read(folder, "章节/方法.tex")).content).toBe(Buffer.from("论文").toString("base64"))
  truncateSync(join(folder, ".hidden"), 50 * 1024 * 1024 + 1)
  await expect(workspaces.read(folder, ".hidden")).rejects.toThrow("Preview file exceeds 50 MB")
})

test("a workspace is known by its real path too, where the user's home is a link", async () => {
  const top = scratchFolder({ "data/workspaces/w/方法.tex": "" })
  symlinkSync(join(top, "data"), join(top, "home"))
  const { ensure, inspect } = createManagedWorkspaces(join(top, "home"))
  for (const folder of [await ensure("w"), join(top, "data/workspaces/w")])
    expect(await inspect(folder)).toEqual({ managed: true })
  expect(await inspect(join(top, "data"))).toEqual({ managed: false })
})

test("of a large folder the newest files are listed, however deep they lie", async () => {
  const chapters = Array.from({ length: 600 }, (_, at) => [`a/b/c/${at}.md`, ""])
  const folder = scratchFolder({ ...Object.fromEntries(chapters), "摘要.md": "", "z/z/图.png": "" })
  for (const [name] of chapters) utimesSync(join(folder, name!), 0, 0)
  const listed = await createManagedWorkspaces(scratchFolder()).files(folder)
  expect(listed).toHaveLength(500)
  expect(
    listed
      .slice(0, 2)
      .map(({ path }) => path)
      .sort()
  ).toEqual(["z/z/图.png", "摘要.md"])
})

test("no path or link leads into another account", async () => {
  const { top, him, folder, workspaces } = accounts()
  await expect(workspaces.ensure("../x")).rejects.toThrow("Invalid workspace identifier")
  await expect(workspaces.ensure("out")).rejects.toThrow("Invalid workspace directory")
  await expect(workspaces.read(folder, "link/secret")).rejects.toThrow("File is outside workspace")
  await expect(workspaces.read(top, "agent-accounts/him/secret")).rejects.toThrow("File is outside workspace")
  await expect(workspaces.files(him)).rejects.toThrow("Workspace belongs to another account")
  expect(await workspaces.inspect(join(folder, "link"))).toEqual({ managed: false })
  expect(await workspaces.files(top)).toEqual([])
})
