import { onCleanup, onMount, Show } from "solid-js"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** The place where the workbench draws its navigation. */
export function ConversationToolsSlot(props: { class?: string }) {
  const sidebar = useShellSidebar()
  let host: HTMLSpanElement | undefined
  onMount(() => sidebar?.setToolsHost(host))
  // The next page's slot may have taken over already.
  onCleanup(() => sidebar?.toolsHost() === host && sidebar?.setToolsHost(undefined))
  return (
    <Show when={sidebar}>
      <span ref={host} data-component="conversation-tools-slot" class={props.class} />
    </Show>
  )
}
