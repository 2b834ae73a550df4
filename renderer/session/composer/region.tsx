// The area below a conversation: requests of the agent, its task list, and the prompt editor.

import { type JSX, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { DockShell } from "#renderer/kit/panel/dock-shell.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { PromptPlaceholder } from "#renderer/session/composer/placeholder.tsx"
import type { SessionComposerRegionController } from "#renderer/session/composer/region-controller.ts"
import { isLatexEngineQuestion, SessionLatexEngineDock } from "#renderer/session/dock/latex-engine-dock.tsx"
import { SessionFollowupDock, SessionRevertDock } from "#renderer/session/dock/messages.tsx"
import { SessionPermissionDock } from "#renderer/session/dock/permission/permission-dock.tsx"
import { SessionQuestionDock } from "#renderer/session/dock/question/question-dock.tsx"
import { SessionTodoDock } from "#renderer/session/dock/todo-dock.tsx"
import { SessionDocumentBar } from "#renderer/session/documents/views.tsx"
import { FolderTrustLine } from "#renderer/session/trust/line.tsx"
import "./region.css"

interface Props {
  controller: SessionComposerRegionController
}

export function SessionComposerRegion(props: Props & { promptInput: JSX.Element }) {
  const followup = () => (props.controller.followup()?.items.length ? props.controller.followup() : undefined)
  return (
    <div
      data-component="session-prompt-dock"
      data-centered={flag(props.controller.centered())}
      data-asking={flag(props.controller.state.blocked())}
    >
      <div data-slot="session-prompt-column">
        <AgentRequests controller={props.controller} />
        <Show when={props.controller.showComposer()}>
          <div style={{ "--dock-progress": props.controller.dockProgress() }}>
            <Show when={!props.controller.child()}>
              <FolderTrustLine />
            </Show>
            <Show when={props.controller.dock()}>
              <TodoBand controller={props.controller} />
            </Show>
            <Show when={props.controller.revert()}>{(revert) => <SessionRevertDock {...revert()} />}</Show>
            <div data-slot="session-prompt-block" style={{ "margin-top": `${-props.controller.lift()}px` }}>
              <Show
                when={props.controller.promptReady()}
                fallback={<PromptPlaceholder text={props.controller.handoffPrompt()} />}
              >
                <Show when={!props.controller.child()} fallback={<ChildNotice controller={props.controller} />}>
                  <Show when={followup()}>{(followup) => <SessionFollowupDock {...followup()} />}</Show>
                  <SessionDocumentBar sessionID={props.controller.sessionID()} />
                  <div data-slot="session-prompt-input">{props.promptInput}</div>
                </Show>
              </Show>
            </div>
          </div>
        </Show>
      </div>
    </div>
  )
}

/**
 * Keyed by id, because a reconnect creates new records of the same requests, and a half-typed answer must not be lost.
 */
function AgentRequests(props: Props) {
  const state = () => props.controller.state
  const onSubmit = () => props.controller.onResponseSubmit()
  return (
    <>
      <Show when={state().questionRequest()?.id} keyed>
        {(_id) => (
          <Show when={state().questionRequest()}>
            {(request) => (
              <Show
                when={isLatexEngineQuestion(request())}
                fallback={<SessionQuestionDock request={request()} onSubmit={onSubmit} />}
              >
                <SessionLatexEngineDock request={request()} onSubmit={onSubmit} />
              </Show>
            )}
          </Show>
        )}
      </Show>
      <Show when={state().permissionRequest()?.id} keyed>
        {(_id) => (
          <Show when={state().permissionRequest()}>
            {(request) => (
              <SessionPermissionDock
                request={request()}
                responding={state().permissionResponding()}
                onDecide={(reply) => {
                  onSubmit()
                  void state().decide(reply)
                }}
              />
            )}
          </Show>
        )}
      </Show>
    </>
  )
}

const TodoBand = (props: Props) => (
  <div
    data-slot="session-todo-band"
    inert={props.controller.dockProgress() < 0.98}
    style={{ "max-height": `${props.controller.dockHeight() * props.controller.dockProgress()}px` }}
  >
    <div ref={(element) => props.controller.setDockBodyRef(element)}>
      <SessionTodoDock
        todos={props.controller.state.todos()}
        collapsed={props.controller.todo.collapsed()}
        onToggle={props.controller.todo.onToggle}
        dockProgress={props.controller.dockProgress()}
      />
    </div>
  </div>
)

function ChildNotice(props: Props) {
  const { t } = useLanguage()
  return (
    <DockShell data-slot="session-child-notice">
      {t("session.child.promptDisabled")}
      <Button size="small" onClick={() => props.controller.openParent()}>
        {t("session.child.backToParent")}
      </Button>
    </DockShell>
  )
}
