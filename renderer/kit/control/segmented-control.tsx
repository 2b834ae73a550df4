import { type ComponentProps, createContext, createSignal, splitProps, untrack, useContext } from "solid-js"
import { isComposing } from "#renderer/kit/keyboard.ts"
import { flag } from "#renderer/kit/part.ts"
import "./segmented-control.css"

export interface SegmentedControlProps<Value> extends Omit<ComponentProps<"div">, "onChange"> {
  /** The control is controlled if this prop is present at all, even as undefined. */
  value?: Value | null
  defaultValue?: Value
  onChange?: (value: Value | null) => void
  /** A click on the selected item clears the selection. */
  allowDeselect?: boolean
  disabled?: boolean
  fullWidth?: boolean
}

interface SegmentedControlItemProps extends Omit<ComponentProps<"button">, "value" | "onClick" | "onKeyDown"> {
  value: unknown
  /** These two run first; calling `preventDefault()` in them stops the item's own action. */
  onClick?: (event: MouseEvent) => void
  onKeyDown?: (event: KeyboardEvent) => void
}

interface Group {
  selected(): unknown
  disabled(): boolean | undefined
  choose(value: unknown): void
}

const Context = createContext<Group>()

export function SegmentedControl<Value>(props: SegmentedControlProps<Value>) {
  const [own, rest] = splitProps(props, ["value", "defaultValue", "onChange", "allowDeselect", "disabled", "fullWidth"])
  const [ownValue, setOwnValue] = createSignal<Value | null>(untrack(() => own.defaultValue ?? null))
  const selected = () => ("value" in props ? (own.value ?? null) : ownValue())

  function choose(value: Value) {
    if (value === selected() && !own.allowDeselect) return
    const next = value === selected() ? null : value
    setOwnValue(() => next)
    own.onChange?.(next)
  }

  return (
    <Context.Provider value={{ selected, choose, disabled: () => own.disabled }}>
      <div role="group" data-component="segmented-control-v2" data-full-width={flag(own.fullWidth)} {...rest} />
    </Context.Provider>
  )
}

export function SegmentedControlItem(props: SegmentedControlItemProps) {
  const group = useContext(Context)
  if (!group) throw new Error("SegmentedControlItem must be used inside SegmentedControl")
  const [own, rest] = splitProps(props, ["value", "disabled", "onClick", "onKeyDown", "children"])
  const isSelected = () => group.selected() === own.value
  return (
    <button
      type="button"
      data-slot="segmented-control-v2-item"
      data-pressed={flag(isSelected())}
      aria-pressed={isSelected()}
      disabled={own.disabled || group.disabled()}
      {...rest}
      onClick={(event) => {
        own.onClick?.(event)
        if (!event.defaultPrevented) group.choose(own.value)
      }}
      onKeyDown={(event) => {
        own.onKeyDown?.(event)
        if (!event.defaultPrevented && !isComposing(event)) moveFocus(event, event.currentTarget)
      }}
    >
      <span data-slot="segmented-control-v2-item-label">{own.children}</span>
    </button>
  )
}

/** Moves the focus without selecting, and doesn't wrap around. */
function moveFocus(event: KeyboardEvent, from: HTMLElement) {
  const group = from.closest('[data-component="segmented-control-v2"]')
  const items = [...(group?.querySelectorAll<HTMLElement>('[data-slot="segmented-control-v2-item"]:enabled') ?? [])]
  const at = items.indexOf(from)
  const target = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: items.length - 1 }[event.key]
  if (target === undefined) return
  event.preventDefault()
  items[target]?.focus()
}
