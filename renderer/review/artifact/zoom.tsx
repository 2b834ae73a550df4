/*
 * Shows the zoom in percent with a button to either side, and reports the new percent to its
 * owner, which keeps the value.
 */
import { Stepper } from "#renderer/kit/control/stepper.tsx"
import { useI18n } from "#renderer/kit/language/i18n.tsx"

/**
 * The ends are tested for equality, so a percent must be a multiple of STEP: 290 would step past
 * MAX to 315.
 */
const [MIN, MAX, STEP] = [25, 300, 25]

/** How large a page is, in percent of the width that it would just fit. */
export function ZoomStepper(props: { percent: number; disabled?: boolean; onChange: (percent: number) => void }) {
  const { t } = useI18n()
  return (
    <Stepper
      value={`${props.percent}%`}
      lower={{
        icon: "minus",
        label: t("quorvel.artifact.zoomOut"),
        disabled: props.disabled === true || props.percent === MIN
      }}
      raise={{
        icon: "plus",
        label: t("quorvel.artifact.zoomIn"),
        disabled: props.disabled === true || props.percent === MAX
      }}
      onStep={(direction) => props.onChange(props.percent + direction * STEP)}
    />
  )
}
