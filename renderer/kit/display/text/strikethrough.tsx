import type { JSX } from "solid-js"
import { useSpring } from "#renderer/kit/spring.ts"
import "./strikethrough.css"

interface TextStrikethroughProps {
  text: string
  active: boolean
  /** In seconds. */
  visualDuration?: number
  class?: string
  style?: JSX.CSSProperties
}

/** Strikes a text through from left to right, and removes the line from right to left. */
export function TextStrikethrough(props: TextStrikethroughProps) {
  const progress = useSpring(
    () => (props.active ? 1 : 0),
    () => ({ visualDuration: props.visualDuration ?? 0.35 })
  )
  return (
    <span data-component="text-strikethrough" class={props.class} style={props.style}>
      <span data-text={props.text} style={{ "--struck": `${progress() * 100}%` }}>
        {props.text}
      </span>
    </span>
  )
}
