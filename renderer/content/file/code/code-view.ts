// Wraps the library's four views, of a text or a diff, virtualized or not, behind one interface.

import { DIFFS_TAG_NAME, File, FileDiff, VirtualizedFile, VirtualizedFileDiff, Virtualizer } from "@pierre/diffs"
import { type Content, diffHasLine, linesOf } from "#renderer/content/file/code/code-content.ts"
import { defaultOptions, getWorkerPool, metrics } from "#renderer/content/file/code/setup.ts"
import type { FileProps, LineAnnotation, LinePlace } from "#renderer/content/file/props.ts"
import { scrollParent } from "#renderer/kit/scroll/parent.ts"
import type { SelectedLineRange } from "#renderer/state/file/selection.ts"

export type CodeView = ReturnType<typeof createCodeView>

interface CodeViewOptions extends Required<Pick<FileProps, "mode" | "renderAnnotation" | "renderGutterUtility">> {
  diffStyle: "unified" | "split"
  hunkSeparators: "line-info-basic" | "simple"
  expandUnchanged: boolean
  virtualize: boolean
  enableLineSelection: boolean
  enableGutterUtility: boolean
  onLineSelectionStart(range: SelectedLineRange | null): void
  onLineSelectionChange(range: SelectedLineRange | null): void
  onLineSelectionEnd(range: SelectedLineRange | null): void
  /** Called when rows were drawn or replaced. */
  onRows(): void
}

/** The library's annotation, with ours as its metadata. */
type LibraryAnnotation = Parameters<File<LineAnnotation>["getAnnotationSlotName"]>[0]

export function createCodeView(container: HTMLElement, { mode, virtualize, onRows, ...settings }: CodeViewOptions) {
  const host = container.appendChild(document.createElement(DIFFS_TAG_NAME))
  const lease = virtualize ? acquireVirtualizer(container) : undefined
  const split = mode === "diff" && settings.diffStyle === "split"
  const options = {
    ...defaultOptions,
    ...settings,
    renderAnnotation,
    onPostRender(_host: HTMLElement, _view: unknown, phase: string) {
      if (phase === "unmount") return
      removeStaleAnnotations()
      onRows()
    }
  }
  const [Whole, Windowed] =
    mode === "text"
      ? [File<LineAnnotation>, VirtualizedFile<LineAnnotation>]
      : [FileDiff<LineAnnotation>, VirtualizedFileDiff<LineAnnotation>]
  const view = lease
    ? new Windowed(options, lease.virtualizer, metrics, getWorkerPool())
    : new Whole(options, getWorkerPool())
  let content: Content | undefined
  /** Maps our annotation elements to the empty elements that the library got instead. */
  const placeholders = new Map<HTMLElement, HTMLElement>()

  /**
   * The library removes its elements from the page whenever the lines change, which would interrupt typing in them. So
   * it gets empty ones, and ours stay beside them in the same slot.
   */
  function renderAnnotation(annotation: LibraryAnnotation) {
    const element = settings.renderAnnotation(annotation.metadata)
    if (!element) return undefined
    element.slot = view.getAnnotationSlotName(annotation)
    element.style.whiteSpace = "normal"
    if (element.parentNode !== host) host.append(element)
    const placeholder = document.createElement("div")
    placeholders.set(element, placeholder)
    return placeholder
  }

  function removeStaleAnnotations() {
    for (const [element, placeholder] of placeholders) {
      if (host.contains(placeholder)) continue
      placeholders.delete(element)
      // Another view that replaces this one may have taken the element over already.
      if (element.parentNode === host) element.remove()
    }
  }

  function draw(next: Content, annotations: readonly LineAnnotation[]) {
    content = next
    const lineAnnotations = annotations.map((metadata) => ({
      lineNumber: metadata.lineNumber,
      side: metadata.side ?? "additions",
      metadata
    }))
    const place = { fileContainer: host, lineAnnotations, forceRender: true }
    if (view.type === "file" && !("hunks" in next)) view.render({ ...place, file: next })
    if (view.type !== "file" && "hunks" in next) view.render({ ...place, fileDiff: next })
  }

  /** Returns the index of a line among all rows, drawn or not, or undefined if the diff doesn't contain it. */
  function rowIndex(line: LinePlace) {
    if (view.type === "file") return line.lineNumber - 1
    if (!content || !("hunks" in content) || !diffHasLine(content, line)) return undefined
    return view.getLineIndex(line.lineNumber, line.side)?.[split ? 1 : 0]
  }

  function unfold({ lineNumber, side }: LinePlace) {
    if (view.type !== "file" && content && "hunks" in content && !content.isPartial) view.revealLine(lineNumber, side)
  }

  /** Scrolls until the line is drawn, and then calls `then`, unless the user has scrolled elsewhere meanwhile. */
  function scrollToLine({ lineNumber, side }: LinePlace, then: () => void, align: ScrollLogicalPosition = "center") {
    if (!lease || !(view instanceof VirtualizedFile || view instanceof VirtualizedFileDiff)) return then()
    lease.virtualizer.scrollSpanIntoView({
      align,
      onDone: (result) => result === "settled" && then(),
      resolveSpan() {
        const span = view.getLinePosition(lineNumber, side)
        if (!span) return undefined
        // A paragraph higher than the view is shown from its start.
        const height = Math.min(span.height, lease.viewHeight())
        return { top: span.top + lease.virtualizer.getOffsetInScrollContainer(host), height }
      }
    })
  }

  return {
    split,
    isDiff: mode === "diff",
    root: () => host.shadowRoot ?? undefined,
    isReady: () => Boolean(host.shadowRoot?.querySelector(mode === "text" ? "pre" : "[data-line]")),
    content: () => content,
    lines: () => (content ? linesOf(content, split) : []),
    isFolded: ({ lineNumber, side }: LinePlace) =>
      view.type !== "file" && view.isLineInCollapsedContext(lineNumber, side),
    unfold,
    draw,
    rowIndex,
    scrollToLine,
    select: (range: SelectedLineRange | null) => view.setSelectedLines(range, { notify: false }),
    dispose() {
      view.cleanUp()
      host.remove()
      lease?.release()
    }
  }
}

const virtualizers = new Map<HTMLElement | Document, { virtualizer: Virtualizer; leases: Set<object> }>()

/** All views in one scrolling element share a virtualizer, which ends with the last of them. */
function acquireVirtualizer(element: HTMLElement) {
  const root = scrollParent(element) ?? document
  const entry = virtualizers.get(root) ?? { virtualizer: new Virtualizer(), leases: new Set() }
  if (!virtualizers.has(root)) {
    // The library observes the child that contains the rows for changes of its height.
    entry.virtualizer.setup(
      root,
      [...root.children].find((child) => child.contains(element))
    )
    virtualizers.set(root, entry)
  }
  const lease = {
    virtualizer: entry.virtualizer,
    viewHeight: () => (root instanceof Document ? innerHeight : root.clientHeight),
    release() {
      if (!entry.leases.delete(lease) || entry.leases.size > 0) return
      entry.virtualizer.cleanUp()
      virtualizers.delete(root)
    }
  }
  entry.leases.add(lease)
  return lease
}
