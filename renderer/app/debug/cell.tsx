/*
 * Renders a labelled figure with a tooltip as one cell of a grid, either as plain text or as a
 * button that can be pressed. Both kinds pass their props through the same wrapper and the same
 * figure, so position, tooltip and fallback work alike.
 */
import { type JSX, type ParentProps, Show } from "solid-js"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"

interface Form {
  label: string
  value: string | undefined
  tip: string
  /** Shows the label beside the value instead of above it. */
  inline: boolean | undefined
}

export const Cell = (props: Form & { span?: 2 | 3; bad?: boolean; dim?: boolean }) => (
  <Place {...props} span={props.span}>
    <div data-slot="cell" data-bad={flag(props.bad)} data-dim={flag(props.dim)}>
      <Figure {...props} />
    </div>
  </Place>
)

/**
 * The state is exposed twice, in the name, such as "Focus: on", and in `aria-pressed`, so `value`
 * and `active` must agree.
 */
export function ToggleCell(props: Form & { active: boolean; onClick: () => void }) {
  return (
    <Place {...props}>
      <button
        type="button"
        data-slot="cell"
        aria-label={`${props.label}: ${props.value}`}
        aria-pressed={props.active}
        onClick={() => props.onClick()}
      >
        <Figure {...props} />
      </button>
    </Place>
  )
}

/**
 * `span` counts grid columns and has no effect on an inline cell.
 */
const Place = (props: ParentProps<Pick<Form, "tip" | "inline"> & { span?: number | undefined }>): JSX.Element => (
  <div style={{ "grid-column": props.span && !props.inline ? `span ${props.span}` : undefined }}>
    <Tooltip placement="top" value={props.tip}>
      {props.children}
    </Tooltip>
  </div>
)

/**
 * An undefined or empty value shows the translated fallback in capitals.
 */
function Figure(props: Pick<Form, "label" | "value">) {
  const { t } = useLanguage()
  return (
    <>
      <small>{props.label}</small>
      <Show when={props.value} fallback={<b>{t("debugBar.na").toUpperCase()}</b>}>
        <b>{props.value}</b>
      </Show>
    </>
  )
}
