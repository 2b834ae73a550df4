// Joins what undone commands had overwritten with what their undo has set back, so that each file is listed once.

import type { SetBack, SetBackFile } from "#common/records/session.ts"
import { callMessageOf } from "#common/tool/set-back-id.ts"

export interface OfferedVersion extends SetBackFile {
  /** The user may have saved this version while a command ran, which has overwritten it. */
  readonly isOverwritten?: boolean
}

const isOfCommand = ({ id }: SetBack) => callMessageOf(id) !== undefined

export function joinOverwritten(all: readonly SetBack[]): readonly SetBack[] {
  const undos = all.filter((one) => !isOfCommand(one)).toSorted((one, other) => one.time - other.time)
  const undoOf = ({ time }: SetBack) => undos.findLast((undo) => undo.time <= time)
  const groups = Map.groupBy(all, (one) => (isOfCommand(one) ? (undoOf(one) ?? one) : one))
  return Array.from(groups, ([first, parts]) => ({
    ...first,
    files: parts
      .toSorted((one, other) => Number(isOfCommand(other)) - Number(isOfCommand(one)))
      .flatMap((part) =>
        isOfCommand(part) ? part.files.map((file) => ({ ...file, isOverwritten: true })) : part.files
      )
  }))
}
