// Searches commands, conversations and files at once.

import { createEffect, createSelector, createUniqueId, For, type JSX, Match, Show, Switch } from "solid-js"
import {
  type CommandEntry,
  type FileEntry,
  getRelativeTime,
  type PaletteEntry,
  type SessionEntry
} from "#renderer/dialogs/palette/entries.ts"
import type { PaletteInput } from "#renderer/dialogs/palette/model.ts"
import { createPalette } from "#renderer/dialogs/palette/palette-controller.ts"
import { Dialog, DialogFrame, DialogTitle } from "#renderer/kit/dialog/dialog-frame.tsx"
import { Keybind } from "#renderer/kit/display/chip.tsx"
import { createDelayedPending, LoadingStatus } from "#renderer/kit/display/loader.tsx"
import { FileIcon } from "#renderer/kit/icon/file-icon.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { optionID } from "#renderer/kit/list/option-id.ts"
import { getDirectory, getFilename } from "#renderer/kit/path.ts"
import { useCommand } from "#renderer/platform/command/command.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { useSettings } from "#renderer/platform/settings/settings.ts"
import "./palette-dialog.css"

/**
 * Puts the same view into one of two frames, depending on the layout setting. The newer frame
 * hides its title from sight but keeps it for screen readers. If the setting changes while the
 * dialog is open, the view is created anew and its text is lost.
 */
export function DialogSelectFile(props: PaletteInput) {
  const { general } = useSettings()
  const { t } = useLanguage()
  const title = () => t(props.mode === "files" ? "command.file.open" : "command.palette")
  return (
    <Show
      when={general.newLayoutDesigns()}
      fallback={
        <Dialog class="qv-palette" title={title()}>
          <CommandPaletteView {...props} />
        </Dialog>
      }
    >
      <DialogFrame size="large" bodyLayout="edge-to-edge" containerClass="qv-palette">
        <DialogTitle class="sr-only">{title()}</DialogTitle>
        <CommandPaletteView {...props} />
      </DialogFrame>
    </Show>
  )
}

/**
 * Creates the palette's state inside the dialog, so that this state is disposed together with the
 * view. That matters for the choice: selecting only closes the dialog, and the chosen entry runs
 * from the cleanup afterwards.
 */
function CommandPaletteView(props: PaletteInput) {
  const { t } = useLanguage()
  const palette = createPalette(props)
  const placeholder = () => t(props.mode === "files" ? "session.header.searchFiles" : "palette.search.placeholder")
  // With a selector, moving the highlight updates only the row that loses it and the row that
  // gains it, not the whole list.
  const isActive = createSelector(palette.activeID)
  const isSlow = createDelayedPending(palette.pending)
  const listID = createUniqueId()

  // Keeps the highlighted row in view during keyboard movement. "nearest" leaves a row that is
  // already visible where it is. Without a highlight no element is found and nothing scrolls.
  createEffect(() =>
    document.getElementById(optionID(listID, palette.activeID()) ?? "")?.scrollIntoView({ block: "nearest" })
  )

  // Renders one kind of entry, or nothing if there are none, so no heading stands alone. The type
  // parameter ties the entries to a row component that accepts exactly their kind. The heading is
  // hidden from screen readers because the group's label already says the same.
  const Group = <Entry extends PaletteEntry>(group: {
    title: string
    entries: readonly Entry[]
    row: (props: { entry: Entry }) => JSX.Element
  }) => (
    <Show when={group.entries.length > 0}>
      <div role="group" aria-label={group.title}>
        <h3 aria-hidden="true">{group.title}</h3>
        <For each={group.entries}>
          {(entry) => (
            <div
              id={optionID(listID, entry.id)}
              role="option"
              aria-selected={isActive(entry.id)}
              // Browsers also report a mouse move when rows scroll under a resting pointer.
              onMouseMove={({ movementX, movementY }) => (movementX || movementY) && palette.moveTo(entry.id)}
              onClick={() => palette.select(entry)}
            >
              <group.row entry={entry} />
            </div>
          )}
        </For>
      </div>
    </Show>
  )

  // Focus stays in the field throughout: `aria-activedescendant` names the highlighted row, and
  // preventing the default on mouse down keeps a click in the list from taking the focus. Text
  // that an input method is still composing is not searched; the end of the composition passes on
  // the final text. At most one note is shown, and the first match wins: a slow search with no
  // rows yet, then a failure, then an empty result. The failure note can stand below rows that
  // other searches have found.
  return (
    <>
      <label data-slot="palette-field">
        <Icon name="magnifying-glass" />
        <input
          autofocus
          role="combobox"
          autocomplete="off"
          spellcheck={false}
          aria-expanded="true"
          aria-controls={listID}
          aria-activedescendant={optionID(listID, palette.activeID())}
          aria-label={placeholder()}
          placeholder={placeholder()}
          onInput={(event) => event.isComposing || palette.enterText(event.currentTarget.value)}
          onCompositionEnd={(event) => palette.enterText(event.currentTarget.value)}
          onKeyDown={palette.onKeyDown}
        />
      </label>
      <div id={listID} role="listbox" tabIndex={-1} onMouseDown={(event) => event.preventDefault()}>
        <Group title={t("palette.group.commands")} entries={palette.commands()} row={CommandRow} />
        <Group title={t("palette.group.sessions")} entries={palette.sessions()} row={SessionRow} />
        <Group title={t("palette.group.files")} entries={palette.files()} row={FileRow} />
      </div>
      <Switch>
        <Match when={palette.isEmpty() && isSlow()}>
          <div data-slot="palette-note">
            <LoadingStatus>{t("palette.searching")}</LoadingStatus>
          </div>
        </Match>
        <Match when={palette.failed()}>
          <p data-slot="palette-note" role="alert">
            <Icon name="warning" />
            {t("palette.failed")}
          </p>
        </Match>
        <Match when={palette.text() && palette.isEmpty() && !palette.pending()}>
          <p data-slot="palette-note" role="status">
            {t(props.mode === "files" ? "palette.noFiles" : "palette.empty")}
          </p>
        </Match>
      </Switch>
    </>
  )
}

/**
 * The keys are looked up by the command's own id, not by the entry's id, which carries the prefix
 * "command:".
 */
function CommandRow(props: { entry: CommandEntry }) {
  const command = useCommand()
  return (
    <>
      <EntryText title={props.entry.option.title} detail={props.entry.option.description} />
      <Keybind keys={command.keybindParts(props.entry.option.id)} />
    </>
  )
}

/**
 * A conversation without a title gets the label of a new one, and one in a managed folder has no
 * project name to show. The time is worked out when the row is rendered and doesn't advance by
 * itself while the palette is open.
 */
function SessionRow(props: { entry: SessionEntry }) {
  const { t } = useLanguage()
  return (
    <>
      <Icon name="comment" />
      <EntryText title={props.entry.title ?? t("command.session.new")} detail={props.entry.project?.name} />
      <time>{getRelativeTime(props.entry.updated, t)}</time>
    </>
  )
}

/**
 * Splits the path so that the name comes first: "图/地图.svg" becomes "地图.svg" with the detail "图/".
 */
const FileRow = (props: { entry: FileEntry }) => (
  <>
    <FileIcon node={{ path: props.entry.path, type: "file" }} />
    <EntryText title={getFilename(props.entry.path)} detail={getDirectory(props.entry.path)} />
  </>
)

/**
 * The detail element is rendered even when there is no detail, so each row has the same structure.
 */
const EntryText = (props: { title: string; detail: string | undefined }) => (
  <>
    <span data-slot="palette-title">{props.title}</span>
    <span data-slot="palette-detail">{props.detail}</span>
  </>
)
