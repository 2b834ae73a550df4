import { mkdtempSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { assert, it } from "vitest"
import { nativePath } from "#server/tool/shell/native-path.ts"
import { skipWithout } from "#test/skip.ts"

/** Simulates Git Bash, which resolves folders like "/tmp" with cygpath. */
const bash = join(mkdtempSync(join(tmpdir(), "git ")), "bash")
const answer = String.raw`[ "$5" = "/tmp/a b" ] && printf 'C:\\Temp\\a b\r\n'`
writeFileSync(bash, `#!/bin/sh\n[ "$1" = -lc ] && set -- 0 "$@" && ${answer}\n`, { mode: 0o755 })

it.each([
  [bash, "/c/论文/a.tex", String.raw`C:\论文\a.tex`],
  [bash, "/tmp/a b", String.raw`C:\Temp\a b`],
  [bash, "/unknown", "/unknown"],
  [bash, "src/a.tex", "src/a.tex"],
  ["cmd.exe", "/tmp/a b", "/tmp/a b"]
])("%s: converts %s to %s", async (shell, path, expected) => {
  if (expected.includes("Temp")) skipWithout("a Unix shell")
  assert.strictEqual(await nativePath(shell, path, "win32"), expected)
})
