/*
 * Renders the cards for fetching a page and for searching the web. A fetch is one line that links
 * to the address in its input, while a search lists the addresses found in its output.
 */
import { createMemo, For, Show } from "solid-js"
import { textOf } from "#common/json.ts"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { BasicTool, ToolTitle } from "#renderer/timeline/tool/basic.tsx"
import { isPending } from "#renderer/timeline/tool/call.ts"
import { webAddresses } from "#renderer/timeline/tool/card/output.ts"
import { describeCall } from "#renderer/timeline/tool/info.ts"
import { WebLink } from "#renderer/timeline/tool/link.tsx"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/**
 * The link waits until the call is no longer pending; before that only the title is shown.
 */
export function WebFetchCard(props: ToolRendererProps) {
  const { t } = useLanguage()
  const line = () => (
    <>
      <ToolTitle title={t("ui.tool.webfetch")} pending={isPending(props.status)} />
      <Show when={!isPending(props.status) && textOf(props.input["url"])}>
        {(url) => (
          <>
            <WebLink href={url()} />
            <Icon name="square-arrow-top-right" size="small" />
          </>
        )}
      </Show>
    </>
  )
  return <BasicTool status={props.status} trigger={line} hideDetails />
}

export function WebSearchCard(props: ToolRendererProps) {
  const language = useLanguage()
  // Holds each address once, without closing punctuation. The list and the test for hiding the
  // details share this memo, so a search without addresses, or without output so far, can't be
  // opened onto an empty list.
  const addresses = createMemo(() => webAddresses(props.output ?? ""))
  return (
    <BasicTool
      {...props}
      trigger={describeCall(language, "websearch", props.input, props.metadata)}
      hideDetails={props.hideDetails || addresses().length === 0}
      defer
    >
      <div data-slot="tool-list">
        <For each={addresses()}>{(address) => <WebLink href={address} />}</For>
      </div>
    </BasicTool>
  )
}
