// The "+" menu with the conversation's documents and everything that can be created.

import { createComputed, createSignal, For, on, type ParentProps, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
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

export function ShellNewMenu() {
  const shell = useShell()
  const { offers, hasCloud } = useBodies()
  const { t } = useLanguage()
  const documents = createConversationDocuments()
  const [open, setOpen] = createSignal(false)
  const blankTypes = shell.native?.word && offers("writing") ? DOCUMENT_TYPES : []
  const hasProducts = blankTypes.length > 0 || offers("review")
  const hasLatex = offers("latex") && offers("documents")
  const hasWorks = hasProducts || hasLatex
  const hasNew = hasWorks || offers("browser")
  const hasDocuments = () => documents.linked().length > 0 || documents.current() !== undefined

  return (
    <Show when={hasNew || hasDocuments()}>
      <PlusMenu label={t("quorvel.new")} open={open()} onOpenChange={setOpen}>
        <Show when={hasDocuments()}>
          <LinkedDocuments documents={documents} onRemoved={() => setOpen(false)} />
          <Show when={hasNew}>
            <MenuV2.Separator />
          </Show>
        </Show>
        <Show when={hasNew}>
          <MenuV2.Group>
            <MenuV2.GroupLabel>{t("quorvel.new")}</MenuV2.GroupLabel>
            <For each={hasCloud() ? blankTypes : []}>
              {(type) => (
                <MenuV2.Item disabled={documents.creating()} onSelect={() => void documents.createBlank(type)}>
                  <LambrekDocumentIcon type={type} />
                  {t(`quorvel.new.${type}`)}
                </MenuV2.Item>
              )}
            </For>
            <Show when={hasLatex}>
              <MenuV2.Item onSelect={() => shell.select("latex")}>
                <WorkspaceTabIcon module="latex" />
                {t("quorvel.module.latex")}
              </MenuV2.Item>
            </Show>
            <Show when={hasCloud() && offers("review")}>
              <MenuV2.Item onSelect={() => shell.select("review")}>
                <WorkspaceTabIcon module="review" />
                {t("quorvel.product.orrinford")}
              </MenuV2.Item>
            </Show>
            <Show when={offers("browser")}>
              <Show when={hasWorks}>
                <MenuV2.Separator />
              </Show>
              <MenuV2.Item onSelect={() => shell.openBrowser()}>
                <WorkspaceTabIcon module="browser" />
                {t("quorvel.module.browser")}
              </MenuV2.Item>
            </Show>
          </MenuV2.Group>
          <Show when={hasProducts && !hasCloud()}>
            <MenuV2.Note>{t("quorvel.cloud.menu")}</MenuV2.Note>
          </Show>
        </Show>
      </PlusMenu>
    </Show>
  )
}

export const PlusMenu = (
  props: ParentProps<{
    label: string
    hintPlacement?: "top"
    open?: boolean
    onOpenChange?: (open: boolean) => void
  }>
) => (
  <MenuV2 open={props.open} onOpenChange={props.onOpenChange} placement="bottom-end" gutter={8}>
    <ControlHint value={props.label} placement={props.hintPlacement}>
      <MenuV2.Trigger as={IconButton} variant="ghost" icon="plus" aria-label={props.label} />
    </ControlHint>
    <MenuV2.Portal>
      <MenuV2.Content aria-label={props.label}>{props.children}</MenuV2.Content>
    </MenuV2.Portal>
  </MenuV2>
)

/** Removing a document takes two clicks. Closing the menu forgets the first, because it unmounts this component. */
function LinkedDocuments(props: { documents: ConversationDocuments; onRemoved: () => void }) {
  const shell = useShell()
  const { t } = useLanguage()
  const [armedID, arm] = createSignal<string>()
  createComputed(
    on(
      () => props.documents.key(),
      () => arm(undefined)
    )
  )

  function remove(id: string) {
    props.onRemoved()
    props.documents.unlink(id)
  }

  return (
    <MenuV2.Group>
      <MenuV2.GroupLabel>{t("quorvel.sessionDocuments.title")}</MenuV2.GroupLabel>
      <For each={props.documents.linked()}>
        {(document) => {
          const title = () => sessionDocumentTitle(t, document)
          const isArmed = () => armedID() === document.id
          return (
            <div data-component="linked-document">
              <MenuV2.Item title={title()} onSelect={() => shell.openSessionDocument(document)}>
                <SessionDocumentIcon item={document} />
                <MenuV2.ItemLabel>{title()}</MenuV2.ItemLabel>
                <small>{t(`quorvel.sessionDocuments.${shell.sessionDocumentTab(document) ? "opened" : "open"}`)}</small>
              </MenuV2.Item>
              <MenuV2.Item
                variant={isArmed() ? "danger" : undefined}
                aria-label={t(`quorvel.sessionDocuments.${isArmed() ? "confirmUnlinkLabel" : "unlink"}`, {
                  title: title()
                })}
                closeOnSelect={false}
                onSelect={() => (isArmed() ? remove(document.id) : arm(document.id))}
              >
                <Show when={isArmed()} fallback={<Icon name="close" size="small" />}>
                  {t("quorvel.sessionDocuments.confirmUnlink")}
                </Show>
              </MenuV2.Item>
            </div>
          )
        }}
      </For>
      <Show when={props.documents.current()}>
        <MenuV2.Item onSelect={props.documents.linkCurrent}>
          <Icon name="link" />
          {t("quorvel.sessionDocuments.bindCurrent")}
        </MenuV2.Item>
      </Show>
    </MenuV2.Group>
  )
}
