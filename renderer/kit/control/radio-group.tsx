import { createSignal, For, type JSX } from "solid-js"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"

interface RadioGroupProps<Option> {
  options: readonly Option[]
  /** If absent, the group keeps the selection itself, starting with `defaultValue`. */
  current?: Option
  defaultValue?: Option
  /** Returns an option's key. The default is the option as text. */
  value?: (option: Option) => string
  label?: (option: Option) => JSX.Element
  onSelect?: (option: Option) => void
  fill?: boolean
  class?: string
  "aria-label"?: string
}

/** A segmented control over a list of options of any kind. */
export function RadioGroup<Option>(props: RadioGroupProps<Option>) {
  const [chosen, setChosen] = createSignal<Option>()
  const keyOf = (option: Option | undefined) => (option === undefined ? null : (props.value ?? String)(option))

  function choose(key: string | null) {
    const option = props.options.find((each) => keyOf(each) === key)
    if (option === undefined) return
    setChosen(() => option)
    props.onSelect?.(option)
  }

  return (
    <SegmentedControl
      class={props.class}
      aria-label={props["aria-label"]}
      fullWidth={props.fill ?? false}
      value={keyOf(props.current ?? chosen() ?? props.defaultValue)}
      onChange={choose}
    >
      <For each={props.options}>
        {(option) => (
          <SegmentedControlItem value={keyOf(option)} data-value={keyOf(option)}>
            {(props.label ?? String)(option)}
          </SegmentedControlItem>
        )}
      </For>
    </SegmentedControl>
  )
}
