/*
 * Renders a subagent's call as a single line with the agent's colour and name, the description of
 * its task and a way into its session. Everything that makes the line clickable depends on the id
 * of the child session, so a call whose session can't be found is plain text. With an address the
 * line is a real link; a plain click is then handled by the app's own navigation if there is one.
 */
import { createMemo, Show } from "solid-js"
import { textOf } from "#common/json.ts"
import { SessionProgressIndicator } from "#renderer/kit/display/session-progress.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useData } from "#renderer/state/directory/data.ts"
import { agentName } from "#renderer/state/model/agent-name.ts"
import { BasicTool, ToolTitle } from "#renderer/timeline/tool/basic.tsx"
import { isPending } from "#renderer/timeline/tool/call.ts"
import { taskAgent, taskSession } from "#renderer/timeline/tool/card/subagent.ts"
import type { ToolRendererProps } from "#renderer/timeline/tool/registry.ts"

/** The card of a subagent, which links to its session. */
export function TaskCard(props: ToolRendererProps) {
  const data = useData()
  const { t } = useLanguage()
  const agent = createMemo(() => taskAgent(props.input["subagent_type"], data.store.agent))
  // The id in the metadata is exact and goes first. Without it, the session is searched by parent,
  // description and agent, which can succeed later, once the session is in the store.
  const childID = createMemo(
    () =>
      textOf(props.metadata["sessionId"]) ||
      taskSession(props.input, props.sessionID, data.store.session, data.store.agent)
  )
  const href = () => {
    const id = childID()
    return id && data.sessionHref?.(id)
  }
  // The name is missing only when the input gives no agent type; an agent that isn't in the list
  // still has a name, taken from the input.
  function title() {
    const { name } = agent()
    return name === undefined ? t("ui.tool.agent.default") : agentName(name, t)
  }
  const clickable = () => Boolean(href() || (childID() && data.navigateToSession))

  // Falls back to the session's id when there is no description. The background wording needs some
  // text to wrap, so it is left out when both are missing.
  function subtitle() {
    const text = textOf(props.input["description"]) || childID()
    return text && props.metadata["background"] === true ? t("ui.tool.task.background", { text }) : text
  }

  // The default action is prevented only when the app navigates itself. Otherwise the function
  // returns early and the browser follows the link.
  function open(event: Event) {
    const id = childID()
    if (!id || !data.navigateToSession) return
    event.preventDefault()
    data.navigateToSession(id)
  }

  const line = () => (
    <>
      <span data-slot="task-agent" style={{ "--task-agent-color": agent().color }}>
        <Show when={isPending(props.status)} fallback={<Icon name="subagent" size="small" />}>
          <SessionProgressIndicator size={14} />
        </Show>
      </span>
      <ToolTitle title={title()} subtitle={subtitle()} />
      <Show when={clickable()}>
        <Icon name="square-arrow-top-right" size="small" />
      </Show>
    </>
  )

  // With an address, Enter on the link already causes a click, so the key handler acts only
  // without one; otherwise the session would be opened twice. Keys pressed while composing text
  // with an input method are ignored.
  return (
    <BasicTool
      status={props.status}
      trigger={line}
      hideDetails
      clickable={clickable()}
      triggerAsLink
      triggerHref={href()}
      onTriggerClick={(event) => isPlainClick(event) && open(event)}
      onTriggerKeyDown={(event) => !href() && !isComposing(event) && ["Enter", " "].includes(event.key) && open(event)}
    />
  )
}

/**
 * Clicks with another button or a modifier key are left to the browser, so opening the link in a
 * new tab keeps working.
 */
const isPlainClick = (event: MouseEvent) =>
  event.button === 0 && !(event.altKey || event.ctrlKey || event.metaKey || event.shiftKey)
