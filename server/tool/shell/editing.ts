// The commands that change files as the agent's file tools do. They run without a question where those would ask none and
// undo brings the files back.

import { lstat } from "node:fs/promises"
import { dirname } from "node:path"
import { isSamePath } from "#server/runtime/file/path.ts"
import { resolveLinks } from "#server/runtime/file/real-path.ts"
import type { ShellCommand } from "#server/tool/shell/command.ts"
import { findUsages, fitUsages, type Operand, substitution, usagesIn } from "#server/tool/shell/harmless.ts"

const usages = usagesIn(String.raw`
  cp: -[fpv]+ FILE TARGET END
  mkdir: -[pv]+ TARGET
  mv: -[fv]+ EDITED TARGET END
  pdftotext: -(layout|nopgbrk|raw) -[fl]\s\d+ -enc\sUTF-8 FILE TARGET END
  rm: -[fv]+ EDITED
  tee: -a EDITED
  touch: TARGET`)

/** On macOS, the word after "-i" is the end of a file name. */
const substitutions = process.platform === "darwin" ? [] : usagesIn(`sed -i: -[Er] ${substitution} EDITED`)

/** Returns the operands of a command for each usage that it fits, as `findUsages` does. */
export function findEdits(command: ShellCommand): readonly (readonly Operand[])[] {
  const { files, inputFiles = [], ignoresCase = false } = command
  if (ignoresCase) return []
  const written = files.filter((word) => !inputFiles.includes(word)).map((word): Operand => ({ use: "EDITED", word }))
  return written.length === 0
    ? fitUsages(command, [...usages, ...substitutions])
    : findUsages({ ...command, files: inputFiles }).map((operands) => [...operands, ...written])
}

/** Tells what the agent may do with a file. */
export interface FilePermissions {
  /** Whether its file tools would change the file without asking. */
  readonly isAllowed: (path: string) => Promise<boolean>
  /** Whether undo brings the file back as it is now. */
  readonly canRevert: (path: string) => Promise<boolean>
}

/** `searchPath` has the folders in which the shell finds programs: a new one could take the place of `ls`. */
export async function canChange(
  use: Operand["use"],
  path: string,
  { isAllowed, canRevert }: FilePermissions,
  searchPath: readonly string[]
) {
  const folder = await resolveLinks(dirname(path))
  for (const other of searchPath) if (isSamePath(await resolveLinks(other), folder)) return false
  if (!(await isAllowed(path))) return false
  const found = await lstat(path).catch(() => undefined)
  if (found?.isDirectory()) return use === "TARGET"
  return found === undefined || (found.isFile() && (await canRevert(path)))
}
