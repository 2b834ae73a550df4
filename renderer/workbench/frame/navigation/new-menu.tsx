// The "+" menu with the conversation's documents and everything that can be created.

import { createComputed, createSignal, For, on, type ParentProps, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { ControlHint } from "#renderer/kit/popup/control-hint.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { DOCUMENT_TYPES, sessionDocumentTitle } from "#renderer/session/documents/document.ts"
import { LambrekDocumentIcon, SessionDocumentIcon } from "#renderer/session/documents/icon.tsx"
import { useBodies } from "#renderer/workbench/bodies.ts"
import {
  type ConversationDocuments,
  createConversationDocuments
} from "#renderer/workbench/frame/navigation/documents.ts"
import { WorkspaceTabIcon } from "#renderer/workbench/frame/tabs/tab-label.tsx"
import { useShell } from "#renderer/workbench/shell/shell-context.ts"

/**
 * Combines two independent parts: the conversation's documents and the entries for creating
 * something. Either is enough to show the button; with neither, nothing is rendered. Entries that
 * need a cloud are replaced by a note while there is none.
 */
export function ShellNewMenu() {
  const shell = useShell()
  const { hasPanel, hasCloud } = useBodies()
  const { t } = useLanguage()
  // One instance serves the whole menu, so its creating flag disables all the blank document
  // entries while one document is being created.
  const documents = createConversationDocuments()
  // Held here and not left to the menu, because removing a document has to close the menu from
  // inside its content.
  const [open, setOpen] = createSignal(false)
  // Evaluated once when the component is set up, as are the constants below. Whether there is a
  // cloud is asked in the markup instead, so the entries follow a later change.
  const blankTypes = shell.native?.word && hasPanel("writing") ? DOCUMENT_TYPES : []
  // Ignores the cloud on purpose of the note below: if products exist but there is no cloud, their
  // entries are missing and the note takes their place.
  const hasProducts = blankTypes.length > 0 || hasPanel("review")
  // LaTeX needs both panels but no cloud, so its entry stays when the product entries disappear.
  const hasLatex = hasPanel("latex") && hasPanel("documents")
  const canCreateDocument = hasProducts || hasLatex
  // With only the browser panel this is true while canCreateDocument is false, so the browser
  // entry appears without a separator above it.
  const canCreate = canCreateDocument || hasPanel("browser")
  // A function, because linking, unlinking and switching tabs change the answer while the menu
  // exists. A visible document that is not linked yet is enough, since the menu then offers to
  // link it.
  const hasDocuments = () => documents.linked().length > 0 || documents.linkableDocument() !== undefined

  return (
    <Show when={canCreate || hasDocuments()}>
      <PlusMenu label={t("quorvel.new")} open={open()} onOpenChange={setOpen}>
        <Show when={hasDocuments()}>
          <LinkedDocuments documents={documents} onRemoved={() => setOpen(false)} />
          <Show when={canCreate}>
            <Menu.Separator />
          </Show>
        </Show>
        <Show when={canCreate}>
          <Menu.Group>
            <Menu.GroupLabel>{t("quorvel.new")}</Menu.GroupLabel>
            <For each={hasCloud() ? blankTypes : []}>
              {(type) => (
                <Menu.Item disabled={documents.creating()} onSelect={() => void documents.createBlank(type)}>
                  <LambrekDocumentIcon type={type} />
                  {t(`quorvel.new.${type}`)}
                </Menu.Item>
              )}
            </For>
            <Show when={hasLatex}>
              <Menu.Item onSelect={() => shell.select("latex")}>
                <WorkspaceTabIcon module="latex" />
                {t("quorvel.module.latex")}
              </Menu.Item>
            </Show>
            <Show when={hasCloud() && hasPanel("review")}>
              <Menu.Item onSelect={() => shell.select("review")}>
                <WorkspaceTabIcon module="review" />
                {t("quorvel.product.orrinford")}
              </Menu.Item>
            </Show>
            <Show when={hasPanel("browser")}>
              <Show when={canCreateDocument}>
                <Menu.Separator />
              </Show>
              <Menu.Item onSelect={() => shell.openBrowser()}>
                <WorkspaceTabIcon module="browser" />
                {t("quorvel.module.browser")}
              </Menu.Item>
            </Show>
          </Menu.Group>
          <Show when={hasProducts && !hasCloud()}>
            <Menu.Note>{t("quorvel.cloud.menu")}</Menu.Note>
          </Show>
        </Show>
      </PlusMenu>
    </Show>
  )
}

/**
 * The button shows only an icon, so the label is used three times: as the hint, as the button's
 * accessible name and as the name of the opened menu.
 */
export const PlusMenu = (
  props: ParentProps<{
    label: string
    hintPlacement?: "top"
    /**
     * Passed on together with onOpenChange. A caller that holds the state, as ShellNewMenu does,
     * can close the menu itself but must also store the changes reported to it.
     */
    open?: boolean
    onOpenChange?: (open: boolean) => void
  }>
) => (
  <Menu open={props.open} onOpenChange={props.onOpenChange} placement="bottom-end" gutter={8}>
    <ControlHint value={props.label} placement={props.hintPlacement}>
      <Menu.Trigger as={IconButton} variant="ghost" icon="plus" aria-label={props.label} />
    </ControlHint>
    <Menu.Portal>
      <Menu.Content aria-label={props.label}>{props.children}</Menu.Content>
    </Menu.Portal>
  </Menu>
)

/** Removing a document takes two clicks. Closing the menu forgets the first, because it unmounts this component. */
function LinkedDocuments(props: { documents: ConversationDocuments; onRemoved: () => void }) {
  const shell = useShell()
  const { t } = useLanguage()
  // Holds a single ID, so at most one document asks for confirmation. A click on the cross of A
  // and then on that of B resets A and asks for B; a second click on B unlinks it.
  const [confirmingID, setConfirmingID] = createSignal<string>()
  // The menu can stay open while the conversation changes. If a document is linked to both
  // conversations, a confirmation begun in the first would otherwise let one click unlink it from
  // the second.
  createComputed(
    on(
      () => props.documents.key(),
      () => setConfirmingID(undefined)
    )
  )

  function unlink(id: string) {
    // The menu has to be closed explicitly, because the entry sets closeOnSelect to false so that
    // the first click leaves the menu open for the second.
    props.onRemoved()
    props.documents.unlink(id)
  }

  return (
    <Menu.Group>
      <Menu.GroupLabel>{t("quorvel.sessionDocuments.title")}</Menu.GroupLabel>
      <For each={props.documents.linked()}>
        {(document) => {
          // Functions and not values, because the row is built once per document. The markup calls
          // them, so the texts follow a change of language and the row follows confirmingID.
          const title = () => sessionDocumentTitle(t, document)
          // Decides the look, the accessible label and the effect of the next click together, so
          // the entry cannot announce one action and perform the other.
          const isConfirming = () => confirmingID() === document.id
          return (
            <div data-component="linked-document">
              <Menu.Item title={title()} onSelect={() => shell.openSessionDocument(document)}>
                <SessionDocumentIcon item={document} />
                <Menu.ItemLabel>{title()}</Menu.ItemLabel>
                <small>{t(`quorvel.sessionDocuments.${shell.sessionDocumentTab(document) ? "opened" : "open"}`)}</small>
              </Menu.Item>
              <Menu.Item
                variant={isConfirming() ? "danger" : undefined}
                aria-label={t(`quorvel.sessionDocuments.${isConfirming() ? "confirmUnlinkLabel" : "unlink"}`, {
                  title: title()
                })}
                closeOnSelect={false}
                onSelect={() => (isConfirming() ? unlink(document.id) : setConfirmingID(document.id))}
              >
                <Show when={isConfirming()} fallback={<Icon name="close" size="small" />}>
                  {t("quorvel.sessionDocuments.confirmUnlink")}
                </Show>
              </Menu.Item>
            </div>
          )
        }}
      </For>
      <Show when={props.documents.linkableDocument()}>
        <Menu.Item onSelect={props.documents.linkCurrent}>
          <Icon name="link" />
          {t("quorvel.sessionDocuments.bindCurrent")}
        </Menu.Item>
      </Show>
    </Menu.Group>
  )
}
