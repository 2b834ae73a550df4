import { createEffect, createMemo, Match, Show, Switch } from "solid-js"
import type { CitationSource } from "#renderer/review/citation/source.ts"
import { sourceOfHost } from "#renderer/review/markdown/screen/citations.ts"
import { CitationChip } from "#renderer/review/markdown/widget/citation-chip.tsx"
import { MarkdownCopyButton } from "#renderer/review/markdown/widget/copy-button.tsx"
import { RemoteImage } from "#renderer/review/markdown/widget/remote-image.tsx"

interface Props {
  host: HTMLElement
  /** The sources that the text cites, in the order of their numbers. */
  cited: readonly CitationSource[]
}

/** What a host in the converted HTML is filled with. */
export const HostContent = (props: Props) => (
  <Switch fallback={<MarkdownCopyButton host={props.host} />}>
    <Match when={props.host.dataset["slot"] === "markdown-citation"}>
      <Citation {...props} />
    </Match>
    <Match when={props.host.dataset["address"]}>
      {(address) => <RemoteImage address={address()} alt={props.host.dataset["alt"] ?? ""} />}
    </Match>
  </Switch>
)

function Citation(props: Props) {
  const source = createMemo(() => sourceOfHost(props.host, props.cited))
  const number = createMemo(() => props.cited.findIndex((cited) => cited === source()) + 1)
  createEffect(() => props.host.setAttribute("data-number", String(number())))
  return <Show when={source()}>{(found) => <CitationChip source={found()} number={number()} />}</Show>
}
