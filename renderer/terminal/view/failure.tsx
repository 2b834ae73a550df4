import type { ParentProps } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./terminal.css"

export function TerminalFailure(props: ParentProps<{ onRetry: () => void }>) {
  const { t } = useLanguage()
  return (
    <div data-component="terminal-failure" role="alert">
      <Icon name="circle-alert" />
      <span>{props.children}</span>
      <Button variant="ghost" size="compact" onClick={() => props.onRetry()}>
        {t("common.retry")}
      </Button>
    </div>
  )
}
