/*
 * Shows the greeting, one line of text, the sign-in button and a message about a failed or lost
 * sign-in. The hour selects a text key, the key gives a text, and the text gives a plan for
 * writing it. The heading carries the text as its accessible name, because the drawn version is
 * hidden from assistive technology.
 */
import { createMemo, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { Splash } from "#renderer/kit/display/logo.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { WrittenGreeting } from "#renderer/workbench/welcome/greeting.tsx"
import { greetingKey, writingPlan } from "#renderer/workbench/welcome/plan.ts"
import "./screen.css"

interface WelcomeScreenProps {
  /** Whether it is known if somebody is signed in. */
  ready: boolean
  /**
   * Disables the button, changes its label and hides the message about a lost sign-in.
   */
  busy: boolean
  /**
   * Takes precedence over `lost` in both the text and the look of the card, and is shown even
   * while busy.
   */
  error: boolean
  /** Whether the last sign-in has ended without the user's doing. */
  lost?: boolean | undefined
  onStart: () => void
}

export function WelcomeScreen(props: WelcomeScreenProps) {
  const { t } = useLanguage()
  // The hour is read once, so a screen that is open from 10 to 12 o'clock keeps its morning
  // greeting.
  const key = greetingKey(new Date().getHours())
  const greeting = createMemo(() => t(key))
  // Undefined if one character has no strokes, as in English. The heading then holds plain text
  // and the reveal delay is 0s. A plan of 2 seconds gives 1.2s.
  const plan = createMemo(() => writingPlan(greeting()))
  return (
    <section
      data-component="welcome-screen"
      data-writing={flag(plan())}
      aria-label={t("quorvel.entry.welcome")}
      style={{ "--qv-welcome-reveal": `${0.6 * (plan()?.writeSeconds ?? 0)}s` }}
    >
      <Splash role="img" aria-hidden={false} aria-label={t("quorvel.brand")} />
      <h1 data-slot="greeting" aria-label={greeting()}>
        <Show when={plan()} keyed fallback={greeting()}>
          {(plan) => <WrittenGreeting plan={plan} />}
        </Show>
      </h1>
      <p data-slot="line">{t("quorvel.entry.line")}</p>
      <Button
        class="qv-welcome-start"
        size="large"
        variant="contrast"
        disabled={!props.ready || props.busy}
        onClick={() => props.onStart()}
      >
        {t(props.busy ? "quorvel.loggingIn" : "quorvel.entry.login")}
      </Button>
      <div data-slot="failure" role="alert">
        <Show when={props.error || (props.lost && !props.busy)}>
          <Card variant={props.error ? "error" : "info"}>
            <CardTitle>
              <Icon name="circle-alert" />
              {t(props.error ? "quorvel.login.failed" : "quorvel.login.lost")}
            </CardTitle>
          </Card>
        </Show>
      </div>
    </section>
  )
}
