import { statSync } from "node:fs"
import { expect, onTestFinished, test, vi } from "vitest"
import { isOnlyInCloud } from "#server/project/snapshot/capture/cloud-only.ts"
import { Path } from "#server/runtime/global.ts"

test.for<[string, NodeJS.Platform, blocks: number, size: number, disk: number, boolean]>([
  ["a file of which the disk has only the name", "win32", 0, 50_000, 0, true],
  ["a downloaded file", "win32", 98, 50_000, 0, false],
  ["a short note that needs no space of its own", "win32", 0, 700, 0, false],
  ["a file on a network drive that reports no space", "win32", 0, 50_000, 1, false],
  ["an empty table of Linux", "linux", 0, 50_000, 0, false]
])("%s", ([, platform, blocks, size, disk, expected]) => {
  const spy = vi.spyOn(process, "platform", "get").mockReturnValue(platform)
  onTestFinished(() => spy.mockRestore())
  expect(isOnlyInCloud({ blocks, size, dev: statSync(Path.data).dev + disk })).toBe(expected)
})

test.skipIf(process.platform === "win32")("a file of OneDrive, which the user has moved to another disk", () => {
  const spy = vi.spyOn(process, "platform", "get").mockReturnValue("win32")
  onTestFinished(() => {
    spy.mockRestore()
    vi.unstubAllEnvs()
  })
  const file = { blocks: 0, size: 50_000, dev: statSync("/dev").dev }
  expect(isOnlyInCloud(file)).toBe(false)
  vi.stubEnv("OneDrive", "/dev")
  expect(isOnlyInCloud(file)).toBe(true)
})
