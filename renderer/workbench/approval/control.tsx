// The control beside the message box for who answers the agent's requests: the user or smart approval.

import { type JSX, Match, Show, Switch } from "solid-js"
import { Loader } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import { ChoiceButton, returnFocus } from "#renderer/prompt/editor/view/controls.tsx"
import { usePermission } from "#renderer/state/permission/permission.ts"
import { ServerConnection } from "#renderer/sync/server/connection.ts"
import { useServerSDK } from "#renderer/sync/server/server-choice.ts"
import { type Approval, useApproval } from "#renderer/workbench/approval/approval-controller.ts"
import "./control.css"

/** Smart approval works only with the agent server on this computer. */
export function ApprovalControl() {
  const approval = useApproval()
  const server = useServerSDK()
  // Keyed, so another controller gets a new menu and nothing in it stays bound to the previous
  // conversation. The server check comes first and hides the control even if there is a
  // controller.
  return (
    <Show when={ServerConnection.builtin(server().server) && approval()} keyed>
      {(approval) => <ApprovalMenu approval={approval} />}
    </Show>
  )
}

/** Explains, below a request, why smart approval has left it to the user. */
export function ApprovalNote(props: { requestID: string }) {
  const approval = useApproval()
  const { t } = useLanguage()
  // Stays undefined until a record of this request arrives; the note then appears by itself, since
  // the records are reactive state.
  const reason = () => approval()?.state.approval.records.find(({ requestID }) => requestID === props.requestID)?.reason
  return (
    <Show when={reason()}>{(reason) => <p data-component="approval-note">{translateMessage(t, reason())}</p>}</Show>
  )
}

/** Auto-accept is set elsewhere, and allows all requests regardless of the mode here. */
function useAutoAccept(props: { approval: Approval }) {
  const permission = usePermission()
  function isOn() {
    const { sessionID, directory } = props.approval.place
    // A draft has no session to ask about, so the setting of its directory counts.
    return sessionID ? permission.isAutoAccepting(sessionID, directory) : permission.isAutoAcceptingDirectory(directory)
  }
  function turnOff() {
    const { sessionID, directory } = props.approval.place
    // The directory is switched by a toggle, which would turn auto-accept on if it were off.
    if (!isOn()) return
    if (sessionID) permission.disableAutoAccept(sessionID, directory)
    else permission.toggleAutoAcceptDirectory(directory)
  }
  return { isOn, turnOff }
}

/**
 * Reads the controller through functions, so that each use tracks the state. Whether the menu is
 * open is kept in the controller too, which lets a finished change close it and a running one keep
 * it open.
 */
function ApprovalMenu(props: { approval: Approval }) {
  const { t } = useLanguage()
  const autoAccept = useAutoAccept(props)
  const state = () => props.approval.state
  const isEnabled = () => props.approval.isEnabled()
  const isReviewing = () => props.approval.isReviewing()
  const label = () => {
    // Auto-accept comes first because it overrides the mode: with it on, the label names it even
    // if smart approval is enabled or a review is running.
    if (autoAccept.isOn()) return t("quorvel.approval.autoLabel")
    if (isReviewing()) return t("quorvel.approval.reviewingShort")
    return t(isEnabled() ? "quorvel.approval.smartLabel" : "quorvel.approval.manualLabel")
  }

  // A review has no icon here, since the trigger shows a loader in its place.
  const icon = () => (autoAccept.isOn() ? "circle-check" : isEnabled() ? "shield-check" : "hand-stop")

  // Passed to the menu as its trigger. The menu's own attributes are spread first, so the ones
  // below win where both set the same.
  const Trigger = (trigger: JSX.ButtonHTMLAttributes<HTMLButtonElement>) => (
    <ChoiceButton
      {...trigger}
      data-action="prompt-approval"
      data-smart={flag(isEnabled())}
      aria-busy={isReviewing()}
      aria-label={label()}
      title={label()}
      text={label()}
    >
      <Show when={isReviewing()} fallback={<Icon name={icon()} size="small" />}>
        <Loader width={14} height={14} />
      </Show>
    </ChoiceButton>
  )

  /** The first Escape cancels the confirmation, the next one closes the menu. */
  function cancelConfirmation(event: KeyboardEvent) {
    if (!state().isConfirming) return
    // Prevented during saving too, so Escape then neither closes the menu nor cancels the
    // confirmation.
    event.preventDefault()
    // Leaving the confirmation during saving would send a later error to the details dialog.
    if (!state().isBusy) props.approval.setConfirming(false)
  }

  return (
    <Menu
      placement="top-start"
      gutter={6}
      open={state().isOpen}
      onOpenChange={(isOpen) => props.approval.setOpen(isOpen)}
    >
      <Menu.Trigger as={Trigger} />
      <Menu.Portal>
        <Menu.Content
          class="approval-menu"
          data-native-overlay=""
          aria-label={t("quorvel.approval.settingsTitle")}
          onEscapeKeyDown={cancelConfirmation}
          onCloseAutoFocus={(event) => returnFocus(event)}
        >
          <Modes approval={props.approval} autoAccept={autoAccept} />
          <Menu.Separator />
          <Menu.Item deferSelect onSelect={() => props.approval.showDetails()}>
            {t("quorvel.approval.detailsLabel")}
          </Menu.Item>
          <Show when={state().approval.records.length > 0}>
            <Menu.Item deferSelect onSelect={() => props.approval.showDetails()}>
              {t("quorvel.approval.history")}
            </Menu.Item>
          </Show>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

function Modes(props: { approval: Approval; autoAccept: ReturnType<typeof useAutoAccept> }) {
  const { t } = useLanguage()
  const isEnabled = () => props.approval.isEnabled()
  // Once smart approval is enabled there is nothing left to confirm, even if an update from
  // outside enabled it during the confirmation.
  const isConfirming = () => props.approval.state.isConfirming && !isEnabled()
  const isBusy = () => props.approval.state.isBusy

  function chooseManual() {
    // Without this, requests would still be accepted automatically in spite of the manual mode.
    props.autoAccept.turnOff()
    // Turning it off closes the menu once it has succeeded; if it was off already, closing is all
    // that is left.
    if (isEnabled()) void props.approval.setEnabled(false)
    else props.approval.close()
  }

  // From manual, the first selection only asks for confirmation and leaves auto-accept alone, so
  // cancelling changes nothing. The second turns auto-accept off and requests the change. With
  // smart approval already on, one selection is enough to drop auto-accept and close.
  function chooseSmart() {
    if (!isEnabled() && !isConfirming()) return props.approval.setConfirming(true)
    props.autoAccept.turnOff()
    if (isEnabled()) props.approval.close()
    else void props.approval.setEnabled(true)
  }

  // Both modes keep the menu open on selection, because the confirmation or its error has to
  // appear in it; the controller closes it on success. Auto is listed only while it is on and has
  // no handler: here it can be left but not chosen.
  return (
    <Menu.Group>
      <Menu.GroupLabel>{t("quorvel.approval.sessionOnly")}</Menu.GroupLabel>
      <Menu.RadioGroup value={props.autoAccept.isOn() ? "auto" : isEnabled() ? "smart" : "manual"}>
        <Show when={props.autoAccept.isOn()}>
          <Menu.RadioItem value="auto">
            <Icon name="circle-check" />
            {t("quorvel.approval.autoLabel")}
          </Menu.RadioItem>
        </Show>
        <Menu.RadioItem
          value="manual"
          closeOnSelect={false}
          disabled={isBusy()}
          title={t("quorvel.approval.manualHint")}
          onSelect={chooseManual}
        >
          <Icon name="hand-stop" />
          {t("quorvel.approval.manualLabel")}
        </Menu.RadioItem>
        <Menu.RadioItem
          value="smart"
          closeOnSelect={false}
          disabled={isBusy()}
          data-confirming={flag(isConfirming())}
          onSelect={chooseSmart}
        >
          <Icon name="shield-check" />
          <Switch fallback={t("quorvel.approval.smartLabel")}>
            <Match when={isBusy()}>{t("quorvel.approval.saving")}</Match>
            <Match when={isConfirming()}>{t("quorvel.approval.confirmEnable")}</Match>
          </Switch>
        </Menu.RadioItem>
      </Menu.RadioGroup>
      {/* Shown below the item, which thereby moves away from the pointer, so a double click can't confirm. */}
      <Show when={isConfirming()}>
        <Confirmation approval={props.approval} />
      </Show>
    </Menu.Group>
  )
}

/**
 * Shown only while confirming, so the error here is that of a failed attempt to turn smart
 * approval on; the item above can then be selected again.
 */
function Confirmation(props: { approval: Approval }) {
  const { t } = useLanguage()
  // Decides only between two notes; the item above can be selected either way.
  const { modelPickerProvider: gateway } = usePlatform()
  return (
    <div data-slot="confirmation" aria-live="polite">
      <Menu.Note>{t("quorvel.approval.confirmScope")}</Menu.Note>
      <Menu.Note>{t(gateway ? "quorvel.approval.confirmUsage" : "quorvel.approval.noGateway")}</Menu.Note>
      <Menu.Note>{t("quorvel.approval.confirmHint")}</Menu.Note>
      <Show when={props.approval.isDraft}>
        <Menu.Note>{t("quorvel.approval.noSession")}</Menu.Note>
      </Show>
      <Show when={props.approval.state.hasFailed}>
        <p data-slot="error" role="alert">
          {t("quorvel.approval.error")}
        </p>
      </Show>
    </div>
  )
}
