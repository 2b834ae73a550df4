// Places the saved comments and the draft in the viewer, and builds their elements.

import { type Accessor, createEffect, createMemo, createRoot, getOwner, type JSX, onCleanup } from "solid-js"
import { insert } from "solid-js/web"
import type { LineAnnotation } from "#renderer/content/file/props.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

export interface LineComment {
  id: string
  comment: string
  selection: SelectedLineRange
  /** The commented text is no longer in the file. */
  isLost?: boolean | undefined
}

/** The metadata is the id of a saved comment, or `DRAFT`. */
type LineCommentAnnotation = LineAnnotation<string>

export const DRAFT = "draft"

/** Returns the same list while no comment moves, so that editing a comment's text redraws no rows. */
export function createLineCommentAnnotations(
  comments: Accessor<readonly LineComment[]>,
  draftRange: Accessor<SelectedLineRange | null>
) {
  const annotations = createMemo(
    () => {
      const saved = comments().map(({ id, selection }) => annotate(id, selection))
      const draft = draftRange()
      return draft ? [...saved, annotate(DRAFT, draft)] : saved
    },
    [],
    { equals: sameAnnotationLists }
  )
  return annotations
}

/** The viewer calls this at every redraw. Each annotation is built once, and disposed when it leaves the list. */
export function createLineCommentAnnotationRenderer(
  annotations: Accessor<readonly LineCommentAnnotation[]>,
  renderComment: (key: string) => JSX.Element
) {
  const owner = getOwner()
  const hosts = new Map<string, { host: HTMLElement; dispose: () => void }>()

  const mount = (key: string) =>
    createRoot((dispose) => {
      const host = document.createElement("div")
      insert(host, renderComment(key))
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

/** Old and new line numbers can't be compared: a range over both sides comes from the viewer in display order. */
export function lastLineOf({ start, end, side, endSide = side }: SelectedLineRange) {
  return { lineNumber: endSide === side ? Math.max(start, end) : end, side: endSide }
}

const annotate = (key: string, range: SelectedLineRange): LineCommentAnnotation => ({
  ...lastLineOf(range),
  metadata: key
})

const sameAnnotationLists = (a: readonly LineCommentAnnotation[], b: readonly LineCommentAnnotation[]) =>
  JSON.stringify(a) === JSON.stringify(b)
