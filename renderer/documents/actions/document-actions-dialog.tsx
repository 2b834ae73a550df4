/*
 * Shows the forms for creating, renaming and joining documents, and the confirmation for deleting
 * them. Both dialogs stay mounted and read the same state; the verb of the current action decides
 * which of them may open. The fields write to that state through `edit`, and `submit` hands over
 * to the actions, which close the dialog on success or put an error into the state. Validation is
 * left to the browser, but its messages are replaced with translated ones.
 */
import { createUniqueId, Show } from "solid-js"
import { OFFERED_ENGINES } from "#common/latex/engine.ts"
import type { DocumentsActions } from "#renderer/documents/actions/document-actions-controller.ts"
import { ACTIONS, type DocumentAction } from "#renderer/documents/actions/requests.ts"
import { LibraryFailure } from "#renderer/documents/library.tsx"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import { ConfirmationDialog, ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { LatexEngineOptions } from "#renderer/session/dock/latex-engine-options.tsx"
import "./document-actions.css"

/**
 * Limits titles alone. When joining, the same field holds a token, which gets no limit.
 */
const MAX_TITLE_LENGTH = 200

/** The title of a form, or the description of what a deletion does. */
const TEXTS = {
  createLatex: "quorvel.documents.newLatex",
  renameLatex: "quorvel.documents.rename",
  deleteLatex: "quorvel.latex.deleteProjectConfirm",
  createProject: "quorvel.documents.newWordProject",
  renameProject: "quorvel.documents.rename",
  deleteProject: "quorvel.documents.deleteProjectConfirm",
  createDocument: "quorvel.documents.newWord",
  renameDocument: "quorvel.documents.rename",
  deleteDocument: "quorvel.documents.deleteConfirm",
  join: "quorvel.documents.join"
} as const satisfies Record<DocumentAction, string>

export function DocumentsDialog(props: { actions: DocumentsActions }) {
  const { t } = useLanguage()
  // Ties the submit button to the form by id, because the button sits in the footer, outside the
  // form element.
  const formID = createUniqueId()
  const state = () => props.actions.state
  const form = () => state().form
  // Groups the actions: `deleteLatex` and `deleteDocument`, for example, share the verb "delete"
  // and so the confirmation dialog.
  const verb = () => ACTIONS[form().action].verb

  function submit(event: SubmitEvent) {
    // Without this the browser would send the form itself and load a new page.
    event.preventDefault()
    props.actions.submit()
  }

  /** The browser's own sentence can be in another language than the window, and calls blanks a wrong format. */
  function explain({ target }: Event) {
    // The radio buttons for the engine need a request to choose, the text field one to fill it in.
    const field = target as HTMLInputElement
    field.setCustomValidity(t(`quorvel.documents.${field.type === "radio" ? "chooseEngine" : "fillIn"}`))
  }

  // A custom message keeps its field invalid until it is cleared, so without this a corrected form
  // could not be sent. It clears each input, because choosing one engine must also free the other
  // radio buttons of their message.
  function forgetExplanations({ currentTarget }: { currentTarget: HTMLFormElement }) {
    for (const field of currentTarget.querySelectorAll("input")) field.setCustomValidity("")
  }

  // The `invalid` event does not bubble, so the form can catch it for its fields just in the
  // capture phase. `required` rejects an empty title and the pattern rejects blanks: "  " fails,
  // while " a " passes and is later trimmed to "a". An engine that is not offered becomes
  // undefined, which leaves none selected.
  return (
    <>
      <ConfirmationDialog
        open={state().open && verb() === "delete"}
        title={t("quorvel.documents.delete")}
        description={t(TEXTS[form().action])}
        target={form().title}
        error={state().error}
        busy={state().busy}
        confirmLabel={t("quorvel.documents.confirm.delete")}
        cancelLabel={t("common.cancel")}
        onConfirm={props.actions.submit}
        onCancel={props.actions.close}
      />
      <ControlledDialog
        open={state().open && verb() !== "delete"}
        title={t(TEXTS[form().action])}
        dismissible={!state().busy}
        onOpenChange={props.actions.close}
        footer={
          <>
            <Button size="small" variant="ghost" disabled={state().busy} onClick={() => props.actions.close()}>
              {t("common.cancel")}
            </Button>
            <Button size="small" variant="contrast" type="submit" form={formID} disabled={state().busy}>
              {t(`quorvel.documents.confirm.${verb()}`)}
            </Button>
          </>
        }
      >
        <form
          id={formID}
          data-component="documents-form"
          onSubmit={submit}
          on:invalid={{ capture: true, handleEvent: explain }}
          on:input={{ capture: true, handleEvent: forgetExplanations }}
        >
          <TextField
            autofocus
            required
            // Blanks alone are no title.
            pattern=".*\S.*"
            autocomplete="off"
            label={t(verb() === "join" ? "quorvel.documents.token" : "quorvel.documents.title")}
            maxLength={verb() === "join" ? undefined : MAX_TITLE_LENGTH}
            // Read-only instead of disabled: a disabled field loses the focus, which the user needs for another try.
            readOnly={state().busy}
            value={form().title}
            onChange={(title) => props.actions.edit({ title })}
          />
          <Show when={form().action === "createLatex"}>
            <LatexEngineOptions
              value={OFFERED_ENGINES.find((engine) => engine === form().engine)}
              disabled={state().busy}
              onChange={(engine) => props.actions.edit({ engine })}
            />
          </Show>
          <Show when={state().error}>{(error) => <LibraryFailure>{error()}</LibraryFailure>}</Show>
        </form>
      </ControlledDialog>
    </>
  )
}
