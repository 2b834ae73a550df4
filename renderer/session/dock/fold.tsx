// Collapses a dock to its header.

import type { ParentProps } from "solid-js"
import { IconButton } from "#renderer/kit/control/button.tsx"
import { Tooltip } from "#renderer/kit/popup/tooltip.tsx"
import { useSpring } from "#renderer/kit/spring.ts"
import "./fold.css"

interface FoldProps {
  /** The accessible name of the button. */
  label: string
  collapsed: boolean
  disabled?: boolean
  onToggle: () => void
}

/** Animates from 0 (open) to 1 (collapsed). */
export function useFoldProgress(collapsed: () => boolean) {
  const spring = useSpring(() => (collapsed() ? 1 : 0), { visualDuration: 0.3, bounce: 0 })
  return () => Math.min(1, Math.max(0, spring()))
}

/** A click anywhere on the header toggles the dock. The keyboard uses the button. */
export const FoldHeader = (props: ParentProps<FoldProps>) => (
  <div data-slot="dock-fold-header" onClick={() => props.onToggle()}>
    {props.children}
    <FoldButton label={props.label} collapsed={props.collapsed} onToggle={props.onToggle} />
  </div>
)

export const FoldButton = (props: FoldProps) => (
  <Tooltip value={props.label}>
    <IconButton
      data-action="dock-fold"
      icon="chevron-down"
      variant="ghost"
      aria-label={props.label}
      aria-expanded={!props.collapsed}
      disabled={props.disabled}
      onMouseDown={(event) => event.preventDefault()}
      onClick={(event) => {
        event.stopPropagation()
        props.onToggle()
      }}
    />
  </Tooltip>
)
