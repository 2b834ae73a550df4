import { RadioGroup as Base, type RadioGroupItemOptions, type RadioGroupRootOptions } from "@kobalte/core/radio-group"
import { type JSX, type ParentProps, Show, splitProps } from "solid-js"
import "./radio.css"

interface LabelProps {
  label: JSX.Element
  description?: JSX.Element
  /** The label is for screen readers only. */
  hideLabel?: boolean
  class?: string
}

/** A group of radio buttons, each with an optional description below its label. */
export function RadioButtonGroup(props: ParentProps<RadioGroupRootOptions & LabelProps>) {
  const [own, rest] = splitProps(props, ["label", "description", "hideLabel", "children"])
  return (
    <Base data-component="radio-group-v2" {...rest}>
      <Base.Label data-slot="radio-group-v2-label" classList={{ "sr-only": own.hideLabel }}>
        {own.label}
      </Base.Label>
      <Show when={own.description}>
        {(text) => <Base.Description data-slot="radio-group-v2-description">{text()}</Base.Description>}
      </Show>
      {own.children}
      <Base.ErrorMessage data-slot="radio-group-v2-error" />
    </Base>
  )
}

export function RadioButton(props: RadioGroupItemOptions & LabelProps) {
  const [own, rest] = splitProps(props, ["label", "description", "hideLabel"])
  return (
    <Base.Item data-component="radio-item-v2" {...rest}>
      <Base.ItemInput />
      <Base.ItemControl data-slot="radio-item-v2-control">
        <Base.ItemIndicator data-slot="radio-item-v2-indicator" />
      </Base.ItemControl>
      <div data-slot="radio-item-v2-content">
        <Base.ItemLabel data-slot="radio-item-v2-label" classList={{ "sr-only": own.hideLabel }}>
          {own.label}
        </Base.ItemLabel>
        <Show when={own.description}>
          {(text) => <Base.ItemDescription data-slot="radio-item-v2-description">{text()}</Base.ItemDescription>}
        </Show>
      </div>
    </Base.Item>
  )
}
