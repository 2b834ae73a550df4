import { createEffect, createUniqueId, For, Index, type JSX, type ParentProps, Show } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { optionID } from "#renderer/kit/list/option-id.ts"
import { flag } from "#renderer/kit/part.ts"
import { BarePopover } from "#renderer/kit/popup/popover.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { createModelSelectorController, manageKey } from "#renderer/prompt/model/model-popover-controller.ts"
import { ModelRow } from "#renderer/prompt/model/model-row.tsx"
import { modelKey, type ModelPickerProps } from "#renderer/prompt/model/offered.ts"
import "#renderer/kit/menu/menu.css"
import "./model-popover.css"

interface ModelSelectorProps extends ModelPickerProps {
  /** Renders the button. It must spread the given properties on it. */
  trigger: (props: JSX.ButtonHTMLAttributes<HTMLButtonElement>) => JSX.Element
  /** Called after a choice, after Escape, and when a dialog that was opened from here has closed. */
  onClose?: (() => void) | undefined
}

export function ModelSelectorPopover(props: ModelSelectorProps) {
  const selector = createModelSelectorController(props)
  const { t } = useLanguage()
  const id = createUniqueId()
  const revealActive = () =>
    document.getElementById(optionID(id, selector.active()) ?? "")?.scrollIntoView({ block: "nearest" })

  createEffect(() => {
    if (selector.open() && selector.active()) requestAnimationFrame(revealActive)
  })

  const Option = (option: ParentProps<{ key: string }>) => (
    <div
      id={optionID(id, option.key)}
      role="option"
      aria-selected={option.key === selector.current()}
      data-component="menu-v2-item"
      data-option-key={option.key}
      data-highlighted={flag(option.key === selector.active())}
      data-selected={flag(option.key === selector.current())}
      // The browser also reports a move when rows scroll under a resting pointer.
      onMouseMove={(event) => (event.movementX || event.movementY) && selector.setActive(option.key)}
      onClick={() => selector.choose(option.key)}
    >
      {option.children}
    </div>
  )

  return (
    <BarePopover placement="top-start" gutter={6} open={selector.open()} onOpenChange={selector.onOpenChange}>
      <BarePopover.Trigger as={props.trigger} />
      <BarePopover.Portal>
        <BarePopover.Content
          data-model-selector
          aria-label={t("dialog.model.select.title")}
          on:keydown={selector.onKeyDown}
          onCloseAutoFocus={selector.onCloseAutoFocus}
          // The focus stays in the search field, whatever is pressed.
          onMouseDown={(event: MouseEvent) => event.target === selector.field() || event.preventDefault()}
        >
          <div data-slot="model-search">
            <Icon name="magnifying-glass" size="small" />
            <input
              ref={selector.setField}
              role="combobox"
              aria-expanded="true"
              aria-controls={id}
              aria-activedescendant={optionID(id, selector.active())}
              aria-label={t("dialog.model.search.placeholder")}
              placeholder={t("dialog.model.search.placeholder")}
              spellcheck={false}
              autocomplete="off"
              value={selector.search()}
              onInput={(event) => event.isComposing || selector.updateSearch(event.target.value)}
              onCompositionEnd={(event) => selector.updateSearch(event.currentTarget.value)}
            />
            <Show when={selector.search().trim()}>
              <IconButton
                icon="close"
                size="small"
                variant="ghost-muted"
                tabIndex={-1}
                aria-label={t("ui.common.clear")}
                onClick={() => selector.updateSearch("")}
              />
            </Show>
          </div>
          <div id={id} role="listbox">
            <div role="group" data-slot="model-groups" tabIndex={-1}>
              <Index each={selector.groups()} fallback={<p data-slot="model-empty">{t("dialog.model.empty")}</p>}>
                {(group) => (
                  <div role="group" aria-label={group().items[0]?.provider.name}>
                    <div data-slot="menu-v2-group-label" aria-hidden="true">
                      {group().items[0]?.provider.name}
                    </div>
                    <For each={group().items}>
                      {(model) => (
                        <Option key={modelKey(model)}>
                          <ModelRow model={model} />
                          <Icon data-slot="menu-v2-item-indicator" name="check" size="small" />
                        </Option>
                      )}
                    </For>
                  </div>
                )}
              </Index>
            </div>
            <div data-slot="model-manage">
              <Option key={manageKey}>
                <Icon name="outline-sliders" size="small" />
                {t("dialog.model.manage")}
              </Option>
            </div>
          </div>
        </BarePopover.Content>
      </BarePopover.Portal>
    </BarePopover>
  )
}
