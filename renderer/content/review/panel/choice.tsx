/*
 * Builds groups of icon buttons from which one value is chosen. `DiffStyleChoice` passes the two
 * diff layouts with translated labels to the generic `IconChoice`, which renders a button with a
 * tooltip for each entry. The chosen value is held by the parent: it comes in as `value`, and a
 * new choice goes out through `onChange`.
 */
import { For, Show } from "solid-js"
import { SegmentedControl, SegmentedControlItem } from "#renderer/kit/control/segmented-control.tsx"
import { Icon } from "#renderer/kit/icon/icon.tsx"
import type { IconName } from "#renderer/kit/icon/icons.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import "./choice.css"

/**
 * Both values must also be icon names, as `IconChoice` requires.
 */
export type DiffStyle = "unified" | "split"

/** Delays the tooltips of controls that are used all the time. */
export const HINT_DELAY_MS = 2000

/** Renders nothing if there is no room for both layouts. */
export function DiffStyleChoice(props: { value: DiffStyle; onChange: ((style: DiffStyle) => void) | undefined }) {
  const { t } = useLanguage()
  return (
    <Show when={props.onChange}>
      <IconChoice
        label={t("ui.sessionReviewV2.diffView")}
        options={{ unified: t("ui.sessionReviewV2.unifiedDiff"), split: t("ui.sessionReviewV2.splitDiff") }}
        value={props.value}
        onChange={(style) => props.onChange?.(style)}
      />
    </Show>
  )
}

/** Each value is also the name of its icon. */
export function IconChoice<Value extends IconName>(props: {
  label: string
  /**
   * The label of each value, used as tooltip and accessible name. The order of the keys is the
   * order of the buttons.
   */
  options: Record<Value, string>
  value: Value
  /**
   * Not called when the control reports an empty value, so the parent keeps its last choice.
   */
  onChange: (value: Value) => void
}) {
  return (
    <SegmentedControl
      class="review-choice"
      aria-label={props.label}
      value={props.value}
      onChange={(value) => value && props.onChange(value)}
    >
      <For each={Object.keys(props.options) as Value[]}>
        {(value) => (
          <Tooltip value={props.options[value]} openDelay={HINT_DELAY_MS}>
            <SegmentedControlItem value={value} aria-label={props.options[value]}>
              <Icon name={value} size="small" />
            </SegmentedControlItem>
          </Tooltip>
        )}
      </For>
    </SegmentedControl>
  )
}
