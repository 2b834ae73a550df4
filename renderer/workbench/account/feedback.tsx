/*
 * Shows a dialog with a QR code for sending feedback. Whether it is open is decided by the caller:
 * the dialog and its footer button only report the wish to close.
 */
import { Button } from "#renderer/kit/control/button.tsx"
import { ControlledDialogV2 } from "#renderer/kit/dialog/controlled.tsx"
import { DialogDescription } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./feedback.css"

/** `code` is the URL of the QR code's image. */
export function ShellFeedback(props: { code: string; open: boolean; onOpenChange: (open: boolean) => void }) {
  const { t } = useLanguage()
  // The footer button takes the same route as the dialog's own closing, so the caller has one
  // place to handle both.
  return (
    <ControlledDialogV2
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
    </ControlledDialogV2>
  )
}
