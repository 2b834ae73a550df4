import { Effect } from "effect"
import { expect, it } from "vitest"
import { paginate } from "#server/mcp/catalog.ts"
import { promptKey, toolKey } from "#server/mcp/key.ts"

it.each([
  [() => "same", "MCP list returned duplicate cursor: same"],
  [(cursor: string) => `${cursor}+`, "MCP list exceeded 100 pages"]
])("stops reading an endless list (%#)", async (next, message) => {
  const listing = paginate(
    (page) => Effect.succeed({ nextCursor: next(page?.cursor ?? "") }),
    () => []
  )
  await expect(Effect.runPromise(listing)).rejects.toThrow(message)
})

it("makes unique keys of Chinese and long names, which providers accept", () => {
  const long = "x".repeat(70)
  const keys = [
    toolKey("知网", "搜索"),
    toolKey("知网", "下载"),
    toolKey("万方", "搜索"),
    toolKey(long, "a"),
    toolKey(long, "b")
  ]
  expect(new Set(keys).size).toBe(keys.length)
  for (const key of keys) expect(key).toMatch(/^[\w-]{1,64}$/)
  expect(toolKey("open-computer-use", "get.App2")).toBe("open-computer-use_get_App2")
})

it("keeps the letters of prompt names, without spaces", () =>
  expect(promptKey("知网", "写 review.v2")).toBe("知网:写_review_v2"))
