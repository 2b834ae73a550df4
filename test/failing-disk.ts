// Lets an operation of the disk fail until the end of the test.

import fs from "node:fs"
import { syncBuiltinESMExports } from "node:module"
import { onTestFinished, vi } from "vitest"

export function failAt(operation: "fsyncSync" | "linkSync" | "writeFileSync", code: string) {
  const spy = vi.spyOn(fs, operation).mockImplementation(() => {
    throw Object.assign(new Error(code), { code })
  })
  syncBuiltinESMExports()
  onTestFinished(() => {
    spy.mockRestore()
    syncBuiltinESMExports()
  })
}
