import { type ComponentProps, For } from "solid-js"
import "./session-progress.css"

/** A bright spot that circles in a grid of dots, in the colour of the text. */
export const SessionProgressIndicatorV2 = (props: ComponentProps<"svg">) => (
  <svg
    data-component="session-progress-indicator-v2"
    width={16}
    height={16}
    viewBox="0 0 16 16"
    fill="currentColor"
    aria-hidden="true"
    {...props}
  >
    <For each={GLOW}>
      {(glow, dot) => (
        <circle
          cx={2 + (dot() % 5) * 3}
          cy={2 + Math.floor(dot() / 5) * 3}
          r="1.1"
          data-slot={glow ? "orbit" : "center"}
          style={Object.fromEntries(Object.entries(glow ?? {}).map(([eighth, lit]) => [`--glow-${eighth}`, lit]))}
        />
      )}
    </For>
  </svg>
)

/** For each dot of the grid, its opacity by eighth of the cycle. The centre is always lit. */
// prettier-ignore
const GLOW: readonly (Record<number, number> | null)[] = [
  { 3: 1, 4: 0.5 }, { 4: 0.75 },       { 4: 1, 5: 0.5 },  { 5: 0.75 },         { 5: 1, 6: 0.5 },
  { 3: 0.75 },      { 3: 1, 4: 0.5 },  { 4: 1, 5: 0.75 }, { 5: 1, 6: 0.75 },   { 6: 0.75 },
  { 2: 1, 3: 0.5 }, { 2: 1, 3: 0.75 }, null,              { 6: 1, 7: 1 },      { 6: 1, 7: 1 },
  { 2: 0.75 },      { 1: 1, 2: 0.5 },  { 0: 1, 1: 0.75 }, { 0: 0.5, 7: 0.75 }, { 7: 0.75 },
  { 1: 1, 2: 0.5 }, { 1: 0.75 },       { 0: 1, 1: 0.5 },  { 0: 0.75 },         { 0: 0.5, 7: 0.5 }
]
