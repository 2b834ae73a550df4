/*
 * Runs the project dialog in a browser against a started server, once for a plain folder and once
 * for a git repository. A dropped picture and a typed name are saved, then both are taken away
 * through the same dialog, with `project` reading the bundle's current state after each save. The
 * second half depends on the first, as the button that removes a picture has that name only while
 * one is set.
 */
import { expect, test } from "vitest"
import { page } from "vitest/browser"
import { DialogEditProject } from "#renderer/dialogs/project/project-dialog.tsx"
import type { ServerBundle } from "#renderer/sync/server/bundle.ts"
import { useServerBundle } from "#renderer/sync/server/server-choice.ts"
import { openDialog } from "#renderer/test/dialog.tsx"
import { startServer } from "#renderer/test/server.ts"
import { createSession } from "#renderer/test/state.tsx"

async function photo() {
  // At 1600 × 900 the picture isn't square, so the 128 × 128 expected later can't come from
  // scaling alone with its proportions kept.
  const canvas = new OffscreenCanvas(1600, 900)
  canvas.getContext("2d")?.fillRect(0, 0, 900, 900)
  return new File([await canvas.convertToBlob()], "照片.png", { type: "image/png" })
}

function drop(file: File) {
  const dataTransfer = new DataTransfer()
  dataTransfer.items.add(file)
  page.getByRole("group", { name: "图标" }).element().dispatchEvent(new DragEvent("drop", { dataTransfer }))
}

test.for(["folder", "repository"])("a %s gets a name and a small icon, and loses both again", async (kind) => {
  const server = await startServer()
  if (kind === "repository") {
    const command = "git init && git -c user.name=a -c user.email=a@b.c commit --allow-empty -m a"
    await server.client.session.shell({ sessionID: await createSession(server), agent: "build", command })
    await server.client.instance.dispose()
  }
  let bundle!: ServerBundle
  const project = () => bundle.projects.list()[0]!
  const { show, dialogs, sync } = await openDialog(server, () => {
    bundle = useServerBundle({})()
    bundle.projects.open(server.directory)
    return <DialogEditProject server={server.connection} project={project()} />
  })
  await expect.poll(() => sync().peek(server.directory)[0].project).not.toBe("")
  await show()
  async function save() {
    await page.getByRole("button", { name: "保存" }).click()
    await expect.poll(() => dialogs.active).toBeUndefined()
  }

  drop(new File(["坏了"], "坏.png", { type: "image/png" }))
  // Dispatched right after the drop, without waiting, so saving is requested before the file can
  // have been read. The dialog has to stay open and show the error.
  page.getByRole("button", { name: "保存" }).element().dispatchEvent(new MouseEvent("click"))
  await expect.element(page.getByText(/^无法读取/)).toBeVisible()
  drop(await photo())
  await page.getByLabelText("名称").fill(" 博士论文 ")
  await save()
  const icon = await createImageBitmap(await (await fetch(project().icon?.override ?? "")).blob())
  expect([project().name, icon.width, icon.height]).toEqual(["博士论文", 128, 128])
  // The server's own record carries the name only for a repository; for a plain folder the name
  // shows up in the bundle alone.
  expect((await server.client.project.current()).data.name).toBe(kind === "repository" ? "博士论文" : undefined)

  await show()
  await page.getByRole("button", { name: "移除图片" }).click()
  // The folder's own name counts as no name: for a directory ending in `/x`, saving "x" leaves
  // `name` empty.
  await page.getByLabelText("名称").fill(server.directory.split("/").at(-1)!)
  await save()
  expect(project().name || project().icon?.override).toBeFalsy()
})
