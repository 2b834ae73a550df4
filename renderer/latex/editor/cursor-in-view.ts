// Keeps the cursor's line visible when the editor's size changes, and tells whether the user has scrolled away from it.

import { EditorView, ViewPlugin } from "@codemirror/view"

/**
 * Scrolls back to the cursor's line if a change of the size hides it: the PDF, an error or the floating conversation has
 * opened, or the lines are wrapped anew.
 */
export const cursorInView = ViewPlugin.define(
  (view) => {
    let size = ""
    let wasVisible = true
    function isVisible() {
      // After a change of the size, the cursor's place says nothing about what the user has done.
      if (sizeOf(view) === size) wasVisible = overflowOfCursor(view) < 1
      return wasVisible
    }
    const checkSoon = () => view.requestMeasure({ key: isVisible, read: isVisible })
    const observer = new ResizeObserver(() => {
      if (view.scrollDOM.clientHeight === 0 || sizeOf(view) === size) return
      size = sizeOf(view)
      if (!wasVisible || overflowOfCursor(view) === 0) return
      const { head } = view.state.selection.main
      view.dispatch({ effects: EditorView.scrollIntoView(head, { yMargin: 2 * view.defaultLineHeight }) })
    })
    observer.observe(view.scrollDOM)
    // Gets a padding as high as the floating conversation.
    observer.observe(view.contentDOM, { box: "border-box" })
    return {
      isScrolledAway: () => !isVisible(),
      checkSoon,
      update: ({ selectionSet }) => selectionSet && checkSoon(),
      destroy: () => observer.disconnect()
    }
  },
  {
    eventObservers: {
      scroll() {
        this.checkSoon()
      }
    },
    provide: () => EditorView.scrollMargins.of((view) => ({ bottom: coveredHeight(view) }))
  }
)

/** The part of the editor that nothing covers, in the window. */
export function visibleArea(view: EditorView) {
  const { left, top, bottom } = view.scrollDOM.getBoundingClientRect()
  return { left, top, bottom: bottom - coveredHeight(view) }
}

/** The part of the cursor that is cut off: 0 if it is visible, and 1 if it isn't. */
function overflowOfCursor(view: EditorView) {
  const { top, bottom } = visibleArea(view)
  const { head, assoc } = view.state.selection.main
  // Where a line is wrapped, a position has two places: at the end of a row, and at the start of the next one.
  const cursor = view.coordsAtPos(head, assoc < 0 ? -1 : 1)
  if (!cursor) return 1
  const hidden = Math.max(0, top - cursor.top, cursor.bottom - bottom)
  return Math.min(1, hidden / (cursor.bottom - cursor.top))
}

const sizeOf = (view: EditorView) =>
  `${view.scrollDOM.clientWidth} ${view.scrollDOM.clientHeight - coveredHeight(view)}`

/** The height of the floating conversation over the editor. CodeMirror itself ignores `scroll-padding`. */
const coveredHeight = ({ scrollDOM }: EditorView) =>
  Number.parseFloat(getComputedStyle(scrollDOM).scrollPaddingBottom) || 0
