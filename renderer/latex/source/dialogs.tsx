// The dialogs that prevent the loss of text: resolving a conflict, and discarding unsaved text.

import { Show } from "solid-js"
import { Button } from "#renderer/kit/control/button.tsx"
import { ConfirmationDialog, ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { DialogDescription } from "#renderer/kit/dialog/dialog-frame.tsx"
import { LatexNotice } from "#renderer/latex/notice.tsx"
import { differingLines } from "#renderer/latex/source/save/difference.ts"
import type { LatexController } from "#renderer/latex/source/source-controller.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./dialogs.css"

export function LatexSourceDialogs(props: { controller: LatexController }) {
  const { t } = useLanguage()
  return (
    <>
      <ConflictDialog controller={props.controller} />
      <ConfirmationDialog
        open={props.controller.discardQuestion.isOpen()}
        title={t("quorvel.tabs.unsaved")}
        description={t("quorvel.latex.discard")}
        target={props.controller.state.path}
        confirmLabel={t("quorvel.tabs.discard")}
        cancelLabel={t("common.cancel")}
        onConfirm={() => props.controller.discardQuestion.answer(true)}
        onCancel={() => props.controller.discardQuestion.answer(false)}
      />
    </>
  )
}

/** Reopens the dialog of a conflict that the user has postponed. Until it is resolved, nothing is saved or compiled. */
export function LatexConflictNotice(props: { controller: LatexController }) {
  const { t } = useLanguage()
  return (
    <Show when={props.controller.state.conflict}>
      <LatexNotice
        tone="error"
        action={
          <Button size="small" variant="outline" onClick={() => props.controller.setState({ conflictOpen: true })}>
            {t("quorvel.latex.conflictDecide")}
          </Button>
        }
      >
        {t("quorvel.latex.conflictStanding")}
      </LatexNotice>
    </Show>
  )
}

function ConflictDialog(props: { controller: LatexController }) {
  const { t } = useLanguage()
  const postpone = () => props.controller.setState({ conflictOpen: false })
  return (
    <ControlledDialog
      open={props.controller.state.conflictOpen}
      onOpenChange={(open) => open || postpone()}
      size="large"
      title={t("quorvel.latex.conflictTitle")}
      footer={
        <>
          <Button size="small" variant="ghost" onClick={postpone}>
            {t("quorvel.latex.conflictLater")}
          </Button>
          <Button size="small" variant="outline" onClick={() => void props.controller.loadRemote()}>
            {t("quorvel.latex.conflictTakeStored")}
          </Button>
          <Button size="small" variant="outline" onClick={() => void props.controller.keepLocal()}>
            {t("quorvel.latex.conflictKeepLocal")}
          </Button>
        </>
      }
    >
      <div data-component="latex-conflict">
        <DialogDescription data-slot="description">{t("quorvel.latex.conflictDescription")}</DialogDescription>
        <Show when={props.controller.state.conflict}>
          {(conflict) => (
            <Comparison
              path={props.controller.state.path}
              // Other people may continue to type while the user decides.
              stored={props.controller.collaboration()?.content() ?? conflict().content}
              local={props.controller.state.content}
            />
          )}
        </Show>
      </div>
    </ControlledDialog>
  )
}

function Comparison(props: { path: string; stored: string; local: string }) {
  const { t } = useLanguage()
  const lines = () => differingLines(props.stored, props.local)
  return (
    <>
      <p data-slot="place">
        {props.path}:{lines().first}
      </p>
      <figure>
        <figcaption>{t("quorvel.latex.conflictStored")}</figcaption>
        <pre tabIndex={0}>{lines().stored}</pre>
      </figure>
      <figure>
        <figcaption>{t("quorvel.latex.conflictLocal")}</figcaption>
        <pre tabIndex={0}>{lines().local}</pre>
      </figure>
    </>
  )
}
