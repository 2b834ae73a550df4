// Shows the pages of a PDF below each other. Only those near the visible part are in the DOM.

import type { PDFDocumentProxy } from "pdfjs-dist"
import { type ComponentProps, createComputed, createMemo, For, type JSX, onMount, Show, splitProps } from "solid-js"
import { createPdfColumn, type PdfColumn } from "#renderer/content/pdf/column.ts"
import { PAGE_GAP } from "#renderer/content/pdf/layout.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./pages.css"

const MAX_FIT_WIDTH = 960

interface PdfPagesProps {
  pdf: PDFDocumentProxy
  /** At 1, a page fits the width. */
  scale: number
  /** The view scrolls to this page whenever it changes. */
  page?: number
  /** Marked in the text of pages that are drawn from then on. */
  phrases?: readonly string[]
  /** Whether the pages get the focus once they are shown, so that the keys scroll them. */
  mayFocus?: () => boolean
}

export default function PdfPages(props: PdfPagesProps) {
  const { t } = useLanguage()
  const column = createPdfColumn({
    pdf: () => props.pdf,
    pageWidth: (availableWidth) => Math.min(availableWidth, MAX_FIT_WIDTH) * props.scale,
    phrases: () => props.phrases ?? []
  })
  let scroller!: HTMLDivElement
  createComputed(() => column.showPage(props.page ?? 1))
  onMount(() => props.mayFocus?.() && scroller.focus({ preventScroll: true }))
  return <PdfScroller ref={scroller} column={column} role="region" aria-label={t("pdf.pages")} />
}

interface PdfScrollerProps extends ComponentProps<"div"> {
  column: PdfColumn
  /** Rendered over a page's picture. */
  overlay?: (page: number) => JSX.Element
}

/** Fills a positioned parent. */
export function PdfScroller(props: PdfScrollerProps) {
  const [own, rest] = splitProps(props, ["column", "overlay"])
  const layout = () => own.column.layout()
  return (
    <div
      ref={(element) => own.column.attachScroller(element)}
      data-component="pdf-pages"
      data-slot="pdf-scroller"
      tabIndex={0}
      onScroll={() => own.column.followScroll()}
      {...rest}
    >
      <div
        ref={(element) => own.column.attachSheet(element)}
        data-slot="sheet"
        style={{ width: `${layout().width + 2 * PAGE_GAP}px`, height: `${layout().height}px` }}
      >
        {/* In reading order, as a selection across pages follows the DOM. */}
        <For each={own.column.nearPages().toSorted((one, other) => one - other)}>
          {(number) => (
            <Page column={own.column} number={number}>
              {own.overlay?.(number)}
            </Page>
          )}
        </For>
      </div>
    </div>
  )
}

function Page(props: { column: PdfColumn; number: number; children: JSX.Element }) {
  const { t } = useLanguage()
  const picture = createMemo(() => props.column.pictureOf(props.number))
  return (
    <div
      data-slot="page"
      role="group"
      aria-label={t("pdf.page", { number: props.number })}
      style={{
        "inset-inline": `${PAGE_GAP}px`,
        top: `${props.column.layout().topOf(props.number)}px`,
        height: `${props.column.layout().heightOf(props.number)}px`
      }}
    >
      <Show when={picture() && !picture()?.element} fallback={picture()?.element}>
        <p role="alert">{t("pdf.pageFailed")}</p>
      </Show>
      {props.children}
    </div>
  )
}
