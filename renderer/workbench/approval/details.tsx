/*
 * Shows a dialog that explains smart approval and lists the most recent decisions on requests. Its
 * visibility and its records come from the controller's state, so it opens when a menu item or a
 * failed change sets the flag there. Each record is reduced to one of three outcomes, which
 * selects its text and icon. Closing goes back through the controller and resets the menu and the
 * confirmation as well.
 */
import { For, Show } from "solid-js"
import type { ApprovalRecord } from "#common/bridge/approval.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { translateMessage } from "#renderer/platform/language/translate-message.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import type { Approval } from "#renderer/workbench/approval/approval-controller.ts"

const SHOWN_RECORDS = 5

const OUTCOMES = {
  user: { text: "quorvel.approval.needsUser", icon: "hand-stop" },
  allowed: { text: "quorvel.approval.allowed", icon: "circle-check" },
  rejected: { text: "quorvel.approval.rejected", icon: "circle-ban-sign" }
} as const satisfies Record<string, { text: string; icon: IconName }>

function outcomeOf({ applied, decision }: ApprovalRecord) {
  // Comes before the decision: an approval that wasn't applied still left the request to the user.
  if (!applied) return "user"
  return decision === "approve_once" ? "allowed" : "rejected"
}

/** Explains smart approval and lists its latest decisions. */
export function ApprovalDetails(props: { approval: Approval }) {
  const { t } = useLanguage()
  const { modelPickerProvider: gateway } = usePlatform()
  const state = () => props.approval.state
  // The latest records are at the end of the list. slice returns a copy, so reversing it leaves
  // the stored order alone. Of seven records, the last five appear, beginning with the seventh.
  const latest = () => state().approval.records.slice(-SHOWN_RECORDS).reverse()

  // The controller's close doesn't check for a running change, so the dialog can't be dismissed
  // and its button is disabled while one is being saved. Opening is left to the controller, so
  // onOpenChange handles only closing.
  return (
    <ControlledDialog
      open={state().showsDetails}
      onOpenChange={(isOpen) => isOpen || props.approval.close()}
      dismissible={!state().isBusy}
      title={t("quorvel.approval.settingsTitle")}
      closeLabel={t("quorvel.close")}
      footer={
        <Button size="small" disabled={state().isBusy} onClick={props.approval.close}>
          {t("quorvel.close")}
        </Button>
      }
    >
      <div data-component="approval-details">
        <Show when={state().hasFailed}>
          <p data-slot="error" role="alert">
            <Icon name="circle-alert" />
            {t("quorvel.approval.error")}
          </p>
        </Show>
        <p>{t(props.approval.isDraft ? "quorvel.approval.noSession" : "quorvel.approval.sessionOnly")}</p>
        <section>
          <h3>{t("quorvel.approval.detailsLabel")}</h3>
          <p>{t("quorvel.approval.confirmScope")}</p>
          <p>{t(gateway ? "quorvel.approval.capabilities" : "quorvel.approval.noGateway")}</p>
          <p>{t("quorvel.approval.boundary")}</p>
        </section>
        <Show when={latest().length > 0}>
          <section>
            <h3>{t("quorvel.approval.history")}</h3>
            <ul>
              <For each={latest()}>
                {(record) => (
                  <li data-outcome={outcomeOf(record)}>
                    <Icon name={OUTCOMES[outcomeOf(record)].icon} />
                    <b>{t(OUTCOMES[outcomeOf(record)].text)}</b>
                    <span>{translateMessage(t, record.reason)}</span>
                  </li>
                )}
              </For>
            </ul>
          </section>
        </Show>
      </div>
    </ControlledDialog>
  )
}
