import {
  type ComponentProps,
  createComputed,
  createEffect,
  createMemo,
  createRenderEffect,
  createRoot,
  createSignal,
  getOwner,
  onCleanup,
  splitProps,
  untrack,
  useContext
} from "solid-js"
import "./markdown.css"
import "./code.css"
import { insert } from "solid-js/web"
import { useCitations } from "#renderer/content/citation/citation-context.ts"
import type { CitationSource } from "#renderer/content/citation/source.ts"
import { copyWithoutTheme } from "#renderer/content/copy.ts"
import { markdownClient } from "#renderer/content/markdown/client/client.ts"
import type { RenderedBlock } from "#renderer/content/markdown/render/block.ts"
import { createMarkdownRenderQueue } from "#renderer/content/markdown/render/stream.ts"
import { createScreen } from "#renderer/content/markdown/screen/screen.ts"
import { HostContent } from "#renderer/content/markdown/widget/host.tsx"
import { FileOpener, useLinkOpener } from "#renderer/content/markdown/widget/links.ts"
import { sameItems } from "#renderer/kit/same-items.ts"
import { logFailure } from "#renderer/platform/log-failure.ts"

interface MarkdownProps extends Omit<ComponentProps<"div">, "children" | "ref"> {
  text: string
  /** Identifies the text, such as its part's id. It selects the citation sources and finds earlier renders. */
  cacheKey?: string | undefined
  /** The text is still growing. */
  streaming?: boolean | undefined
  /** The text stopped before its end, and keeps the look that it had while it grew. */
  brokenOff?: boolean | undefined
  /** Called after each change of what is shown. */
  onRendered?: (() => void) | undefined
  /** Receives the cited sources in the order of their numbers. */
  onCited?: ((sources: readonly CitationSource[]) => void) | undefined
}

// Starts the worker while the model still thinks, or the first words of the first answer would wait for it.
markdownClient.parseMarkdown("").catch(logFailure("prepare the markdown worker"))

// For the whole page, as a selection can span several answers.
copyWithoutTheme(document)

/** Inherits its color, and takes its font from `--markdown-font`. */
export function Markdown(props: MarkdownProps) {
  const [own, rest] = splitProps(props, ["text", "cacheKey", "streaming", "brokenOff", "onRendered", "onCited"])
  const citations = useCitations()
  const openLink = useLinkOpener()
  const [blocks, setBlocks] = createSignal<readonly RenderedBlock[]>([])
  const sources = createMemo(() => (own.cacheKey ? citations(own.cacheKey) : []), [], { equals: sameItems })

  const queue = createMarkdownRenderQueue(setBlocks)
  createComputed(() => {
    const { text, cacheKey, streaming = false, brokenOff = false } = own
    queue.submit({ text, cacheKey, live: streaming, brokenOff })
  })
  onCleanup(queue.dispose)

  return (
    <div
      ref={(root) => draw(root, blocks, sources, own)}
      data-component="markdown"
      on:click={openLink}
      on:auxclick={openLink}
      {...rest}
    />
  )
}

/** Draws the first content synchronously, so that a virtual list measures the row with it. */
function draw(
  root: HTMLElement,
  blocks: () => readonly RenderedBlock[],
  sources: () => readonly CitationSource[],
  callbacks: Pick<MarkdownProps, "onRendered" | "onCited">
) {
  const owner = getOwner()
  const [cited, setCited] = createSignal<readonly CitationSource[]>([], { equals: sameItems })
  const mount = (host: HTMLElement) =>
    createRoot((dispose) => {
      insert(host, <HostContent host={host} cited={cited()} />)
      return dispose
    }, owner)
  createEffect(() => callbacks.onCited?.(cited()))
  const screen = createScreen(root, { opensFiles: useContext(FileOpener) !== undefined, mount, setCited })
  createRenderEffect(() => {
    const content = [blocks(), sources()] as const
    untrack(() => {
      screen.update(...content)
      callbacks.onRendered?.()
    })
  })
  onCleanup(screen.dispose)
}
