// Decides whether to compile after the user has accepted or rejected proposals. Edits of a native batch depend on each
// other, and some of them alone may not compile. So the compile waits for the last decision of the batch, even if that
// is a rejection.

import type { LatexPendingEdit, LatexReviewOutcome } from "#renderer/latex/review/records.ts"

type Edits = readonly Pick<LatexPendingEdit, "batchID">[]
type Outcome = Pick<LatexReviewOutcome, "accepted" | "compileAfterApply" | "compileMainFile">

/** The returned function must be called for every decision. `pending` lists the edits that are left, if known. */
export function createCompilePlan() {
  const waitingBatches = new Map<string, string | undefined>()
  const compiled = new Set<string>()

  function planOnce(key: string, mainFile: string | undefined) {
    if (compiled.has(key)) return undefined
    compiled.add(key)
    return { mainFile }
  }

  return (chosen: Edits, { accepted, compileAfterApply, compileMainFile }: Outcome, pending: Edits | undefined) => {
    const isRequested = compileAfterApply && accepted.length > 0
    const nativeBatchIDs = chosen.map(({ batchID }) => batchID).filter((id) => id.startsWith("native-"))
    if (nativeBatchIDs.length === 0)
      return isRequested ? planOnce(accepted.toSorted().join("/"), compileMainFile) : undefined
    if (isRequested) for (const id of nativeBatchIDs) waitingBatches.set(id, compileMainFile)
    const completeBatchID = nativeBatchIDs.find(
      (id) => waitingBatches.has(id) && pending?.every(({ batchID }) => batchID !== id)
    )
    return completeBatchID === undefined
      ? undefined
      : planOnce(`batch:${completeBatchID}`, waitingBatches.get(completeBatchID))
  }
}
