/*
 * Tests that saveTo checks its target again once the download has begun. Both saves start while
 * the name is still free, and the second gets its response only after the first has ended.
 */
import { readdirSync, readFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"
import { saveTo } from "#desktop/plugin/tool/file.ts"
import type { ToolScope } from "#desktop/plugin/tool/tool.ts"
import { scratchFolder } from "#test/scratch.ts"

test("if two downloads use the same new name, the later one doesn't overwrite the earlier one", async () => {
  const directory = scratchFolder()
  const context = { directory, askToEditFile: async () => {} }
  const scope = { context, options: { signal: new AbortController().signal } } as unknown as ToolScope
  const save = (text: string, start?: Promise<unknown>) =>
    saveTo(scope, { destination: "论文.pdf" }, async () => (await start, new Response(text)))

  const first = save("甲")
  await expect(save("乙", first)).rejects.toThrow("未覆盖")
  expect(readFileSync(join(directory, "论文.pdf"), "utf8")).toBe("甲")
  // The refused save must leave no partial file beside the first one.
  expect(readdirSync(directory)).toEqual(["论文.pdf"])
})
