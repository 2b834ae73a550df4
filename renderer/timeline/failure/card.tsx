// The cards for a turn that has failed or is being retried: the cause, the provider's message, and what the user can
// do.

import { createEffect, createMemo, createSignal, Match, onCleanup, Show, Switch } from "solid-js"
import { findTurnEnd } from "#common/phrases/turn-end.ts"
import type { SessionStatus } from "#common/records/session.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Card, CardDescription, CardTitle } from "#renderer/kit/display/card.tsx"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettingsDialog } from "#renderer/platform/settings/settings-dialog-context.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import { useModelDialogs } from "#renderer/prompt/model/dialogs.tsx"
import { useLocal } from "#renderer/state/model/local.ts"
import { causeOfMessage, type FailureCause, remedies } from "#renderer/timeline/failure/cause.ts"
import { createRevert, type MessageActions } from "#renderer/timeline/message/user.tsx"
import type { ProjectedTurn } from "#renderer/timeline/model/projection.ts"
import "./card.css"

const maxRetryMessageLength = 80

export function TurnFailure(props: {
  turn: ProjectedTurn
  cause: FailureCause
  text: string
  revert: MessageActions["revert"]
}) {
  const { t } = useLanguage()
  // "Resend" reverts the turn, so it is offered only if the turn has changed nothing yet.
  const question = createMemo(() => (props.turn.isActive() ? props.turn.unansweredMessage() : undefined))
  const revert = createRevert(props, () => question() ?? props.turn.user)
  const turnEnd = () => findTurnEnd(props.text)
  const continueHint = () =>
    props.turn.summaryRequest()?.auto === false ? "ui.failure.summary" : "ui.failure.continue"
  return (
    <Card variant="error" data-failure={props.cause} role={props.turn.isActive() ? "alert" : undefined}>
      <CardTitle>
        <Icon name="circle-alert" />
        {t(`ui.failure.${props.cause}`)}
      </CardTitle>
      <Show when={turnEnd()} fallback={props.text && <CardDescription data-scrollable>{props.text}</CardDescription>}>
        {(end) => <CardDescription data-own="">{t(`ui.failure.end.${end()}`)}</CardDescription>}
      </Show>
      <Show when={props.turn.isActive()}>
        <div data-slot="failure-actions">
          <Remedy cause={props.cause} />
          <Show when={props.revert && question()} fallback={<span>{t(continueHint())}</span>}>
            <Button size="compact" disabled={revert.isBusy()} onClick={() => void revert.run()}>
              {t("ui.failure.action.resend")}
            </Button>
          </Show>
        </div>
      </Show>
    </Card>
  )
}

export function SessionRetry(props: { status: SessionStatus | undefined }) {
  const { t } = useLanguage()
  const retry = () => (props.status?.type === "retry" ? props.status : undefined)
  const message = () => retry()?.message ?? ""
  const letters = () => [...message()]
  const isLong = () => letters().length > maxRetryMessageLength
  // The server retries outages, so an unknown cause counts as one.
  const cause = () => {
    const found = causeOfMessage(message())
    return found === "unknown" ? "down" : found
  }
  const [seconds, setSeconds] = createSignal(0)

  createEffect(() => {
    const next = retry()?.next
    if (!next) return
    const updateSeconds = () => setSeconds(Math.round((next - Date.now()) / 1000))
    const timer = setInterval(updateSeconds, 1000)
    onCleanup(() => clearInterval(timer))
    updateSeconds()
  })

  function shortMessage() {
    const turnEnd = findTurnEnd(message())
    if (turnEnd) return t(`ui.failure.end.${turnEnd}`)
    if (message().includes("exceeded your current quota") && message().includes("gemini")) {
      return t("ui.sessionTurn.retry.geminiHot")
    }
    return isLong() ? `${letters().slice(0, maxRetryMessageLength).join("")}...` : message()
  }

  function retryLine({ attempt, next }: NonNullable<ReturnType<typeof retry>>) {
    if (next === 0) return t("ui.sessionTurn.retry.waiting")
    const line =
      seconds() > 0 ? t("ui.sessionTurn.retry.inSeconds", { seconds: seconds() }) : t("ui.sessionTurn.retry.retrying")
    return t("ui.sessionTurn.retry.attemptLine", { line, attempt })
  }

  return (
    <Show when={retry()}>
      {(retry) => (
        <Card variant="error" data-failure={cause()}>
          <CardTitle role="status">
            <Loader />
            {t(`ui.failure.${cause()}`)}
          </CardTitle>
          <Tooltip value={message()} placement="top" inactive={!isLong()}>
            <CardDescription>{shortMessage()}</CardDescription>
          </Tooltip>
          <div data-slot="failure-actions">
            <Remedy cause={cause()} />
            <span>{retryLine(retry())}</span>
          </div>
        </Card>
      )}
    </Show>
  )
}

/** Replaces a row whose rendering has failed, so that the rest of the conversation stays visible. */
export function RowFailure(props: { error: unknown; onRetry: () => void }) {
  const { t } = useLanguage()
  createEffect(() => console.error("Could not draw a row of the timeline", props.error))
  return (
    <Card variant="error" data-failure="row">
      <CardTitle>
        <Icon name="circle-alert" />
        {t("ui.failure.row")}
      </CardTitle>
      <div data-slot="failure-actions">
        <Button size="compact" onClick={() => props.onRetry()}>
          {t("common.retry")}
        </Button>
      </div>
    </Card>
  )
}

function Remedy(props: { cause: FailureCause }) {
  const dialogs = useModelDialogs()
  const local = useLocal()
  const { t } = useLanguage()
  const { general } = useSettings()
  const openProviders = useSettingsDialog("providers")
  /**
   * Opens the provider settings, where both the key and the address can be corrected. The classic settings have no such
   * page.
   */
  const openProviderSettings = () => (openProviders && general.newLayoutDesigns() ? openProviders() : dialogs.connect())
  return (
    <Switch>
      <Match when={remedies[props.cause] === "provider"}>
        <Button size="compact" onClick={() => void openProviderSettings()}>
          {t("ui.failure.action.provider")}
        </Button>
      </Match>
      <Match when={remedies[props.cause] === "model"}>
        <Button size="compact" onClick={() => void dialogs.select(local.model)}>
          {t("ui.failure.action.model")}
        </Button>
      </Match>
    </Switch>
  )
}
