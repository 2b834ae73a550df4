import { ProgressCircle } from "#renderer/kit/display/progress-circle.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createSessionContextFormatter, useSessionContext } from "#renderer/session/context/metrics.ts"

/** A ring that shows how much of the model's context the open session uses. */
export function SessionContextUsage() {
  const [{ metrics }, { t, intl }] = [useSessionContext(), useLanguage()]
  const percent = () => createSessionContextFormatter(intl()).percent(metrics()?.usage)
  return (
    <ProgressCircle
      role="img"
      aria-label={t("context.usage.label", { percent: percent() })}
      percentage={metrics()?.usage ?? 0}
      strokeWidth={2}
    />
  )
}
