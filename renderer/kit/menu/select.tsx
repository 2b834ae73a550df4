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
  /** An option's key; without it, the option as text. */
  value?: (option: Option) => string
  label?: (option: Option) => string
  groupBy?: (option: Option) => string
  /** An option's row, in place of its label. */
  children?: (option: Option) => JSX.Element
  onSelect?: (option: Option) => void
  /** May start something, such as a sound, and return what stops it. */
  onHighlight?: (option: Option) => (() => void) | void
  onOpenChange?: (open: boolean) => void
  onCloseAutoFocus?: (event: Event) => void
  placeholder?: string
  "aria-label"?: string
  "data-action"?: string | undefined
  /** "inline" is the frameless trigger of a settings row. */
  appearance?: "base" | "inline" | "large"
  invalid?: boolean
  numeric?: boolean
  class?: string
  valueClass?: string
  portalMount?: Element
  /** Reports the current option too when it is picked again. */
  allowDuplicateSelectionEvents?: boolean
}

/** Options of any kind, falsy ones and records with an `options` field too, are safe with the headless select so. */
interface Choice<Option> {
  key: string
  text: string
  option: Option
}

export function SelectV2<Option>(props: SelectProps<Option>) {
  const [passed] = splitProps(props, ["placement", "gutter", "sameWidth", "flip", "slide", "fitViewport", "name"])
  const [open, setOpen] = createSignal(false)
  const inline = () => props.appearance === "inline"
  const choice = (option: Option): Choice<Option> => ({
    key: props.value?.(option) ?? String(option),
    text: props.label?.(option) ?? String(option),
    option
  })
  const current = createMemo(() => (props.current === undefined ? null : choice(props.current)))
  // A label alone would keep the current option from a screen reader.
  const name = () =>
    props["aria-label"] && `${props["aria-label"]} ${current()?.text ?? props.placeholder ?? ""}`.trim()
  const highlight = createHighlight<Option>((option) => props.onHighlight?.(option))

  // The headless select reports its selection again whenever the options change, which is no choice of the user's.
  let syncing = false
  const groups = createMemo(() => {
    syncing = true
    queueMicrotask(() => (syncing = false))
    const grouped = Map.groupBy(props.options, props.groupBy ?? (() => ""))
    return [...grouped].map(([category, options]) => ({ category, options: options.map(choice) }))
  })

  function pick(picked: Choice<Option> | null) {
    if (syncing || !picked) return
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
      placement={inline() ? "bottom-end" : "bottom-start"}
      gutter={4}
      sameWidth={!inline()}
      slide
      {...passed}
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
        const offer = () => open() && highlight.offer(row.item.rawValue)
        return (
          <Base.Item item={row.item} data-component="menu-v2-item" onPointerMove={offer} onFocus={offer}>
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
          // Or a modal dialog around the trigger would hide the options from screen readers.
          data-kb-top-layer
          onCloseAutoFocus={(event) => props.onCloseAutoFocus?.(event)}
        >
          <Base.Listbox data-slot="select-v2-listbox" />
        </Base.Content>
      </Base.Portal>
    </Base>
  )
}

/** Starts once for each highlighted option, and stops each exactly once. */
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
    offer({ key, option }: Choice<Option>) {
      if (running?.key === key) return
      stop()
      running = { key, stop: start(option) }
    }
  }
}
