// The menu in which the user selects what the agent may search: everything, or certain knowledge bases.

import { type Component, type ComponentProps, For, type JSX, Show } from "solid-js"
import type { KnowledgeCollection } from "#common/cloud/knowledge.ts"
import { Button } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { MenuV2 } from "#renderer/kit/menu/menu.tsx"
import { flag } from "#renderer/kit/part.ts"
import { showToastV2 } from "#renderer/kit/toast/toast.ts"
import type { KnowledgeScope } from "#renderer/knowledge/scope/scope.ts"
import { useLanguage } from "#renderer/platform/language/language.tsx"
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
  const chosen = (id: string) => !isAutomatic() && props.scope.chosen(id)

  async function watch(save: Save) {
    if (props.composer && (await save) === "failed")
      showToastV2({ variant: "error", description: t("quorvel.knowledge.saveFailed") })
  }

  const Collections = (group: { kind: KnowledgeCollection["kind"] }) => (
    <MenuV2.Group>
      <MenuV2.GroupLabel>{t(`quorvel.knowledge.${group.kind}`)}</MenuV2.GroupLabel>
      <For each={collections().filter(({ kind }) => kind === group.kind)}>
        {({ id, name, description }) => (
          <MenuV2.CheckboxItem
            closeOnSelect={false}
            title={[name, description].filter(Boolean).join("\n")}
            checked={chosen(id)}
            onChange={(isOn) => void watch(props.scope.toggle("collections", id, isOn))}
          >
            {name || t("quorvel.knowledge.source")}
          </MenuV2.CheckboxItem>
        )}
      </For>
    </MenuV2.Group>
  )
  const has = (kind: KnowledgeCollection["kind"]) => collections().some((collection) => collection.kind === kind)

  return (
    <MenuV2 placement={props.composer ? "top-start" : "bottom-end"} gutter={6}>
      <Show when={props.composer} fallback={<PanelTrigger scope={props.scope} />}>
        {(composer) => <MenuV2.Trigger as={composer().trigger} />}
      </Show>
      <MenuV2.Portal>
        <MenuV2.Content class="knowledge-scope-menu" aria-label={t("quorvel.knowledge.scope")}>
          {/* The menu library focuses its entries without scrolling to them. */}
          <div data-slot="entries" onFocusIn={({ target }) => target.scrollIntoView({ block: "nearest" })}>
            <MenuV2.CheckboxItem
              closeOnSelect={false}
              checked={isAutomatic()}
              onChange={(isOn) => void watch(isOn ? props.scope.automatic() : props.scope.setCollections([]))}
            >
              <MenuV2.ItemLabel as="div">
                {t(props.composer ? "quorvel.knowledge.chipAuto" : "quorvel.knowledge.scopeAutoItem")}
              </MenuV2.ItemLabel>
              <MenuV2.ItemDescription as="div">
                {t(props.composer ? "quorvel.knowledge.chipAutoNote" : "quorvel.knowledge.scopeAutoNote")}
              </MenuV2.ItemDescription>
            </MenuV2.CheckboxItem>
            <Show when={collections().length > 0}>
              <MenuV2.Separator />
            </Show>
            <Show when={collections().length > 1 && !props.composer}>
              <SelectAll scope={props.scope} />
            </Show>
            <Show when={has("mine")}>
              <Collections kind="mine" />
            </Show>
            <Show when={has("mine") && has("public")}>
              <MenuV2.Separator />
            </Show>
            <Show when={has("public")}>
              <Collections kind="public" />
            </Show>
          </div>
          <Show when={props.composer}>
            {(composer) => (
              <>
                <MenuV2.Separator />
                <MenuV2.Item deferSelect onSelect={() => composer().openPanel()}>
                  <Icon name="sidebar-right" />
                  {t("quorvel.knowledge.openPanel")}
                </MenuV2.Item>
              </>
            )}
          </Show>
        </MenuV2.Content>
      </MenuV2.Portal>
    </MenuV2>
  )
}

/** A menu item instead of a plain button, so that the arrow keys reach it. */
function SelectAll(props: { scope: KnowledgeScope }) {
  const { t } = useLanguage()
  const hasAll = () => !props.scope.state.selection.auto && props.scope.all().every(props.scope.chosen)
  return (
    <MenuV2.Item
      closeOnSelect={false}
      disabled={hasAll()}
      badge={t("quorvel.knowledge.selectAll")}
      onSelect={() => void props.scope.selectAll()}
    >
      {t("quorvel.knowledge.scopeManual")}
    </MenuV2.Item>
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
    <MenuV2.Trigger
      as={Trigger}
      data-in-scope={flag(isLimited())}
      aria-label={`${t("quorvel.knowledge.scope")}: ${label()}`}
      title={selection().auto ? t("quorvel.knowledge.scopeAutoNote") : label()}
    />
  )
}
