import { lazy, Show } from "solid-js"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { type PromptInputOptions, usePromptController } from "#renderer/prompt/editor/use-controller.ts"
import { PromptInputComposer } from "#renderer/prompt/editor/view/composer.tsx"

const PromptInput = lazy(async () => ({ default: (await import("#renderer/prompt/classic/input.tsx")).PromptInput }))

type EditorProps = PromptInputOptions & {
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
  const controller = usePromptController(props)
  return <PromptInputComposer controller={controller} borderUnderlay={props.docked} />
}
