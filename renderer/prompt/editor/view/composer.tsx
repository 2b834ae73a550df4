// The complete message box, as the pages use it.

import { createEffect, onCleanup, Show } from "solid-js"
import { Dynamic } from "solid-js/web"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { useComposerSlots } from "#renderer/prompt/editor/slots.ts"
import type { PromptInputV2Controller } from "#renderer/prompt/editor/use-controller.ts"
import { AgentControl, PromptInputV2ModelControl, VariantControl } from "#renderer/prompt/editor/view/choices.tsx"
import { PromptInputV2 } from "#renderer/prompt/editor/view/input.tsx"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"

interface Controlled {
  controller: PromptInputV2Controller
}

/** `--prompt-min-height` on an ancestor sets the height of the empty editor. */
export function PromptInputV2Composer(props: Controlled & { borderUnderlay?: boolean; class?: string }) {
  const slots = useComposerSlots()
  return (
    <>
      <ImmersiveEditorButton working={props.controller.working()} />
      <PromptInputV2
        controller={props.controller}
        borderUnderlay={props.borderUnderlay}
        class={props.class}
        quotaControl={<Dynamic component={slots.quotaControl} controller={props.controller} />}
        choices={
          <>
            <AgentControl controller={props.controller} />
            <PromptInputV2ModelControl controller={props.controller} />
            <VariantControl controller={props.controller} />
            <Dynamic component={slots.approvalControl} />
            <Dynamic component={slots.knowledgeControl} />
          </>
        }
      />
    </>
  )
}

function ImmersiveEditorButton(props: { working: boolean }) {
  const [dock, { t }] = [useShellSidebar()?.immersive, useLanguage()]
  createEffect(() => dock?.setWorking(props.working))
  onCleanup(() => dock?.setWorking(false))

  /** Also moves the focus to the editor, because the pressed button disappears. */
  function enter() {
    dock?.enter()
    queueMicrotask(() => focusEditor(activeEditor()))
  }

  return (
    <Show when={dock?.available() && !dock.enabled()}>
      <Button data-action="prompt-immersive" variant="outline-accent" size="compact" onClick={enter}>
        {t("quorvel.immersive.enter")}
        <Icon name="arrow-right" size="small" />
      </Button>
    </Show>
  )
}
