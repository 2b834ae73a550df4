// The menu in which the user selects what the agent may search: everything, or certain knowledge bases.

import { type Component, type ComponentProps, For, type JSX, Show } from "solid-js"
import type { KnowledgeCollection } from "#common/cloud/knowledge.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { Menu } from "#renderer/kit/menu/menu.tsx"
import { flag } from "#renderer/kit/part.ts"
import { showToast } from "#renderer/kit/toast/toast.ts"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { returnFocus } from "#renderer/prompt/editor/view/controls.tsx"
import "./scope-menu.css"

interface KnowledgeScopeMenuProps {
  scope: KnowledgeScope
  /** Set for the menu beside the message box. It reports a failed save in a toast, because no panel does. */
  composer?: { trigger: Component<JSX.ButtonHTMLAttributes<HTMLButtonElement>>; openPanel: () => void }
}

type Save = ReturnType<KnowledgeScope["automatic"]>

export function KnowledgeScopeMenu(props: KnowledgeScopeMenuProps) {
  const { t } = useLanguage()
  const isAutomatic = () => props.scope.state.selection.auto
  const collections = () => props.scope.state.library?.knowledge ?? []
  const isChosen = (id: string) => !isAutomatic() && props.scope.chosen(id)

  async function reportFailedSave(save: Save) {
    if (props.composer && (await save) === "failed")
      showToast({ variant: "error", description: t("quorvel.knowledge.saveFailed") })
  }

  const Collections = (group: { kind: KnowledgeCollection["kind"] }) => (
    <Menu.Group>
      <Menu.GroupLabel>{t(`quorvel.knowledge.${group.kind}`)}</Menu.GroupLabel>
      <For each={collections().filter(({ kind }) => kind === group.kind)}>
        {({ id, name, description }) => (
          <Menu.CheckboxItem
            closeOnSelect={false}
            title={[name, description].filter(Boolean).join("\n")}
            checked={isChosen(id)}
            onChange={(isOn) => void reportFailedSave(props.scope.toggle("collections", id, isOn))}
          >
            {name || t("quorvel.knowledge.source")}
          </Menu.CheckboxItem>
        )}
      </For>
    </Menu.Group>
  )
  const hasCollections = (kind: KnowledgeCollection["kind"]) =>
    collections().some((collection) => collection.kind === kind)

  return (
    <Menu placement={props.composer ? "top-start" : "bottom-end"} gutter={6}>
      <Show when={props.composer} fallback={<PanelTrigger scope={props.scope} />}>
        {(composer) => <Menu.Trigger as={composer().trigger} />}
      </Show>
      <Menu.Portal>
        <Menu.Content
          class="knowledge-scope-menu"
          aria-label={t("quorvel.knowledge.scope")}
          onCloseAutoFocus={(event) => props.composer && returnFocus(event)}
        >
          {/* The menu library focuses its entries without scrolling to them. */}
          <div data-slot="entries" onFocusIn={({ target }) => target.scrollIntoView({ block: "nearest" })}>
            <Menu.CheckboxItem
              closeOnSelect={false}
              checked={isAutomatic()}
              onChange={(isOn) =>
                void reportFailedSave(isOn ? props.scope.automatic() : props.scope.setCollections([]))
              }
            >
              <Menu.ItemLabel as="div">
                {t(props.composer ? "quorvel.knowledge.chipAuto" : "quorvel.knowledge.scopeAutoItem")}
              </Menu.ItemLabel>
              <Menu.ItemDescription as="div">
                {t(props.composer ? "quorvel.knowledge.chipAutoNote" : "quorvel.knowledge.scopeAutoNote")}
              </Menu.ItemDescription>
            </Menu.CheckboxItem>
            <Show when={collections().length > 0}>
              <Menu.Separator />
            </Show>
            <Show when={collections().length > 1 && !props.composer}>
              <SelectAll scope={props.scope} />
            </Show>
            <Show when={hasCollections("mine")}>
              <Collections kind="mine" />
            </Show>
            <Show when={hasCollections("mine") && hasCollections("public")}>
              <Menu.Separator />
            </Show>
            <Show when={hasCollections("public")}>
              <Collections kind="public" />
            </Show>
          </div>
          <Show when={props.composer}>
            {(composer) => (
              <>
                <Menu.Separator />
                <Menu.Item deferSelect onSelect={() => composer().openPanel()}>
                  <Icon name="sidebar-right" />
                  {t("quorvel.knowledge.openPanel")}
                </Menu.Item>
              </>
            )}
          </Show>
        </Menu.Content>
      </Menu.Portal>
    </Menu>
  )
}

/** A menu item instead of a plain button, so that the arrow keys reach it. */
function SelectAll(props: { scope: KnowledgeScope }) {
  const { t } = useLanguage()
  const hasAll = () => !props.scope.state.selection.auto && props.scope.all().every(props.scope.chosen)
  return (
    <Menu.Item
      closeOnSelect={false}
      disabled={hasAll()}
      badge={t("quorvel.knowledge.selectAll")}
      onSelect={() => void props.scope.selectAll()}
    >
      {t("quorvel.knowledge.scopeManual")}
    </Menu.Item>
  )
}

function PanelTrigger(props: { scope: KnowledgeScope }) {
  const { t, plural } = useLanguage()
  const selection = () => props.scope.state.selection
  const isLimited = () => !selection().auto && selection().collections.length > 0
  function label() {
    const { auto, collections } = selection()
    if (auto) return t("quorvel.knowledge.scopeAuto")
    if (collections.length > 1) return plural("quorvel.knowledge.scopeCount", collections.length)
    const [only] = collections
    return only ? props.scope.name(only) || t("quorvel.knowledge.source") : t("quorvel.knowledge.chipNone")
  }
  const Trigger = (trigger: ComponentProps<typeof Button>) => (
    <Button {...trigger} variant="ghost-muted" size="compact" icon={isLimited() ? "check" : "library"}>
      <span data-slot="button-label">{label()}</span>
      <Icon name="chevron-down" size="small" />
    </Button>
  )
  return (
    <Menu.Trigger
      as={Trigger}
      data-in-scope={flag(isLimited())}
      aria-label={`${t("quorvel.knowledge.scope")}: ${label()}`}
      title={selection().auto ? t("quorvel.knowledge.scopeAutoNote") : label()}
    />
  )
}
