import { Switch as Base, type SwitchRootOptions } from "@kobalte/core/switch"
import { children, type JSX, Show, splitProps } from "solid-js"
import "./switch.css"

interface SwitchProps extends Omit<SwitchRootOptions, "children"> {
  /** The label. */
  children?: JSX.Element
  hideLabel?: boolean
  /** Shows while `validationState` is "invalid". */
  error?: JSX.Element
  class?: string
}

export function Switch(props: SwitchProps) {
  const [own, rest] = splitProps(props, ["children", "hideLabel", "error"])
  const label = children(() => own.children)
  return (
    <Base data-component="switch" {...rest}>
      <Base.Input data-slot="switch-input" />
      <Show when={label()}>
        <Base.Label data-slot="switch-label" classList={{ "sr-only": own.hideLabel }}>
          {label()}
        </Base.Label>
      </Show>
      <Base.Control data-slot="switch-control">
        <Base.Thumb data-slot="switch-thumb" />
      </Base.Control>
      <Base.ErrorMessage data-slot="switch-error">{own.error}</Base.ErrorMessage>
    </Base>
  )
}
