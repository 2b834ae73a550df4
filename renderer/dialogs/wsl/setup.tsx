/*
 * Renders what the user sees while WSL can't be used, and passes each button press to the caller.
 * A pending restart of Windows leaves only a close button. Otherwise the user can check again and,
 * if the error text says that WSL isn't installed, install it. All content follows from the props,
 * so the outcome of a check or an installation appears only once the caller passes new ones.
 */
import { Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import {
  DialogBody,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle
} from "#renderer/kit/dialog/dialog-frame.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface WslSetupProps {
  state: "pendingRestart" | "unavailable"
  /** WSL's own error message. */
  error: string | null
  /**
   * Disables checking and installing; the close button ignores it.
   */
  busy: boolean
  onInstall: () => void
  /** Called by a user who has fixed WSL outside the application. */
  onCheck: () => void
  onClose: () => void
}

/** Shown if WSL is missing, doesn't work, or needs a restart of Windows. */
export function DialogWslSetup(props: WslSetupProps) {
  const { t } = useLanguage()
  // Without an error text WSL counts as unavailable, not as missing, so no installation is
  // offered.
  const canInstall = () => isWslRuntimeMissing(props.error)
  const problem = () => (canInstall() ? "wslNotInstalled" : "wslUnavailable")
  // Decides the title, description and buttons before the error does. An error that doesn't tell
  // of a missing WSL is still shown in the body.
  const isWaiting = () => props.state === "pendingRestart"
  return (
    <>
      <DialogHeader>
        <DialogTitle>
          {t(isWaiting() ? "wsl.onboarding.restartRequired" : `wsl.onboarding.${problem()}.title`)}
        </DialogTitle>
      </DialogHeader>
      <DialogBody>
        <DialogDescription>
          {t(isWaiting() ? "wsl.onboarding.windowsRestartRequired" : `wsl.onboarding.${problem()}.description`)}
        </DialogDescription>
        <Show when={!canInstall() && props.error}>
          <p data-slot="wsl-error">{props.error}</p>
        </Show>
      </DialogBody>
      <DialogFooter>
        <Show
          when={!isWaiting()}
          fallback={
            <Button size="small" variant="outline" onClick={() => props.onClose()}>
              {t("common.close")}
            </Button>
          }
        >
          <Button size="small" variant="outline" disabled={props.busy} onClick={() => props.onCheck()}>
            {t("wsl.onboarding.checkAgain")}
          </Button>
          <Show when={canInstall()}>
            <Button size="small" variant="contrast" disabled={props.busy} onClick={() => props.onInstall()}>
              {t("wsl.onboarding.installWsl")}
            </Button>
          </Show>
        </Show>
      </DialogFooter>
    </>
  )
}

/** The message is in the language of Windows, but mostly names the same command. */
const isWslRuntimeMissing = (error: string | null) =>
  /--install|wslinstall|未安装|未安裝|not installed/i.test(error ?? "")
