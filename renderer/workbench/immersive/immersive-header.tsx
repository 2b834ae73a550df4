// The header of the conversation while it floats over an editor.

import { Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { ResizeSeparator } from "#renderer/kit/panel/resize/separator.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import { activeEditor, focusEditor } from "#renderer/prompt/composer/handle.ts"
import { immersiveMinHeight } from "#renderer/workbench/immersive/layout.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import "./immersive-header.css"

export const CONVERSATION_ID = "quorvel-immersive-conversation"

export function ImmersiveDockHeader() {
  const { immersive, running, workspace } = useShell()
  const { t } = useLanguage()
  let bar!: HTMLDivElement

  // The pressed button is replaced by its counterpart, which gets the focus.
  const focusCounterpart = () => queueMicrotask(() => bar.querySelector("button")?.focus())

  function collapse() {
    immersive.collapse()
    focusCounterpart()
  }

  function expand() {
    immersive.expand()
    if (immersive.enabled()) focusCounterpart()
    else focusMessage()
  }

  function exit() {
    immersive.exit()
    focusMessage()
  }

  return (
    <>
      <Show when={immersive.expanded()}>
        <ResizeSeparator
          direction="vertical"
          reverse
          label={t("quorvel.immersive.resize")}
          value={immersive.layout().height}
          min={immersiveMinHeight}
          max={immersive.layout().max}
          dragKey={`${workspace.state.activeID}:${immersive.expanded()}`}
          onValueChange={immersive.resize}
          onValueCommit={immersive.rememberHeight}
        />
      </Show>
      <div ref={bar} data-component="immersive-header">
        <Show
          when={immersive.expanded()}
          fallback={
            <Button
              data-slot="restore"
              variant="ghost"
              size="compact"
              icon="chevron-up"
              label={t("quorvel.immersive.expand")}
              aria-expanded={false}
              aria-controls={CONVERSATION_ID}
              onClick={expand}
            />
          }
        >
          <ToolButton
            icon="chevron-down"
            label={t("quorvel.immersive.collapse")}
            aria-expanded={true}
            aria-controls={CONVERSATION_ID}
            onClick={collapse}
          />
        </Show>
        <Show when={running() || immersive.working()}>
          <span role="status">
            {translateMessage(t, running()?.steps.at(-1) ?? "") || running()?.title || t("quorvel.immersive.working")}
          </span>
        </Show>
        <ImmersiveExitButton label={t("quorvel.immersive.exit")} onClick={exit} />
      </div>
    </>
  )
}

const focusMessage = () => queueMicrotask(() => focusEditor(activeEditor()))

const ImmersiveExitButton = (props: { label: string; onClick: () => void }) => (
  <ControlHint value={props.label} placement="top">
    <Button data-action="immersive-exit" variant="ghost-accent" size="compact" onClick={() => props.onClick()}>
      {props.label}
      <Icon name="logout" size="small" />
    </Button>
  </ControlHint>
)
