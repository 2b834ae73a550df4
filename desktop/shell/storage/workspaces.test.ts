/*
 * Checks which folders and files the managed workspaces let a page reach, on real temporary
 * folders with symbolic links. Most tests start from two accounts, where the workspaces belong to
 * one and links lead into the other. The rest build their own folders, for a linked home folder
 * and for a large listing.
 */
import { symlinkSync, truncateSync, utimesSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { createManagedWorkspaces } from "#desktop/shell/storage/workspaces.ts"
import { scratchFolder } from "#test/scratch.ts"

function accounts() {
  const top = scratchFolder({
    "agent-accounts/ada/workspaces/w/章节/方法.tex": "论文",
    "agent-accounts/ada/workspaces/w/.hidden": "",
    "agent-accounts/ada/workspaces/w/node_modules/a": "",
    "agent-accounts/ben/secret": "s"
  })
  const ada = join(top, "agent-accounts/ada")
  const ben = join(top, "agent-accounts/ben")
  const folder = join(ada, "workspaces/w")
  // Both links lie inside ada's folder by name but lead to ben's, so only a check of real paths
  // can refuse them.
  symlinkSync(ben, join(folder, "link"))
  symlinkSync(ben, join(ada, "workspaces/out"))
  return { top, ben, folder, workspaces: createManagedWorkspaces(ada) }
}

test("a workspace lists and reads its own files, up to 50 MiB", async () => {
  const { folder, workspaces } = accounts()
  expect(await workspaces.ensure("w")).toBe(folder)
  expect(await workspaces.inspect(folder)).toEqual({ managed: true })
  // The match also fixes the length: the hidden file, `node_modules` and the link are left out.
  // Two characters of three UTF-8 bytes each give size 6.
  expect(await workspaces.files(folder)).toMatchObject([{ path: "章节/方法.tex", name: "方法.tex", size: 6 }])
  expect((await workspaces.read(folder, "章节/方法.tex")).content).toBe(Buffer.from("论文").toString("base64"))
  // Extends the empty file to one byte over the limit.
  truncateSync(join(folder, ".hidden"), 50 * 1024 * 1024 + 1)
  await expect(workspaces.read(folder, ".hidden")).rejects.toThrow("Preview file exceeds 50 MB")
})

test("a workspace is also recognized by its real path, if the user's home folder is a link", async () => {
  const top = scratchFolder({ "data/workspaces/w/方法.tex": "" })
  symlinkSync(join(top, "data"), join(top, "home"))
  const { ensure, inspect } = createManagedWorkspaces(join(top, "home"))
  for (const folder of [await ensure("w"), join(top, "data/workspaces/w")])
    expect(await inspect(folder)).toEqual({ managed: true })
  expect(await inspect(join(top, "data"))).toEqual({ managed: false })
})

test("the newest files of a large folder are listed, even from deep subfolders", async () => {
  const chapters = Array.from({ length: 600 }, (_, at) => [`a/b/c/${at}.md`, ""])
  const folder = scratchFolder({ ...Object.fromEntries(chapters), "摘要.md": "", "z/z/图.png": "" })
  // Makes the 600 chapters older than the other two files, which must therefore survive the cut to
  // 500.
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

test("no path or link gives access to another account's files", async () => {
  const { top, ben, folder, workspaces } = accounts()
  await expect(workspaces.ensure("../x")).rejects.toThrow("Invalid workspace identifier")
  // The name is a valid identifier and `mkdir` accepts the existing link, so the comparison of
  // real paths has to refuse it.
  await expect(workspaces.ensure("out")).rejects.toThrow("Invalid workspace directory")
  await expect(workspaces.read(folder, "link/secret")).rejects.toThrow("File is outside workspace")
  // The file does lie inside `top`, so only the account check can refuse it.
  await expect(workspaces.read(top, "agent-accounts/ben/secret")).rejects.toThrow("File is outside workspace")
  await expect(workspaces.files(ben)).rejects.toThrow("Workspace belongs to another account")
  expect(await workspaces.inspect(join(folder, "link"))).toEqual({ managed: false })
  expect(await workspaces.files(top)).toEqual([])
})
