import { Stepper } from "#renderer/kit/control/stepper.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

const [MIN, MAX, STEP] = [25, 300, 25]

interface ZoomStepperProps {
  percent: number
  min?: number
  max?: number
  disabled?: boolean
  onChange: (percent: number) => void
}

/** Sets how large a page is drawn, in percent of the width at which it just fits. */
export function ZoomStepper(props: ZoomStepperProps) {
  const { t } = useLanguage()
  const min = () => props.min ?? MIN
  const max = () => props.max ?? MAX
  /** The next full step. The mouse wheel may have stopped between two. */
  const next = (direction: number) =>
    direction > 0 ? Math.floor(props.percent / STEP + 1) * STEP : Math.ceil(props.percent / STEP - 1) * STEP
  return (
    <Stepper
      value={`${props.percent}%`}
      lower={{
        icon: "minus",
        label: t("quorvel.artifact.zoomOut"),
        disabled: props.disabled === true || props.percent <= min()
      }}
      raise={{
        icon: "plus",
        label: t("quorvel.artifact.zoomIn"),
        disabled: props.disabled === true || props.percent >= max()
      }}
      onStep={(direction) => props.onChange(Math.min(Math.max(next(direction), min()), max()))}
    />
  )
}
