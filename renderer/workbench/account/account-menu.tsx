// The foot of the sidebar: the signed-in account and its menu.

import { createSignal, Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ConfirmationDialog, ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { DialogDescription } from "#renderer/kit/dialog/dialog-frame.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { showToast } from "#renderer/kit/toast/toast.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useShellSidebar } from "#renderer/state/shell-sidebar.ts"
import { useAccountUsage } from "#renderer/workbench/account/usage/usage.ts"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"
import "./account-menu.css"

/**
 * The menu's open state is kept in the shell, while the two dialogs have signals of their own. The
 * dialogs stand outside the menu's content, so they don't depend on the menu staying open.
 */
export function ShellAccount() {
  const shell = useShell()
  const usage = useAccountUsage()
  const sidebar = useShellSidebar()
  const { t } = useLanguage()
  // Vite fills this in at build time. Without a value, both the menu item and the dialog for
  // feedback are left out.
  const feedbackCode: string | undefined = import.meta.env["VITE_FEEDBACK_CODE"]
  const [isFeedbackOpen, setFeedbackOpen] = createSignal(false)
  const [isConfirmingSignOut, setConfirmingSignOut] = createSignal(false)
  // The web preview never counts as signed out, so without an account it shows the default name
  // instead of the login text.
  const isSignedOut = () => Boolean(shell.native) && !shell.state.account
  const name = () => (isSignedOut() ? t("quorvel.login") : shell.state.account?.name || t("quorvel.defaultName"))
  // Looked up again on each call. The result is undefined without a sidebar or when the host
  // doesn't offer the action, and then the settings item is hidden.
  const settings = () => sidebar?.actions().hostTool?.("settings.open")
  const hasTools = () => Boolean(settings() || feedbackCode)

  // For a signed-out user a click on the button starts the login, and the menu stays closed
  // because `menuOpen` isn't set. Closing skips that branch. The usage is refreshed on each
  // opening, not on closing.
  function setOpen(open: boolean) {
    if (open && isSignedOut()) return void shell.startLogin()
    shell.setState({ menuOpen: open })
    if (open) usage.refresh()
  }

  // Serves the dialog's confirmation and the direct way from the menu, so closing the dialog first
  // may change nothing. The error is read from the shell's state, which is why the check has to
  // wait for `logout`.
  async function signOut() {
    setConfirmingSignOut(false)
    await shell.logout()
    if (shell.state.error) showToast({ variant: "error", title: t("quorvel.logout.failed") })
  }

  // Asks first while an answer is being written. If the sidebar or its `isAnswering` is missing,
  // that counts as no answer, and the user is signed out without a question.
  const signOutOrAsk = () => (sidebar?.actions().isAnswering?.() ? setConfirmingSignOut(true) : signOut())

  // The menu is left out in a web preview that has neither settings nor feedback, as it would be
  // empty. The separator needs an item above it, so it depends on `hasTools`. Signing out is
  // disabled while the shell is busy, which prevents a second attempt during a running one.
  return (
    <div data-component="shell-account">
      <small>{t(shell.native ? "quorvel.localRuntime" : "quorvel.webPreview")}</small>
      <Show when={feedbackCode}>
        {(code) => <ShellFeedback code={code()} open={isFeedbackOpen()} onOpenChange={setFeedbackOpen} />}
      </Show>
      <ConfirmationDialog
        open={isConfirmingSignOut()}
        title={t("quorvel.logout")}
        description={t("quorvel.logout.working")}
        confirmLabel={t("quorvel.logout")}
        cancelLabel={t("common.cancel")}
        onConfirm={signOut}
        onCancel={() => setConfirmingSignOut(false)}
      />
      <Show when={shell.native || hasTools()}>
        <Menu placement="top-start" open={shell.state.menuOpen} onOpenChange={setOpen}>
          <Menu.Trigger as={Button} size="small" variant="ghost" icon="user" label={name()} title={name()} />
          <Menu.Portal>
            <Menu.Content aria-label={t("quorvel.account")} aria-labelledby="">
              <Show when={settings()}>
                <Menu.Item deferSelect onSelect={() => settings()?.()}>
                  <Icon name="settings-gear" />
                  {t("quorvel.mode.settings")}
                </Menu.Item>
              </Show>
              <Show when={feedbackCode}>
                <Menu.Item deferSelect onSelect={() => setFeedbackOpen(true)}>
                  <Icon name="question" />
                  {t("quorvel.feedback.action")}
                </Menu.Item>
              </Show>
              <Show when={shell.native && shell.state.account}>
                <Show when={hasTools()}>
                  <Menu.Separator />
                </Show>
                <Menu.Item variant="danger" disabled={shell.state.busy} onSelect={signOutOrAsk}>
                  <Icon name="logout" />
                  {t("quorvel.logout")}
                </Menu.Item>
              </Show>
            </Menu.Content>
          </Menu.Portal>
        </Menu>
      </Show>
    </div>
  )
}

/** `code` is the URL of the QR code's image. */
function ShellFeedback(props: { code: string; open: boolean; onOpenChange: (open: boolean) => void }) {
  const { t } = useLanguage()
  // Keeps no state of its own: the footer's button and the dialog itself both report to
  // `onOpenChange`, and the caller's signal decides whether it is open.
  return (
    <ControlledDialog
      containerClass="qv-feedback-dialog"
      open={props.open}
      onOpenChange={props.onOpenChange}
      title={t("quorvel.feedback.title")}
      closeLabel={t("quorvel.close")}
      footer={
        <Button size="small" variant="outline" onClick={() => props.onOpenChange(false)}>
          {t("quorvel.close")}
        </Button>
      }
    >
      <DialogDescription>{t("quorvel.feedback.description")}</DialogDescription>
      <img src={props.code} alt={t("quorvel.feedback.qrAlt")} width={200} height={200} />
    </ControlledDialog>
  )
}
