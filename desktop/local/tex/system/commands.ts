// The only command that TeX may run for a document. Packages such as hardwrap ask the program kpsewhich for the length of
// TeX's lines. The real program can also start others and write fonts, so a script takes its place that knows this answer.

import { mkdir, writeFile } from "node:fs/promises"
import { join, posix } from "node:path"

/** By default, TeX breaks its messages after 79 bytes, even within a file name. */
export const MAX_PRINT_LINE = "10000"

const FOLDER = "commands"
const SCRIPT = `#!/bin/sh
[ "$*" = -var-value=max_print_line ] && echo ${MAX_PRINT_LINE}
`

/** TeX can't write into its home folder. */
export async function writeCommands(home: string) {
  await mkdir(join(home, FOLDER), { recursive: true })
  await writeFile(join(home, FOLDER, "kpsewhich"), SCRIPT, { mode: 0o755 })
}

/**
 * The settings with which an engine finds the script first. Windows can't run it. There, the list needs an entry with a
 * blank, which is no command: an empty list would stand for the default one.
 */
export const commandSettings = (home: string, path = "") =>
  process.platform === "win32"
    ? { shell_escape_commands: "no command" }
    : { shell_escape_commands: "kpsewhich", PATH: `${posix.join(home, FOLDER)}:${path}` }
