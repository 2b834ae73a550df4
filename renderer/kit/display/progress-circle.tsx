/*
 * Draws progress as a single dash as long as the whole outline, shifted by the share that isn't
 * done yet.
 */
import { type ComponentProps, splitProps } from "solid-js"
import "./progress-circle.css"

export function ProgressCircle(
  props: ComponentProps<"svg"> & { percentage?: number; size?: number; strokeWidth?: number }
) {
  const [own, rest] = splitProps(props, ["percentage", "size", "strokeWidth"])
  const strokeWidth = () => own.strokeWidth || 3
  // Half of the stroke lies outside the radius, so subtracting it keeps the ring within the
  // 16-unit box: a stroke of 3 gives 6.5.
  const radius = () => 8 - strokeWidth() / 2
  const circumference = () => 2 * Math.PI * radius()
  // `|| 0` also catches NaN, which would pass through both limits.
  const done = () => Math.min(100, Math.max(0, own.percentage || 0)) / 100
  return (
    <svg
      data-component="progress-circle"
      width={own.size || 16}
      height={own.size || 16}
      viewBox="0 0 16 16"
      fill="none"
      stroke-width={strokeWidth()}
      {...rest}
    >
      <circle data-slot="progress-circle-background" cx="8" cy="8" r={radius()} />
      <circle
        data-slot="progress-circle-progress"
        cx="8"
        cy="8"
        r={radius()}
        stroke-dasharray={String(circumference())}
        stroke-dashoffset={circumference() * (1 - done())}
      />
    </svg>
  )
}
