import {
  type ComponentProps,
  createComputed,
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
import { insert } from "solid-js/web"
import { useCitations } from "#renderer/review/citation/citation-context.ts"
import type { CitationSource } from "#renderer/review/citation/source.ts"
import { markdownClient } from "#renderer/review/markdown/client/client.ts"
import type { RenderedBlock } from "#renderer/review/markdown/render/block.ts"
import { createMarkdownRenderQueue } from "#renderer/review/markdown/render/stream.ts"
import { copyFormulasAsSource } from "#renderer/review/markdown/screen/copied-formulas.ts"
import { createScreen } from "#renderer/review/markdown/screen/screen.ts"
import { HostContent } from "#renderer/review/markdown/widget/host.tsx"
import { FileOpener, useLinkOpener } from "#renderer/review/markdown/widget/links.ts"
import "./markdown.css"
import "./code.css"

interface MarkdownProps extends Omit<ComponentProps<"div">, "children" | "ref"> {
  text: string
  /** What the text is known by, such as its part's id. It selects the citation sources. */
  cacheKey?: string | undefined
  /** The text is still growing. */
  streaming?: boolean | undefined
  /** The text stopped growing before its end, which stays as it looked until then. */
  brokenOff?: boolean | undefined
  /** After each change of what is shown. */
  onRendered?: (() => void) | undefined
}

// The worker starts while the model still thinks, or the first words of the first answer would wait for it.
markdownClient.parseMarkdown("").catch((error: unknown) => console.warn("Could not prepare the markdown worker", error))

// A selection can reach over several answers.
document.addEventListener("copy", copyFormulasAsSource)

/** Takes its colour from its parent, and its type from `--markdown-font`. */
export function Markdown(props: MarkdownProps) {
  const [own, rest] = splitProps(props, ["text", "cacheKey", "streaming", "brokenOff", "onRendered"])
  const citations = useCitations()
  const openLink = useLinkOpener()
  const [blocks, setBlocks] = createSignal<readonly RenderedBlock[]>([])
  const sources = createMemo(() => (own.cacheKey ? citations(own.cacheKey) : []), [], { equals: sameSources })

  const queue = createMarkdownRenderQueue(setBlocks)
  createComputed(() => {
    const { text, cacheKey, streaming = false, brokenOff = false } = own
    queue.submit({ text, cacheKey, live: streaming, brokenOff })
  })
  onCleanup(queue.dispose)

  return (
    <div
      ref={(root) => draw(root, blocks, sources, () => own.onRendered?.())}
      data-component="markdown"
      on:click={openLink}
      on:auxclick={openLink}
      {...rest}
    />
  )
}

/** The first picture is drawn at once, so that a virtual list measures the row with its content. */
function draw(
  root: HTMLElement,
  blocks: () => readonly RenderedBlock[],
  sources: () => readonly CitationSource[],
  onRendered: () => void
) {
  const owner = getOwner()
  const [cited, cite] = createSignal<readonly CitationSource[]>([], { equals: sameSources })
  const mount = (host: HTMLElement) =>
    createRoot((dispose) => {
      insert(host, <HostContent host={host} cited={cited()} />)
      return dispose
    }, owner)
  const screen = createScreen(root, { opensFiles: useContext(FileOpener) !== undefined, mount, cite })
  createRenderEffect(() => {
    const picture = [blocks(), sources()] as const
    untrack(() => {
      screen.update(...picture)
      onRendered()
    })
  })
  onCleanup(screen.dispose)
}

const sameSources = (one: readonly CitationSource[], other: readonly CitationSource[]) =>
  one.length === other.length && one.every((source, index) => source === other[index])
