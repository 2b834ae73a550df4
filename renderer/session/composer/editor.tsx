import { lazy, Show } from "solid-js"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { type PromptInputV2Options, usePromptInputV2Controller } from "#renderer/prompt/editor/use-controller.ts"
import { PromptInputV2Composer } from "#renderer/prompt/editor/view/composer.tsx"

const PromptInput = lazy(async () => ({ default: (await import("#renderer/prompt/classic/input.tsx")).PromptInput }))

type EditorProps = PromptInputV2Options & {
  /** Whether the editor is below a conversation. */
  docked?: boolean
}

/** The prompt editor of the chosen design. */
export function PromptEditor(props: EditorProps) {
  const { general } = useSettings()
  return (
    <Show when={general.newLayoutDesigns()} fallback={<PromptInput {...props} />}>
      <WorkbenchEditor {...props} />
    </Show>
  )
}

function WorkbenchEditor(props: EditorProps) {
  const controller = usePromptInputV2Controller(props)
  return <PromptInputV2Composer controller={controller} borderUnderlay={props.docked} />
}
