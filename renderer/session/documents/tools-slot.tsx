import { onCleanup, onMount, Show } from "solid-js"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** The element into which the workbench renders its navigation. */
export function ConversationToolsSlot(props: { class?: string }) {
  const sidebar = useShellSidebar()
  let host: HTMLSpanElement | undefined
  onMount(() => sidebar?.setToolsHost(host))
  // The slot of the next page may have registered already.
  onCleanup(() => sidebar?.toolsHost() === host && sidebar?.setToolsHost(undefined))
  return (
    <Show when={sidebar}>
      <span ref={host} data-component="conversation-tools-slot" class={props.class} />
    </Show>
  )
}
