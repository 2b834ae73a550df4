import { isBuildOutput } from "#common/file-name/build-output.ts"
import type { FileDiff } from "#common/records/session.ts"

/** Keeps only the last entry of each file, and leaves out what a compilation writes beside its PDF. */
export function listTurnDiffs(diffs: readonly FileDiff[] = []) {
  const last = new Map(diffs.map((diff) => [diff.file, diff]))
  // A second compilation may write the same ".aux" file again, but the PDF always differs.
  const isCompiled = (aux: string) => last.has(aux) || last.has(aux.replace(/aux$/, "pdf"))
  return diffs.filter((diff) => last.get(diff.file) === diff && !isBuildOutput(diff.file, isCompiled))
}
