import { Checkbox as Base, type CheckboxRootOptions } from "@kobalte/core/checkbox"
import { children, type JSX, Show, splitProps } from "solid-js"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import "./checkbox.css"

interface CheckboxProps extends Omit<CheckboxRootOptions, "children"> {
  /** The label. */
  children?: JSX.Element
  hideLabel?: boolean
  description?: JSX.Element
  /** Shows while `validationState` is "invalid". */
  error?: JSX.Element
  /** Replaces the check mark. */
  icon?: JSX.Element
  class?: string
  style?: JSX.CSSProperties
}

export function Checkbox(props: CheckboxProps) {
  const [own, rest] = splitProps(props, ["children", "hideLabel", "description", "error", "icon"])
  const label = children(() => own.children)
  return (
    <Base data-component="checkbox" {...rest}>
      <Base.Input data-slot="checkbox-checkbox-input" />
      <Base.Control data-slot="checkbox-checkbox-control">
        <Base.Indicator data-slot="checkbox-checkbox-indicator" forceMount>
          {own.icon ?? <Icon name={rest.indeterminate ? "minus" : "check"} />}
        </Base.Indicator>
      </Base.Control>
      <div data-slot="checkbox-checkbox-content">
        <Show when={label()}>
          <Base.Label data-slot="checkbox-checkbox-label" classList={{ "sr-only": own.hideLabel }}>
            {label()}
          </Base.Label>
        </Show>
        <Show when={own.description}>
          {(text) => <Base.Description data-slot="checkbox-checkbox-description">{text()}</Base.Description>}
        </Show>
        <Base.ErrorMessage data-slot="checkbox-checkbox-error">{own.error}</Base.ErrorMessage>
      </div>
    </Base>
  )
}
