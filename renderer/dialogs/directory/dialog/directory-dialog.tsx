// Picks a folder or a file on a server's file system, which the system's own dialog may not reach.

import { createUniqueId, For, Match, Show, Switch } from "solid-js"
import { createPathPicker, type DirectoryPickerInput } from "#renderer/dialogs/directory/dialog/directory-controller.ts"
import { isFolder } from "#renderer/dialogs/directory/dialog/folders.ts"
import { FolderTree } from "#renderer/dialogs/directory/dialog/tree.tsx"
import { absoluteTreePath } from "#renderer/dialogs/directory/mode.ts"
import { pickerParent } from "#renderer/dialogs/directory/path.ts"
import { Button, IconButton } from "#renderer/kit/control/button.tsx"
import { TextInput } from "#renderer/kit/control/field/text-input.tsx"
import { DialogBody, DialogFooter, DialogFrame, DialogHeader, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { useDialog } from "#renderer/kit/dialog/stack.tsx"
import { Card, CardTitle } from "#renderer/kit/display/card.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./directory-dialog.css"

/**
 * Draws the state held by `createPathPicker` and adds the step of confirming. The tree reports
 * paths relative to the listed folder, and the picker turns them into a selection or a navigation.
 */
export function DialogBrowseDirectories(props: DirectoryPickerInput) {
  const dialog = useDialog()
  const { t } = useLanguage()
  const picker = createPathPicker(props)
  const { folders, policy } = picker
  // Before the first navigation the status is already "loading". With an unreachable server it may
  // stay so, and the loading text, which is matched first below, would hide the error.
  const isSlow = createDelayedPending(() => folders.status() === "loading" && !picker.isUnreachable())
  // Labels the button, and also the title unless one is given.
  const action = () => t(`dialog.directory.action.${policy.includeFiles ? "selectFile" : "selectFolder"}`)

  // Runs for the button and for opening a file row. The result may be missing, for example if the
  // typed folder can't be listed. The dialog then stays open and shows why.
  async function confirm() {
    // Taken before the wait, to recognise below whether this dialog is still the active one.
    const thisDialog = dialog.active
    // Has to come before `result` is read: until the typed folder is listed, the result still
    // belongs to the folder shown before.
    await picker.openTypedFolder()
    const result = picker.result()
    // The user may have cancelled or another dialog may have opened during the wait. An answer
    // given then would come from a dialog already left.
    if (!result || dialog.active !== thisDialog || thisDialog?.closing()) return
    props.onSelect(props.multiple ? [result] : result)
    dialog.close()
  }

  // Opening a folder row navigates, and opening a file row confirms. A file is selected before it
  // is opened, by the first click of a double click or by the keys, so `confirm` finds it as the
  // result. The states below the tree exclude each other, and the first match wins. The text for
  // an empty folder also checks for "listed", since there are no rows while loading or after a
  // failure either.
  return (
    <DialogFrame size="large" containerClass="qv-directory-dialog">
      <DialogHeader>
        <DialogTitle>{props.title ?? action()}</DialogTitle>
      </DialogHeader>
      <DialogBody>
        <PathField picker={picker} />
        <div data-slot="folder-area">
          <FolderTree
            folders={folders}
            label={folders.root()}
            onSelect={picker.select}
            onOpen={(path) => (isFolder(path) ? picker.navigate(absoluteTreePath(folders.root(), path)) : confirm())}
          />
          <div data-slot="folder-state">
            <Switch>
              <Match when={isSlow()}>
                <LoadingStatus>{t("common.loading")}</LoadingStatus>
              </Match>
              <Match when={folders.status() === "failed" || picker.isUnreachable()}>
                <Card variant="error" role="alert">
                  <CardTitle>
                    <Icon name="circle-alert" />
                    {t(picker.isUnreachable() ? "error.chain.unreachable" : "dialog.directory.failed")}
                  </CardTitle>
                </Card>
              </Match>
              <Match when={folders.status() === "listed" && folders.rows().length === 0}>
                {t(policy.includeFiles ? "dialog.directory.empty" : "dialog.directory.noFolders")}
              </Match>
            </Switch>
          </div>
        </div>
      </DialogBody>
      <DialogFooter>
        <span data-slot="folder-selection">
          <bdi>{picker.result()}</bdi>
        </span>
        <Button onClick={dialog.close}>{t("common.cancel")}</Button>
        <Button variant="contrast" disabled={!picker.canConfirm()} onClick={confirm}>
          {action()}
        </Button>
      </DialogFooter>
    </DialogFrame>
  )
}

/**
 * A text field with a list of suggestions. The focus stays in the field while the arrow keys move
 * the highlight, so the highlighted option is announced through `aria-activedescendant`.
 */
function PathField(props: { picker: ReturnType<typeof createPathPicker> }) {
  const { t } = useLanguage()
  // Names the list, and with a position added each option, such as `${id}-0` for the first. The
  // field refers to both.
  const id = createUniqueId()
  const root = () => props.picker.folders.root()
  // Disabled where a click would lead nowhere: at the folder already shown, or where the policy
  // refuses. A file picker at its base can't go up, for instance. The properties are read through
  // `shortcut`, because destructuring them would fix their first values.
  const Shortcut = (shortcut: { icon: "arrow-up" | "home"; label: string; path: string }) => (
    <Tooltip value={shortcut.label}>
      <IconButton
        icon={shortcut.icon}
        size="large"
        variant="ghost"
        aria-label={shortcut.label}
        disabled={shortcut.path === root() || !props.picker.policy.navigation(shortcut.path)}
        onClick={() => props.picker.navigate(shortcut.path)}
      />
    </Tooltip>
  )
  // While an input method is composing, its unfinished text isn't passed on, as it would start
  // searches. `onCompositionEnd` then hands over the finished text. The field shows `input()`, so
  // a navigation from the tree or a shortcut rewrites it. Losing the focus closes the list, and
  // the options are left out of the Tab order.
  return (
    <div data-slot="path-area">
      <TextInput
        autofocus
        role="combobox"
        appearance="large"
        spellcheck={false}
        autocomplete="off"
        aria-label={t("dialog.directory.path")}
        placeholder={t("dialog.directory.path")}
        aria-controls={id}
        aria-expanded={props.picker.suggestions().length > 0}
        aria-activedescendant={props.picker.activeIndex() < 0 ? undefined : `${id}-${props.picker.activeIndex()}`}
        value={props.picker.input()}
        onInput={(event) => event.isComposing || props.picker.enterText(event.currentTarget.value)}
        onCompositionEnd={(event) => props.picker.enterText(event.currentTarget.value)}
        onKeyDown={(event) => props.picker.onKeyDown(event)}
        onBlur={() => props.picker.closeSuggestions()}
      />
      <Shortcut icon="arrow-up" label={t("dialog.directory.parent")} path={pickerParent(root())} />
      <Shortcut icon="home" label={t("dialog.directory.home")} path={props.picker.home()} />
      <Show when={props.picker.suggestions().length > 0}>
        {/* Keeps the focus in the field, as losing it would remove the list before the click arrives. */}
        <div id={id} role="listbox" onMouseDown={(event) => event.preventDefault()}>
          <For each={props.picker.suggestions()}>
            {(suggestion, position) => (
              <button
                id={`${id}-${position()}`}
                type="button"
                role="option"
                tabIndex={-1}
                aria-selected={props.picker.activeIndex() === position()}
                onClick={() => props.picker.choose(suggestion)}
              >
                <Icon name={suggestion.type === "file" ? "file" : "folder"} />
                <span data-slot="folder-name">{props.picker.displayPath(suggestion.path)}</span>
              </button>
            )}
          </For>
        </div>
      </Show>
    </div>
  )
}
