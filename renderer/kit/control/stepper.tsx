import { ToolButton } from "#renderer/kit/control/tool-button.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import "./stepper.css"

interface StepperEnd {
  icon: IconName
  label: string
  disabled: boolean
}

/** Shows a value between a button that lowers it and one that raises it. */
export const Stepper = (props: {
  value: string
  lower: StepperEnd
  raise: StepperEnd
  onStep: (direction: 1 | -1) => void
}) => (
  <div data-component="stepper">
    <ToolButton {...props.lower} onClick={() => props.onStep(-1)} />
    <span>{props.value}</span>
    <ToolButton {...props.raise} onClick={() => props.onStep(1)} />
  </div>
)
