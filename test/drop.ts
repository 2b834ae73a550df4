import type { Locator } from "playwright-core"

/** Drops files on an element, as if they came from a file manager. */
export async function dropFiles(target: Locator, ...files: string[]) {
  const { x = 0, y = 0 } = (await target.boundingBox()) ?? {}
  const session = await target.page().context().newCDPSession(target.page())
  const data = { items: [], files, dragOperationsMask: 1 }
  for (const type of ["dragEnter", "dragOver", "drop"] as const)
    await session.send("Input.dispatchDragEvent", { type, x: x + 10, y: y + 10, data })
  await session.detach()
}
