import type { ParentProps } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./failure.css"

/** An error message with a retry button. */
export function FailureLine(props: ParentProps<{ onRetry: () => void }>) {
  const { t } = useLanguage()
  return (
    <div data-component="failure-line" role="alert">
      <Icon name="circle-alert" />
      <span>{props.children}</span>
      <Button variant="ghost" size="compact" onClick={() => props.onRetry()}>
        {t("quorvel.sessions.retry")}
      </Button>
    </div>
  )
}
