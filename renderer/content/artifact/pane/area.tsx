import { createEffect, createSignal, type JSX, lazy, untrack } from "solid-js"
import type { Preview } from "#renderer/content/artifact/prepare.ts"
import { SheetsView } from "#renderer/content/artifact/sheet/sheet-view.tsx"
import { copyWithoutTheme } from "#renderer/content/copy.ts"
import { File } from "#renderer/content/file/file.tsx"
import { createElementSize } from "#renderer/kit/element-size.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"

const PdfPages = lazy(() => import("#renderer/content/pdf/pages.tsx"))

const PAGE_MARGINS = 32
const SCROLL_BAR_WIDTH = 18

interface AreaProps {
  /** Replaced in place only if `canReuseView` allows it; any other preview gets a new area. */
  preview: Preview
  /** Whether an earlier preview of the same file was shown before. */
  renewed: boolean
  path: string
  scale: number
  onFrameLoad: () => void
  onError: () => void
}

/** Whether the same view can show the changed file, which keeps the current sheet or page. */
export const canReuseView = (shown: Preview, next: Preview | undefined) =>
  (shown.type === "sheets" || shown.type === "pdf") && shown.type === next?.type

export function PreviewArea(props: AreaProps) {
  const preview = untrack(() => props.preview)
  const media = { controls: true, preload: "metadata", onError: () => props.onError() } as const

  function draw(): JSX.Element {
    switch (preview.type) {
      case "text":
        return <File mode="text" file={{ name: props.path, contents: preview.text }} />
      case "frame":
        return <Frame {...preview} renewed={props.renewed} scale={props.scale} onLoad={props.onFrameLoad} />
      case "sheets":
        return (
          <SheetsView
            sheets={props.preview.type === "sheets" ? props.preview.sheets : preview.sheets}
            scale={props.scale}
          />
        )
      case "pdf":
        return <PdfPages pdf={props.preview.type === "pdf" ? props.preview.pdf : preview.pdf} scale={props.scale} />
      case "image":
        return (
          <img
            data-paper
            src={preview.url}
            alt={props.path}
            style={{ width: `${props.scale * 100}%` }}
            onError={media.onError}
          />
        )
      case "audio":
        return <audio src={preview.url} aria-label={props.path} {...media} />
      case "video":
        return <video src={preview.url} aria-label={props.path} {...media} />
    }
  }

  return (
    <div data-slot="area" data-type={preview.type}>
      {untrack(draw)}
    </div>
  )
}

function Frame(props: {
  html: string
  hasOwnStyles: boolean
  pageWidth?: number
  renewed: boolean
  scale: number
  onLoad: () => void
}) {
  const { t } = useLanguage()
  const [isLoaded, setLoaded] = createSignal(false)
  const { size, observe } = createElementSize()
  const availableWidth = () => size().width - SCROLL_BAR_WIDTH
  const fittingScale = () =>
    props.pageWidth && availableWidth() > 0 ? Math.min(1, availableWidth() / (props.pageWidth + PAGE_MARGINS)) : 1

  const scale = () => fittingScale() * props.scale
  let frame!: HTMLIFrameElement
  // Safari, which lacks this property, doesn't zoom the page in a frame together with the frame.
  const zoomsFrames = "currentCSSZoom" in Element.prototype
  createEffect(() => {
    const root = !zoomsFrames && isLoaded() && frame.contentDocument?.documentElement
    if (root) root.style.zoom = String(scale())
  })

  function onLoad({ currentTarget: frame }: Event & { currentTarget: HTMLIFrameElement }) {
    passOnInput(frame)
    if (frame.contentDocument && !props.hasOwnStyles) copyWithoutTheme(frame.contentDocument)
    setLoaded(true)
    props.onLoad()
  }

  return (
    <div
      ref={observe}
      data-slot="frame"
      data-paged={flag(props.pageWidth)}
      data-pending={flag(!props.renewed && !isLoaded())}
    >
      <iframe
        ref={frame}
        // Runs no scripts. The origin lets `passOnInput` listen to the frame.
        sandbox="allow-same-origin"
        title={t("quorvel.artifact.preview")}
        srcdoc={props.html}
        onLoad={onLoad}
        style={{ zoom: scale() }}
      />
    </div>
  )
}

/**
 * Repeats keys, and clicks that selected nothing, on the frame's element. Otherwise shortcuts and the message box would
 * get nothing until the user clicks elsewhere.
 */
function passOnInput(frame: HTMLIFrameElement) {
  const page = frame.contentWindow
  page?.addEventListener("keydown", (event) => {
    const { key, altKey, ctrlKey, metaKey } = event
    const isText = key.length === 1 && !altKey && !ctrlKey && !metaKey
    if (!frame.dispatchEvent(new KeyboardEvent(event.type, event))) event.preventDefault()
    // The browser enters no letter if its key has moved the focus to another frame, here to the message box.
    else if (isText && document.activeElement !== frame) document.execCommand("insertText", false, key)
  })
  page?.addEventListener("click", (event) => {
    if (!page.getSelection()?.toString()) frame.dispatchEvent(new MouseEvent(event.type, event))
  })
}
