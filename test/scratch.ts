/*
 * Writes the given files into a new temporary folder for one test.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs"
import { tmpdir } from "node:os"
import { dirname, join } from "node:path"
import { onTestFinished } from "vitest"

/** Creates a folder with these files, and removes it after the test. */
export function scratchFolder(files: Record<string, string> = {}, mode = 0o644) {
  // The path is resolved because the system's temporary folder can be a link, as on macOS, and
  // compared paths would then differ.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "论文-")))
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  for (const [name, text] of Object.entries(files)) {
    // A name may contain folders.
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text, { mode })
  }
  return folder
}
