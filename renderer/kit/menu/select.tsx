import { Select as Base, type SelectRootProps } from "@kobalte/core/select"
import { createMemo, createSignal, type JSX, onCleanup, Show, splitProps } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import { flag } from "#renderer/kit/part.ts"
import "#renderer/kit/popup/surface.css"
import "./menu.css"
import "./select.css"

type Placing = "placement" | "gutter" | "sameWidth" | "flip" | "slide" | "fitViewport"

export interface SelectProps<Option> extends Pick<SelectRootProps<unknown>, Placing | "disabled" | "name"> {
  options: readonly Option[]
  current?: Option | undefined
  /** Returns an option's key. The default is the option as text. */
  value?: (option: Option) => string
  label?: (option: Option) => string
  groupBy?: (option: Option) => string
  /** Renders an option's row, instead of its label. */
  children?: (option: Option) => JSX.Element
  onSelect?: (option: Option) => void
  /** May start something, such as a sound, and return a function that stops it. */
  onHighlight?: (option: Option) => (() => void) | void
  onOpenChange?: (open: boolean) => void
  onCloseAutoFocus?: (event: Event) => void
  placeholder?: string
  "aria-label"?: string
  "data-action"?: string | undefined
  /** "inline" is the borderless trigger of a settings row. */
  appearance?: "base" | "inline" | "large"
  invalid?: boolean
  numeric?: boolean
  class?: string
  valueClass?: string
  portalMount?: Element
  /** Also reports the current option when it is chosen again. */
  allowDuplicateSelectionEvents?: boolean
}

/** Wraps each option, because the headless select mishandles falsy ones and records with an `options` field. */
interface Choice<Option> {
  key: string
  text: string
  option: Option
}

export function Select<Option>(props: SelectProps<Option>) {
  const [placing] = splitProps(props, ["placement", "gutter", "sameWidth", "flip", "slide", "fitViewport", "name"])
  const [open, setOpen] = createSignal(false)
  const isInline = () => props.appearance === "inline"
  const toChoice = (option: Option): Choice<Option> => ({
    key: props.value?.(option) ?? String(option),
    text: props.label?.(option) ?? String(option),
    option
  })
  const current = createMemo(() => (props.current === undefined ? null : toChoice(props.current)))
  // With the label alone, a screen reader would not announce the current option.
  const name = () =>
    props["aria-label"] && `${props["aria-label"]} ${current()?.text ?? props.placeholder ?? ""}`.trim()
  const highlight = createHighlight<Option>((option) => props.onHighlight?.(option))

  // The headless select also reports its selection whenever the options change, although the user has chosen nothing.
  let isSyncing = false
  const groups = createMemo(() => {
    isSyncing = true
    queueMicrotask(() => (isSyncing = false))
    const grouped = Map.groupBy(props.options, props.groupBy ?? (() => ""))
    return [...grouped].map(([category, options]) => ({ category, options: options.map(toChoice) }))
  })

  function pick(picked: Choice<Option> | null) {
    if (isSyncing || !picked) return
    if (props.allowDuplicateSelectionEvents || picked.key !== current()?.key) props.onSelect?.(picked.option)
    toggle(false)
  }

  function toggle(next: boolean) {
    if (next === open()) return
    setOpen(next)
    props.onOpenChange?.(next)
    if (!next) highlight.stop()
  }

  return (
    <Base<Choice<Option>, ReturnType<typeof groups>[number]>
      data-component="select-v2-root"
      aria-label={props["aria-label"]}
      placement={isInline() ? "bottom-end" : "bottom-start"}
      gutter={4}
      sameWidth={!isInline()}
      slide
      {...placing}
      disabled={props.disabled ?? false}
      options={groups()}
      optionValue="key"
      optionTextValue="text"
      optionGroupChildren="options"
      value={current()}
      onChange={pick}
      disallowEmptySelection
      closeOnSelection={false}
      open={open()}
      onOpenChange={toggle}
      sectionComponent={(group) => (
        <Show when={group.section.rawValue.category}>
          <Base.Section data-slot="menu-v2-group-label">{group.section.rawValue.category}</Base.Section>
        </Show>
      )}
      itemComponent={(row) => {
        const startHighlight = () => open() && highlight.startOnce(row.item.rawValue)
        return (
          <Base.Item
            item={row.item}
            data-component="menu-v2-item"
            onPointerMove={startHighlight}
            onFocus={startHighlight}
          >
            <Base.ItemLabel as="span" data-slot="menu-v2-item-content">
              {props.children?.(row.item.rawValue.option) ?? row.item.rawValue.text}
            </Base.ItemLabel>
            <Base.ItemIndicator data-slot="menu-v2-item-indicator" forceMount>
              <Icon name="check" size="small" />
            </Base.ItemIndicator>
          </Base.Item>
        )
      }}
    >
      <Base.Trigger
        as="div"
        data-component="select-v2"
        data-action={props["data-action"]}
        data-appearance={props.appearance ?? "base"}
        data-invalid={flag(props.invalid)}
        data-numeric={flag(props.numeric)}
        aria-label={name()}
        class={props.class}
      >
        <span data-slot="select-v2-value" data-placeholder-shown={flag(!current())}>
          <span data-slot="select-v2-value-text" class={props.valueClass}>
            {current()?.text ?? props.placeholder}
          </span>
        </span>
        <Icon data-slot="select-v2-chevron" name="chevron-down" size="small" />
      </Base.Trigger>
      <Base.Portal mount={props.portalMount ?? document.body}>
        <Base.Content
          data-component="menu-v2-content"
          data-slot="select-v2-content"
          // Otherwise a modal dialog around the trigger would hide the options from screen readers.
          data-kb-top-layer
          onCloseAutoFocus={(event) => props.onCloseAutoFocus?.(event)}
        >
          <Base.Listbox data-slot="select-v2-listbox" />
        </Base.Content>
      </Base.Portal>
    </Base>
  )
}

/** Starts each highlighted option once, and stops it exactly once. */
function createHighlight<Option>(start: (option: Option) => (() => void) | void) {
  let running: { key: string; stop: (() => void) | void } | undefined
  function stop() {
    const ended = running
    running = undefined
    ended?.stop?.()
  }
  onCleanup(stop)
  return {
    stop,
    startOnce({ key, option }: Choice<Option>) {
      if (running?.key === key) return
      stop()
      running = { key, stop: start(option) }
    }
  }
}
