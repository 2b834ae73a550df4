// Says what is wrong with the page that is shown, above it.

import { Match, Show, Switch } from "solid-js"
import { type Problem, useResearchPanel } from "#renderer/browser/browser-controller.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

const TONES: Record<Problem, "danger" | "warning"> = {
  offline: "danger",
  refused: "danger",
  blank: "warning",
  verification: "warning"
}

export function PageProblem() {
  const { t } = useLanguage()
  const { problem, navigate, reconnect, state } = useResearchPanel()
  return (
    <Show when={problem()} keyed>
      {(problem) => (
        <div data-slot="problem" data-tone={TONES[problem]} role={TONES[problem] === "danger" ? "alert" : "status"}>
          <Icon name={TONES[problem] === "danger" ? "circle-alert" : "warning"} />
          <p>
            <Switch>
              <Match when={problem === "refused"}>
                {t("quorvel.browser.refused", { status: state.page.httpStatus ?? "" })}
              </Match>
              <Match when={problem !== "refused" && problem}>{(name) => t(`quorvel.browser.${name()}`)}</Match>
            </Switch>
          </p>
          <Show when={problem !== "verification"}>
            <Button variant="ghost" size="compact" onClick={() => navigate("reload")}>
              {t("quorvel.browser.reload")}
            </Button>
          </Show>
          {/* A new visitor fares no better without a connection. */}
          <Show when={problem !== "offline"}>
            <Button variant="ghost" size="compact" title={t("quorvel.browser.reconnect.hint")} onClick={reconnect}>
              {t("quorvel.browser.reconnect")}
            </Button>
          </Show>
        </div>
      )}
    </Show>
  )
}
