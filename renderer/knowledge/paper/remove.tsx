import { createSignal } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { ConfirmationDialog } from "#renderer/kit/dialog/controlled.tsx"
import type { KnowledgeBridge } from "#renderer/knowledge/bridge.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"

/** Deletes a document from the knowledge base permanently, after a confirmation. */
export function RemoveButton(props: {
  bridge: Pick<KnowledgeBridge, "remove">
  document: { id: string; name?: string | undefined }
  onRemoved: () => void
}) {
  const { t } = useLanguage()
  const [isOpen, setOpen] = createSignal(false)
  const [isBusy, setBusy] = createSignal(false)
  const [hasFailed, setFailed] = createSignal(false)

  function openDialog() {
    setFailed(false)
    setOpen(true)
  }

  async function remove() {
    setBusy(true)
    const answer = await props.bridge.remove(props.document.id).catch(logFailure("remove a document"))
    setBusy(false)
    if (!answer?.ok) return setFailed(true)
    setOpen(false)
    props.onRemoved()
  }

  return (
    <>
      <IconButton
        variant="ghost-muted"
        size="large"
        icon="trash"
        aria-label={t("quorvel.knowledge.remove")}
        title={t("quorvel.knowledge.remove")}
        onClick={openDialog}
      />
      <ConfirmationDialog
        open={isOpen()}
        title={t("quorvel.knowledge.removeTitle")}
        description={t("quorvel.knowledge.removeNote")}
        target={props.document.name}
        error={hasFailed() ? t("quorvel.knowledge.removeFailed") : undefined}
        busy={isBusy()}
        confirmLabel={t("quorvel.knowledge.remove")}
        cancelLabel={t("common.cancel")}
        onConfirm={() => void remove()}
        onCancel={() => setOpen(false)}
      />
    </>
  )
}
