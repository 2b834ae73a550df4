// Where the saved comments and the draft stand in the viewer, and the elements that stand there.

import { type Accessor, createEffect, createMemo, createRoot, getOwner, type JSX, onCleanup } from "solid-js"
import { insert } from "solid-js/web"
import type { LineAnnotation } from "#renderer/review/file/props.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

export interface LineComment {
  id: string
  comment: string
  selection: SelectedLineRange
  /** The text that it is about is no longer there. */
  isLost?: boolean | undefined
}

/** The metadata is the id of a saved comment, or `DRAFT`. */
type LineCommentAnnotation = LineAnnotation<string>

export const DRAFT = "draft"

/** The list keeps its identity while nothing moves, so that editing a text redraws no rows. */
export function createLineCommentAnnotations(
  comments: Accessor<readonly LineComment[]>,
  draftRange: Accessor<SelectedLineRange | null>
) {
  const annotations = createMemo(
    () => {
      const [saved, draft] = [comments().map(({ id, selection }) => annotate(id, selection)), draftRange()]
      return draft ? [...saved, annotate(DRAFT, draft)] : saved
    },
    [],
    { equals: sameAnnotationLists }
  )
  return annotations
}

/** The viewer asks anew whenever it redraws; each annotation is built once and lives until it leaves the list. */
export function createLineCommentAnnotationRenderer(
  annotations: Accessor<readonly LineCommentAnnotation[]>,
  element: (key: string) => JSX.Element
) {
  const owner = getOwner()
  const hosts = new Map<string, { host: HTMLElement; dispose: () => void }>()

  const mount = (key: string) =>
    createRoot((dispose) => {
      const host = document.createElement("div")
      host.toggleAttribute("data-prevent-autofocus")
      insert(host, element(key))
      return { host, dispose }
    }, owner)

  function keepOnly(kept: readonly LineCommentAnnotation[]) {
    for (const [key, { dispose }] of hosts) {
      if (kept.some(({ metadata }) => metadata === key)) continue
      dispose()
      hosts.delete(key)
    }
  }

  createEffect(() => keepOnly(annotations()))
  onCleanup(() => keepOnly([]))

  return ({ metadata: key }: LineCommentAnnotation) => {
    const entry = hosts.get(key) ?? mount(key)
    hosts.set(key, entry)
    return entry.host
  }
}

/** Old and new line numbers don't compare: a range over both sides comes from the viewer in the order of display. */
export function lastLineOf({ start, end, side, endSide = side }: SelectedLineRange) {
  return { lineNumber: endSide === side ? Math.max(start, end) : end, side: endSide }
}

const annotate = (key: string, range: SelectedLineRange): LineCommentAnnotation => ({
  ...lastLineOf(range),
  metadata: key
})

const sameAnnotationLists = (a: readonly LineCommentAnnotation[], b: readonly LineCommentAnnotation[]) =>
  JSON.stringify(a) === JSON.stringify(b)
