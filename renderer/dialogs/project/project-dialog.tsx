/*
 * Draws the form for a project's name, picture, colour and start-up command. One model holds the
 * form's state: the fields read `model.form` and write through the model's methods, so a change in
 * one field shows in the others, such as a new name in the avatars. Colours are offered only while
 * no picture is chosen, and the start-up command only where the model has workspaces. Saving goes
 * through the form's submit event to `model.submit`, and its error and progress come back through
 * the same form.
 */
import { createSignal, createUniqueId, For, Show, untrack } from "solid-js"
import {
  createEditProjectModel,
  type EditedProject,
  type EditProjectModel,
  PROJECT_COLORS
} from "#renderer/dialogs/project/model.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { TextField } from "#renderer/kit/control/field/text-field.tsx"
import {
  DialogBody,
  DialogFooter,
  DialogFrame,
  DialogHeader,
  DialogTitleGroup
} from "#renderer/kit/dialog/dialog-frame.tsx"
import { Avatar } from "#renderer/kit/display/avatar.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { flag } from "#renderer/kit/part.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { getAvatarColors, getProjectAvatarSource } from "#renderer/state/project/avatar.ts"
import "./project-dialog.css"

export function DialogEditProject(props: EditedProject) {
  const { t } = useLanguage()
  // The props are copied once and untracked, so a later replacement of the project neither
  // rebuilds the model nor discards what has been typed. The copy is shallow. The worktree in the
  // title and the detected icon are still read from the live props.
  const model = createEditProjectModel(untrack(() => ({ ...props })))
  const { form } = model
  // The save button sits in the footer, outside the form element, and can submit it only by naming
  // this id.
  const formID = createUniqueId()

  function submit(event: SubmitEvent) {
    // Without this the browser would navigate on submit and reload the page. The result isn't
    // awaited, as `form.saving` and `form.error` report it.
    event.preventDefault()
    void model.submit()
  }

  // Enter also confirms a candidate in an input method. The key handler cancels that keystroke's
  // default action, which would otherwise submit the form in the middle of a word.
  return (
    <DialogFrame fit containerClass="qv-project-dialog">
      <DialogHeader>
        <DialogTitleGroup title={t("dialog.project.edit.title")} description={props.project.worktree} />
      </DialogHeader>
      <DialogBody>
        <form
          id={formID}
          onSubmit={submit}
          onKeyDown={(event) => event.key === "Enter" && isComposing(event) && event.preventDefault()}
        >
          <TextField
            autofocus
            autocomplete="off"
            label={t("dialog.project.edit.name")}
            placeholder={model.folderName}
            value={form.name}
            onChange={(name) => model.set({ name })}
          />
          <IconField model={model} detectedIcon={props.project.icon?.url} />
          <Show when={!form.iconOverride}>
            <ColorField model={model} />
          </Show>
          <Show when={model.hasWorkspaces}>
            <TextField
              multiline
              spellcheck={false}
              label={t("dialog.project.edit.startup")}
              description={t("dialog.project.edit.startup.description")}
              value={form.startup}
              onChange={(startup) => model.set({ startup })}
            />
          </Show>
          <Show when={form.error}>
            <Card variant="error" role="alert">
              <CardTitle>
                <Icon name="circle-ban-sign" />
                {form.error}
              </CardTitle>
            </Card>
          </Show>
        </form>
      </DialogBody>
      <DialogFooter>
        <Button size="small" variant="outline" onClick={model.close}>
          {t("common.cancel")}
        </Button>
        <Button type="submit" form={formID} size="small" variant="contrast" disabled={form.saving}>
          {t(form.saving ? "common.saving" : "common.save")}
        </Button>
      </DialogFooter>
    </DialogFrame>
  )
}

/** `detectedIcon` is the picture that the server has found in the project. */
function IconField(props: { model: EditProjectModel; detectedIcon: string | undefined }) {
  const { t } = useLanguage()
  const [isDraggedOver, setDraggedOver] = createSignal(false)
  const form = () => props.model.form
  // The chosen picture, the colour and the detected icon are passed on together, and
  // `getProjectAvatarSource` decides between them. As a function it is evaluated again when the
  // form changes, so the preview follows each choice.
  const source = () =>
    getProjectAvatarSource({ url: props.detectedIcon ?? "", color: form().color, override: form().iconOverride })
  let fileInput!: HTMLInputElement

  // Stops these events, as the message box accepts files dropped anywhere on the page.
  function onDrag(event: DragEvent) {
    // A browser fires `drop` only where `dragover` was cancelled, and opens the dropped file
    // itself unless `drop` is cancelled too.
    event.preventDefault()
    event.stopPropagation()
    // Both leaving and dropping clear the mark. Moving between the field's children fires
    // `dragleave` as well, but the next `dragover` sets the mark again.
    setDraggedOver(event.type === "dragover")
    // Only the first of several files is used. Dragged text has no files and passes undefined.
    if (event.type === "drop") props.model.chooseIcon(event.dataTransfer?.files[0])
  }

  function onChosen() {
    props.model.chooseIcon(fileInput.files?.[0])
    // An input reports no change when the same file is picked twice, so without the reset a
    // picture that was just removed couldn't be chosen again. The file has to be read first, as
    // the reset empties the list.
    fileInput.value = ""
  }

  // One button has two roles: with a picture chosen a click removes it, otherwise it opens the
  // hidden file input. During a drag the upload icon is shown even over a chosen picture, since a
  // drop replaces it.
  return (
    <fieldset data-slot="project-icon" on:dragover={onDrag} on:dragleave={onDrag} on:drop={onDrag}>
      <legend>{t("dialog.project.edit.icon")}</legend>
      <button
        type="button"
        aria-label={t(form().iconOverride ? "dialog.project.edit.icon.remove" : "dialog.project.edit.icon.choose")}
        data-dragged-over={flag(isDraggedOver())}
        onClick={() => (form().iconOverride ? props.model.set({ iconOverride: "" }) : fileInput.click())}
      >
        <ColoredAvatar model={props.model} color={form().color} src={source()} />
        <span data-slot="project-icon-action">
          <Icon name={form().iconOverride && !isDraggedOver() ? "trash" : "upload"} />
        </span>
      </button>
      <p>
        {t(form().iconOverride ? "dialog.project.edit.icon.hintRemove" : "dialog.project.edit.icon.hint")}
        <br />
        {t("dialog.project.edit.icon.size")}
      </p>
      <input ref={fileInput} type="file" accept="image/*" hidden onChange={onChosen} />
    </fieldset>
  )
}

/**
 * Shows each colour as the avatar it would give. The names are looked up by key, so an entry added
 * to `PROJECT_COLORS` needs its own text, as "pink" has `dialog.project.edit.color.pink`.
 */
function ColorField(props: { model: EditProjectModel }) {
  const { t } = useLanguage()
  return (
    <fieldset data-slot="project-colors">
      <legend>{t("dialog.project.edit.color")}</legend>
      <For each={PROJECT_COLORS}>
        {(color) => (
          <button
            type="button"
            aria-label={t("dialog.project.edit.color.select", { color: t(`dialog.project.edit.color.${color}`) })}
            aria-pressed={props.model.form.color === color}
            onClick={() => props.model.chooseColor(color)}
          >
            <ColoredAvatar model={props.model} color={color} />
          </button>
        )}
      </For>
    </fieldset>
  )
}

/**
 * A name of spaces alone falls back to the folder's name, while " Thesis " is used as "Thesis".
 * The colour buttons pass no `src`, so they show the fallback even if the server has detected a
 * picture.
 */
const ColoredAvatar = (props: { model: EditProjectModel; color: string; src?: string | undefined }) => (
  <Avatar
    fallback={props.model.form.name.trim() || props.model.folderName}
    src={props.src ?? ""}
    {...getAvatarColors(props.color)}
  />
)
