import { onCleanup, onMount, Show } from "solid-js"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

/** The element into which the workbench renders its navigation. */
export function ConversationToolsSlot(props: { class?: string }) {
  const workbench = useShellSidebar()
  let host: HTMLSpanElement | undefined
  onMount(() => workbench?.setToolsHost(host))
  // The slot of the next page may have registered already.
  onCleanup(() => workbench?.toolsHost() === host && workbench?.setToolsHost(undefined))
  return (
    <Show when={workbench}>
      <span ref={host} data-component="conversation-tools-slot" class={props.class} />
    </Show>
  )
}
