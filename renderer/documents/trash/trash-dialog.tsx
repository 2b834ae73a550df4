/*
 * Draws the trash dialog from the state of the trash controller and sends every user action back
 * to it, keeping no state of its own. The dialog shows the search, filters, messages and rows. A
 * restore starts directly from its row, while a purge first stores the item in the controller,
 * which opens a confirmation on top; only confirming there runs the purge. Rows and confirmation
 * both ask isAllowed, so their buttons follow the same rule that act checks again.
 */
import { For, Match, Show, Switch } from "solid-js"
import {
  LibraryEmpty,
  LibraryFailure,
  LibraryFilters,
  LibraryLoading,
  LibrarySearch,
  TypeTile
} from "#renderer/documents/library.tsx"
import { formatTime } from "#renderer/documents/time.ts"
import type { DocumentsTrash } from "#renderer/documents/trash/trash-controller.ts"
import type { TrashItem } from "#renderer/documents/trash/trash-items.ts"
import { typeLabel } from "#renderer/documents/types.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import { ConfirmationDialog, ControlledDialog } from "#renderer/kit/dialog/controlled.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./trash-dialog.css"

/**
 * The dialog can't be dismissed while an action is busy, so its outcome can still be shown.
 * hasTypes decides only whether the type filters appear; the controller applies its filter either
 * way.
 */
export function TrashDialog(props: { trash: DocumentsTrash; hasTypes: boolean }) {
  const { t } = useLanguage()
  const state = () => props.trash.state
  // Tells an empty trash from a search without matches, which get different icons and texts. A
  // query of spaces doesn't count as narrowing.
  const isNarrowed = () => state().query.trim() !== "" || state().filter !== "all"
  // The order of the matches matters. Rows come first, so a reload keeps those already known on
  // screen instead of the loading view. The empty hint comes last and is left out after an error,
  // when an empty list doesn't prove an empty trash. An action error appears here only while no
  // confirmation is open, because the confirmation shows it itself.
  return (
    <ControlledDialog
      size="large"
      open={state().open}
      title={t("quorvel.documents.trash")}
      dismissible={!state().busy}
      onOpenChange={() => props.trash.close()}
    >
      <div data-component="documents-trash">
        <div data-slot="tools">
          <LibrarySearch
            label={t("quorvel.documents.trashSearch")}
            value={state().query}
            onChange={props.trash.search}
          />
          <ToolButton
            icon="reload"
            size="large"
            label={t("quorvel.workspace.refresh")}
            disabled={state().busy || state().loading}
            onClick={() => void props.trash.load()}
          />
        </div>
        <Show when={props.hasTypes}>
          <LibraryFilters
            label={t("quorvel.documents.trashTypes")}
            value={state().filter}
            disabled={state().busy}
            onChange={props.trash.filter}
          />
        </Show>
        <For each={[state().error, !state().confirming && state().actionError].filter(Boolean)}>
          {(text) => <LibraryFailure>{text}</LibraryFailure>}
        </For>
        <Switch>
          <Match when={props.trash.items().length > 0}>
            <ul>
              <For each={props.trash.items()}>{(item) => <TrashRow trash={props.trash} item={item} />}</For>
            </ul>
          </Match>
          <Match when={state().loading}>
            <LibraryLoading />
          </Match>
          <Match when={!state().error}>
            <LibraryEmpty icon={isNarrowed() ? "search" : "trash"}>
              {t(isNarrowed() ? "quorvel.documents.noMatch" : "quorvel.documents.trashEmptyHint")}
            </LibraryEmpty>
          </Match>
        </Switch>
        <p data-slot="notice" role="status">
          {state().notice}
        </p>
      </div>
      <Show when={state().purge}>{(item) => <PurgeConfirmation trash={props.trash} item={item()} />}</Show>
    </ControlledDialog>
  )
}

/**
 * One row for all sources. A single document gets no purge button, in line with isAllowed, and its
 * restore button has a different label. A writing project shows a folder, and the word tile stands
 * in until its formats are loaded.
 */
function TrashRow(props: { trash: DocumentsTrash; item: TrashItem }) {
  const { t, intl } = useLanguage()
  // Builds the small line under the name. A missing or invalid deletion time is replaced by a text
  // saying that it is unknown, while a missing purge time leaves its part out, so the separator
  // never stands beside a gap.
  function details() {
    const deleted = formatTime(props.item.deleted_at, intl(), "full")
    const purged = formatTime(props.item.purge_at, intl(), "day")
    return [
      typeLabel(props.item.formats),
      deleted ? t("quorvel.documents.trashDeletedAt", { time: deleted }) : t("quorvel.documents.unknownTime"),
      purged && t("quorvel.documents.trashPurgeAt", { time: purged })
    ]
  }
  // During a load or an action, isAllowed is false for every item, so the buttons of all rows are
  // disabled together.
  return (
    <li>
      <TypeTile type={props.item.formats[0] ?? "word"} folder={props.item.source === "word" ? "folder" : undefined} />
      <div data-slot="name">
        <b title={props.trash.nameOf(props.item)}>{props.trash.nameOf(props.item)}</b>
        <small>{details().filter(Boolean).join(" · ")}</small>
      </div>
      <Show when={props.item.source !== "document"}>
        <Button
          size="compact"
          variant="ghost-muted"
          disabled={!props.trash.isAllowed("purge", props.item)}
          onClick={() => props.trash.askToPurge(props.item)}
        >
          {t("quorvel.documents.trashPurge")}
        </Button>
      </Show>
      <Button
        size="compact"
        variant="outline"
        disabled={!props.trash.isAllowed("restore", props.item)}
        onClick={() => void props.trash.act("restore", props.item)}
      >
        {t(
          props.item.source === "document" ? "quorvel.documents.trashRestoreDocument" : "quorvel.documents.trashRestore"
        )}
      </Button>
    </li>
  )
}

/**
 * Stays mounted as long as the controller holds an item in purge, while confirming decides whether
 * it is open. The name and description therefore remain in place while the dialog closes.
 */
function PurgeConfirmation(props: { trash: DocumentsTrash; item: TrashItem }) {
  const { t } = useLanguage()
  // After a failed purge the dialog stays open with the error, and confirming again retries it
  // once busy is false. Success clears confirming and closes it. LaTeX projects have a description
  // of their own.
  return (
    <ConfirmationDialog
      open={props.trash.state.confirming}
      title={t("quorvel.documents.trashPurgeTitle")}
      description={t(
        props.item.source === "latex" ? "quorvel.latex.projectPurgeConfirm" : "quorvel.documents.trashPurgeConfirm"
      )}
      target={props.trash.nameOf(props.item)}
      error={props.trash.state.actionError}
      busy={props.trash.state.busy}
      confirmDisabled={!props.trash.isAllowed("purge", props.item)}
      confirmLabel={t("quorvel.documents.trashPurge")}
      cancelLabel={t("common.cancel")}
      onConfirm={() => void props.trash.act("purge", props.item)}
      onCancel={props.trash.cancelPurge}
    />
  )
}
