import { createMemo, For, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { useData } from "#renderer/state/directory/data.ts"
import { PartDisplay } from "#renderer/timeline/part/display.tsx"
import { ContextToolGroup } from "#renderer/timeline/tool/context/group.tsx"
import { toolGroup, type ToolGroupProps } from "#renderer/timeline/tool/registry.ts"

/** A run of calls in one row: by the view that is registered for them, else as gathered context. */
export function RegisteredToolGroup(props: ToolGroupProps) {
  const data = useData()
  const definition = createMemo(() => props.parts[0] && toolGroup(props.parts[0])?.definition)
  return (
    <Show when={definition()} fallback={<ContextToolGroup {...props} />} keyed>
      {(definition) => (
        <Dynamic component={definition.render} {...props}>
          <For each={props.parts}>
            {(part) => (
              <Show when={data.store.message[part.sessionID]?.findLast(({ id }) => id === part.messageID)}>
                {(message) => (
                  <PartDisplay
                    part={part}
                    message={message()}
                    deferToolContent
                    onContentRendered={props.onSizeChange}
                  />
                )}
              </Show>
            )}
          </For>
        </Dynamic>
      )}
    </Show>
  )
}
