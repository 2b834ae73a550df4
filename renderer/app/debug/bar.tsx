// Shows the performance of the page to developers. Not included in releases.

import { createSignal, For, type JSX, onCleanup, type ParentProps, Show } from "solid-js"
import { formatInteger, heapUse, isBad, megabytes, milliseconds } from "#renderer/app/debug/format.ts"
import { createMetrics, createNavigationTiming } from "#renderer/app/debug/metrics.ts"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { flag } from "#renderer/kit/part.ts"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useLanguage } from "#renderer/platform/language/language.tsx"
import { logFailure } from "#renderer/platform/log-failure.ts"
import { usePlatform } from "#renderer/platform/platform.ts"
import "./bar.css"

/** The debug bar and the button that hides it. */
export default function DebugTools() {
  // Hiding removes the bar instead of covering it. Its cleanup then also ends the forced focus,
  // and a bar shown again starts with "off".
  const [visible, setVisible] = createSignal(true)
  return (
    <>
      <Show when={visible()}>
        <DebugBar inline />
      </Show>
      <IconButton
        variant="ghost-muted"
        icon="tools"
        aria-label="Debug tools"
        aria-pressed={visible()}
        onClick={() => setVisible(!visible())}
      />
    </>
  )
}

/**
 * The figures are functions so that they are read inside the JSX, where Solid tracks them. Plain
 * values would stay as they were when the bar was created.
 */
interface CellRow {
  label: string
  span?: 2 | 3
  value: () => string | undefined
  tip: () => string
  bad: () => boolean | undefined
  dim?: () => boolean
}

export function DebugBar(props: { inline?: boolean }) {
  const metrics = createMetrics()
  const nav = createNavigationTiming()
  const focus = createForcedFocus()
  // Joins the blocked time and the number of tasks: 120 ms in 2 tasks is shown as "120/2". Before
  // there is any data the result is undefined, and the cell shows its fallback.
  const long = () => (metrics.long ? `${formatInteger(metrics.long.block)}/${metrics.long.count}` : undefined)
  const heap = () => metrics.heap ?? {}
  // The array is built once and its rows never change, so `For` keeps the cells and only their
  // figures update.
  const cells: readonly CellRow[] = [
    {
      label: "Nav",
      // A pending navigation hides the duration of the previous one.
      value: () => (nav.pending ? "..." : formatInteger(nav.dur)),
      tip: () => "Milliseconds to the first paint after the last change to or from a session",
      bad: () => isBad(nav.dur, 400),
      // Dimmed until there is a first duration to show, but not while one is being measured.
      dim: () => nav.dur === undefined && !nav.pending
    },
    {
      label: "Fps",
      value: () => formatInteger(metrics.fps),
      tip: () => "Frames a second",
      // The `true` makes low values the bad ones: 40 frames are marked against the limit of 50,
      // while the other cells are marked for high values.
      bad: () => isBad(metrics.fps, 50, true)
    },
    {
      label: "Gap",
      value: () => milliseconds(metrics.gap),
      tip: () => "The longest time between two frames",
      bad: () => isBad(metrics.gap, 50)
    },
    {
      label: "Jank",
      value: () => formatInteger(metrics.jank),
      tip: () => "Frames that took more than 34 ms",
      bad: () => isBad(metrics.jank, 8),
      dim: () => metrics.jank === 0
    },
    {
      label: "Long",
      span: 2,
      value: long,
      tip: () =>
        `Blocked milliseconds, and tasks over 50 ms. The longest took ${milliseconds(metrics.long?.max) ?? "…"}`,
      bad: () => isBad(metrics.long?.block, 200),
      // Dimmed only for a count of zero. Without data the comparison is with undefined, so the
      // cell isn't dimmed.
      dim: () => metrics.long?.count === 0
    },
    {
      label: "Delay",
      value: () => milliseconds(metrics.delay),
      tip: () => "The longest wait of an input for its handler",
      bad: () => isBad(metrics.delay, 100),
      dim: () => metrics.delay === 0
    },
    {
      label: "Inp",
      value: () => milliseconds(metrics.inp),
      tip: () => "The longest time from an input to the next paint",
      bad: () => isBad(metrics.inp, 200),
      dim: () => metrics.inp === 0
    },
    {
      label: "Cls",
      value: () => metrics.cls?.toFixed(2),
      tip: () => "Layout shift",
      bad: () => isBad(metrics.cls, 0.1),
      dim: () => metrics.cls === 0
    },
    {
      label: "Heap",
      value: () => heapUse(heap()),
      tip: () => `${megabytes(metrics.heap?.used) ?? "…"} of ${megabytes(metrics.heap?.limit) ?? "…"}`,
      // Compares a share and not bytes: 3.4 GB used of 4 GB is 0.85, which is over the limit of
      // 0.8.
      bad: () => isBad(metrics.heap && metrics.heap.used / metrics.heap.limit, 0.8)
    }
  ]
  return (
    <aside data-component="debug-bar" data-inline={flag(props.inline)}>
      <For each={cells}>
        {({ label, span, value, tip, bad, dim }) => (
          <Cell inline={props.inline} label={label} span={span} value={value()} tip={tip()} bad={bad()} dim={dim?.()} />
        )}
      </For>
      <ToggleCell
        inline={props.inline}
        label="Focus"
        value={focus.isOn() ? "on" : "off"}
        tip="Shows the focus style of all that can take the focus"
        active={focus.isOn()}
        onClick={() => void focus.toggle()}
      />
    </aside>
  )
}

/**
 * `isOn` follows what the platform has confirmed, not what was clicked, and the cleanup relies on
 * it to decide whether there is something to undo.
 */
function createForcedFocus() {
  const { setForceFocus } = usePlatform()
  const [isOn, setOn] = createSignal(false)
  const report = logFailure("switch the focus display")
  // The forced styles are set through the platform and not by this component, so they have to be
  // switched off explicitly when it goes away.
  onCleanup(() => isOn() && setForceFocus?.(false).catch(report))
  return {
    isOn,
    async toggle() {
      const next = !isOn()
      // The signal changes only after success; a failure is logged and the button keeps its state.
      // On a platform without `setForceFocus` the optional call skips the whole chain, so the
      // button stays "off".
      await setForceFocus?.(next).then(() => setOn(next), report)
    }
  }
}

interface Form {
  label: string
  value: string | undefined
  tip: string
  /** Shows the label beside the value instead of above it. */
  inline: boolean | undefined
}

const Cell = (props: Form & { span?: 2 | 3; bad?: boolean; dim?: boolean }) => (
  <GridCell {...props} span={props.span}>
    <div data-slot="cell" data-bad={flag(props.bad)} data-dim={flag(props.dim)}>
      <Figure {...props} />
    </div>
  </GridCell>
)

/**
 * The `aria-label` replaces the button's content as its accessible name, which gives "Focus: on"
 * rather than two separate texts.
 */
function ToggleCell(props: Form & { active: boolean; onClick: () => void }) {
  return (
    <GridCell {...props}>
      <button
        type="button"
        data-slot="cell"
        aria-label={`${props.label}: ${props.value}`}
        aria-pressed={props.active}
        onClick={() => props.onClick()}
      >
        <Figure {...props} />
      </button>
    </GridCell>
  )
}

/**
 * A `span` of 2 gives the style `span 2`. It is ignored for an inline bar, where undefined leaves
 * the style out.
 */
const GridCell = (props: ParentProps<Pick<Form, "tip" | "inline"> & { span?: number | undefined }>): JSX.Element => (
  <div style={{ "grid-column": props.span && !props.inline ? `span ${props.span}` : undefined }}>
    <Tooltip placement="top" value={props.tip}>
      {props.children}
    </Tooltip>
  </div>
)

/**
 * A value of "0" is still shown, because only undefined and the empty string lead to the fallback.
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
